#include "accounts/server_places.h"

#include "accounts/registry/registry_files.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/native_paths.h"
#include "platform/system.h"
namespace ovx {
namespace {
std::string resolve(std::string_view path) { return ensureTrailingBackslash(platform::realPath(path)); }
}  // namespace

ServerPlaces::ServerPlaces(std::string_view configurationRoot, std::string_view accountRoot) {
    for (const auto* name :
         {"ovxmain", "ovxloader", "svcflip", "version.ini", "update.dat", "sync", "QUENBYTE_OVX7_SERVICE.service"})
        add(platform::programFolder() + name, Kind::own);
    for (const auto* folder : {"config\\certs", "config\\dkim", "config\\spam", "config\\pop3retr"})
        add(folder, Kind::own);
    for (const auto* folder : {"temp", "scan"}) add(folder, Kind::working);
    add("backup", Kind::none);

    if (const std::string root = ensureTrailingBackslash(configurationRoot); !root.empty()) {
        configurationRoot_ = resolve(root);
        for (const auto* name :
             {"logs", "messages", "outmail", "accepted", "anti-hammering", "certs", "dkim", "spam", "pop3retr"})
            add(root + name, Kind::own);
        add(root + "ldap", Kind::working);
        add(root, Kind::none);
    }
    if (const std::string root = ensureTrailingBackslash(accountRoot); !root.empty()) {
        for (std::size_t kind = 0; kind < recordKinds; ++kind)
            add(root + std::string(textsOf(RecordKind(kind)).file), Kind::own);
        for (const auto* name : {"sync", "editsync"}) add(root + name, Kind::own);
        add(root, Kind::none);
    }
}
void ServerPlaces::add(std::string_view path, Kind inside) { places_.push_back({resolve(path), inside}); }

ServerPlaces::Kind ServerPlaces::kindOf(std::string_view path) const {
    const std::string real = resolve(path);
    if (!configurationRoot_.empty() && startsWithNoCase(real, configurationRoot_)) {
        const std::string_view below = std::string_view(real).substr(configurationRoot_.size());
        if (equalsNoCase(getFileExtension(below.substr(0, below.find('\\'))), "ini")) return Kind::own;
    }
    Kind kind = Kind::none;
    for (const Place& place : places_) {
        if (startsWithNoCase(place.path, real)) return Kind::own;
        if (kind != Kind::own && place.inside != Kind::none && startsWithNoCase(real, place.path)) kind = place.inside;
    }
    return kind;
}

}  // namespace ovx
