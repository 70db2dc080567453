/*
 * Knows which folders and files the server needs for itself, and tells whether a path touches
 * them. The constructor gathers them from the fixed table, the account folder and the settings
 * into places_, as real paths. kindOf, isAround and include compare a path with these, and include
 * also asks the places of the registry's records. find works the other way round: for one
 * ServerPlace it lists what lies on disk, straight from the table, the settings and the registry.
 */
#include "accounts/server_places.h"

#include <algorithm>

#include "accounts/registry/registry.h"
#include "accounts/registry/registry_files.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "platform/system.h"
namespace ovx {
namespace {
using Kind = ServerPlaces::Kind;

// Names under here get no root put before them and stay relative.
enum class Root { programs, here, configuration };
// inside says what a path below the place counts as; with none, paths below it stay free while the
// place itself is still the server's own. reach and mayBeAbsent matter to find alone.
struct FixedPlace {
    ServerPlace place;
    Root root;
    std::string_view name;
    Kind inside = Kind::own;
    PlaceOnDisk::Reach reach = PlaceOnDisk::folder;
    bool mayBeAbsent = false;
};
// clang-format off
constexpr FixedPlace fixedPlaces[] = {
    {ServerPlace::programs,          Root::programs,      "ovxmain"},
    {ServerPlace::programs,          Root::programs,      "ovxloader"},
    {ServerPlace::programs,          Root::programs,      "ovxdesktop.so"},
    {ServerPlace::programs,          Root::programs,      "browse"},
    {ServerPlace::programs,          Root::programs,      "svcflip"},
    {ServerPlace::programs,          Root::programs,      "version.ini"},
    {ServerPlace::programs,          Root::programs,      "update.dat"},
    {ServerPlace::programs,          Root::programs,      "sync"},
    {ServerPlace::programs,          Root::programs,      "QUENBYTE_OVX7_SERVICE.service"},
    {ServerPlace::programs,          Root::here,          "remoteadmin"},
    {ServerPlace::settings,          Root::configuration, "",               Kind::none},  // but for its settings files
    {ServerPlace::texts,             Root::configuration, "messages"},
    {ServerPlace::downloadHistories, Root::configuration, "pop3retr",       Kind::own, PlaceOnDisk::tree, true},
    {ServerPlace::certificates,      Root::here,          "config\\certs"},
    {ServerPlace::dkimKeys,          Root::here,          "config\\dkim"},
    {ServerPlace::antiSpamData,      Root::here,          "config\\spam"},
    {ServerPlace::logs,              Root::configuration, "logs"},
    {ServerPlace::outgoingMail,      Root::configuration, "outmail"},
    {ServerPlace::acceptedMail,      Root::configuration, "accepted"},
    {ServerPlace::blockedAddresses,  Root::configuration, "anti-hammering"},
    {ServerPlace::working,           Root::configuration, "ldap",           Kind::working},
    {ServerPlace::working,           Root::here,          "temp",           Kind::working},
    {ServerPlace::working,           Root::here,          "scan",           Kind::working},
    {ServerPlace::working,           Root::here,          "backup",         Kind::none},
};
// clang-format on

PlaceOnDisk singleFile(const std::string& path, std::string item = {}) {
    return {platform::findAnyCase(path), PlaceOnDisk::file, std::move(item), true};
}
// The backslash goes behind files too, so that comparing beginnings stops at whole names:
// "x\logs\" is no beginning of "x\logs2\", as "x\logs" would be.
std::string resolve(std::string_view path) { return ensureTrailingBackslash(platform::realPath(path)); }

}  // namespace

ServerPlaces::ServerPlaces(std::string_view configurationRoot, std::string_view accountRoot, PlacesInSettings named,
                           std::shared_ptr<const Registry> registry)
    : configurationRoot_(ensureTrailingBackslash(configurationRoot)),
      accountRoot_(ensureTrailingBackslash(accountRoot)),
      named_(std::move(named)),
      registry_(std::move(registry)) {
    if (!configurationRoot_.empty()) realConfigurationRoot_ = resolve(configurationRoot_);
    for (const FixedPlace& fixed : fixedPlaces) {
        // Without a root, a name such as "logs" would be taken as relative and claim some other
        // folder.
        if (fixed.root == Root::configuration && configurationRoot_.empty()) continue;
        const std::string root = fixed.root == Root::programs        ? platform::programFolder()
                                 : fixed.root == Root::configuration ? configurationRoot_
                                                                     : std::string();
        add(fixed.place, root + std::string(fixed.name), fixed.inside);
    }
    if (!accountRoot_.empty()) {
        // Each kind of record has its own file in the account folder, so the kinds are counted
        // through for their file names.
        for (std::size_t kind = 0; kind < recordKinds; ++kind)
            add(ServerPlace::registry, accountRoot_ + std::string(textsOf(RecordKind(kind)).file), Kind::own);
        for (const std::string_view name : {"sync", "editsync"})
            add(ServerPlace::registry, accountRoot_ + std::string(name), Kind::own);
        for (const std::string_view name : registryNotes)
            add(ServerPlace::registry, accountRoot_ + std::string(name), Kind::own);
        // The folder itself is taken, but not what else lies in it; the files that are the
        // server's own were added one by one above.
        add(ServerPlace::registry, accountRoot_, Kind::none);
    }
    for (const std::string& folder : named_.mailPages) add(ServerPlace::mailPages, folder, Kind::own);
    for (const std::string& file : named_.directories) add(ServerPlace::directories, file, Kind::own);
    add(ServerPlace::spamTraps, named_.spamTraps, Kind::own);
}
void ServerPlaces::add(ServerPlace place, std::string_view path, Kind inside) {
    // An empty path means that the settings name nothing here, and is left out. Resolved as it is,
    // it could stand for some real folder.
    if (!path.empty()) places_.push_back({place, resolve(platform::findAnyCase(path)), inside});
}

Kind ServerPlaces::kindOf(std::string_view path, ServerPlace except) const {
    const std::string real = resolve(path);
    // Settings files in the configuration folder are not in places_ one by one, so they are told
    // by their extension. For "a.ini\" below the root, the part before the first backslash is
    // "a.ini", which makes the path own.
    if (!realConfigurationRoot_.empty() && startsWithNoCase(real, realConfigurationRoot_)) {
        const std::string_view below = std::string_view(real).substr(realConfigurationRoot_.size());
        if (equalsNoCase(getFileExtension(below.substr(0, below.find('\\'))), "ini")) return Kind::own;
    }
    Kind kind = Kind::none;
    for (const Place& place : places_) {
        if (place.place == except) continue;
        // The place is the path itself or lies below it, so whoever used the path would have the
        // place as well. Nothing outranks own, so the search ends.
        if (startsWithNoCase(place.path, real)) return Kind::own;
        // Here the path lies inside the place. Own outranks working, so a later place can raise
        // the answer but not lower it.
        if (kind != Kind::own && place.inside != Kind::none && startsWithNoCase(real, place.path)) kind = place.inside;
    }
    return kind;
}

bool ServerPlaces::isAround(std::string_view folder) const {
    const std::string real = resolve(folder);
    return std::ranges::any_of(places_, [&](const Place& place) {
        // The longer path leaves out the place itself: a folder is not around itself.
        return place.path.size() > real.size() && startsWithNoCase(place.path, real);
    });
}

const RecordPlaces& ServerPlaces::records() const {
    // Built at the first question, so that whoever asks only about fixed places does not pay for
    // going through the registry.
    if (!records_) records_ = std::make_shared<const RecordPlaces>(registry_);
    return *records_;
}
bool ServerPlaces::include(std::string_view path, ServerPlace except) const {
    // Inside a working folder kindOf gives working, which is not enough to be included here.
    return kindOf(path, except) == Kind::own || records().isTaken(realPathOf(path));
}

std::vector<PlaceOnDisk> ServerPlaces::find(ServerPlace wanted) const {
    std::vector<PlaceOnDisk> found;
    for (const FixedPlace& fixed : fixedPlaces) {
        if (fixed.place != wanted) continue;
        const std::string folder =
            (fixed.root == Root::configuration ? configurationRoot_ : "") + std::string(fixed.name);
        found.push_back({ensureTrailingBackslash(folder), fixed.reach, {}, fixed.mayBeAbsent});
    }
    switch (wanted) {
        case ServerPlace::registry: found.push_back({.path = accountRoot_, .mayBeAbsent = true}); break;
        case ServerPlace::mailPages:
            // A folder that the settings name twice is listed once. item holds the name as the
            // settings have it, so two spellings of one folder beyond letter case count as two.
            for (const std::string& folder : named_.mailPages)
                if (std::ranges::none_of(found, [&](const auto& taken) { return equalsNoCase(taken.item, folder); }))
                    found.push_back(
                        {ensureTrailingBackslash(platform::findAnyCase(folder)), PlaceOnDisk::tree, folder});
            break;
        case ServerPlace::directories:
            for (const std::string& file : named_.directories) found.push_back(singleFile(file));
            break;
        case ServerPlace::memberFiles:
            // Member files may lie anywhere, so they come from the lists themselves, each marked
            // with the address of its list.
            for (const RegistryDomain& domain : registry_->domains)
                for (const MailingListSettings& list : domain.mailingLists)
                    found.push_back(singleFile(list.file.str(), joinAddress(list.name.str(), domain->name.str())));
            break;
        case ServerPlace::allowLists:
            for (const RegistryDomain& domain : registry_->domains)
                if (domain->mode == DomainMode::backup && !domain->backupAllowUsersFile.empty())
                    found.push_back(singleFile(domain->backupAllowUsersFile));
            break;
        // The other places are fully described by the table above.
        default: break;
    }
    return found;
}

}  // namespace ovx
