#include "accounts/registry/record_places.h"

#include "accounts/registry/registry.h"
#include "core/files/paths.h"
#include "platform/files.h"
#include "platform/native_paths.h"
namespace ovx {
namespace {

std::string_view withoutClosingSeparators(std::string_view path) {
    return path.substr(0, path.find_last_not_of("\\/") + 1);
}
std::string_view parentOf(std::string_view realPath) { return realPath.substr(0, realPath.rfind('\\')); }

}  // namespace

std::string realPathOf(std::string_view path) {
    return std::string(withoutClosingSeparators(platform::realPath(path)));
}

RecordPlaces::RecordPlaces(std::shared_ptr<const Registry> registry) : registry_(std::move(registry)) {
    standings_.reserve(registry_->countUsers() + registry_->countMailingLists());
    for (const RegistryDomain& domain : registry_->domains) {
        if (domain->mode == DomainMode::backup) add(domain->backupAllowUsersFile);
        for (const User& user : domain.users) add(user.dir);
        for (const MailingListSettings& list : domain.mailingLists) {
            add(list.file.str());
            for (const auto* text :
                 {&list.addedMessageBodyFilePath, &list.removedMessageBodyFilePath, &list.notifyBodyFilePath})
                add(text->str());
        }
    }
    addKeptSections();
}

// Somebody will mend these records, and must find their files then.
void RecordPlaces::addKeptSections() {
    for (const RecordKind kind : {RecordKind::domains, RecordKind::users, RecordKind::mailingLists})
        for (const KeptSections& kept : registry_->keptOf(kind))
            for (const std::string& text : kept.texts) {
                SettingsFileIni section;
                section.parse(text);
                for (const auto* key : {"dir", "file", "backupallowusersfile"}) {
                    const std::string_view value = section.getValue(key).value_or("");
                    add(value);
                    if (kind == RecordKind::domains)
                        for (const std::string& folder : splitString(value, ';')) add(folder);
                }
            }
}

// A hundred thousand mailboxes lie in a few folders: those are resolved, and asked once for their links.
void RecordPlaces::add(std::string_view given) {
    const std::string_view path = withoutClosingSeparators(given), name = getFileNamePart(path);
    if (name.empty()) return;
    const Folder& folder = folderAt(path.substr(0, path.size() - name.size()));
    const bool leadsElsewhere = name == "." || name == ".." || folder.links.contains(name);
    std::string real = leadsElsewhere ? realPathOf(platform::findAnyCase(path)) : folder.realPath + std::string(name);
    if (leadsElsewhere) markAround(parentOf(real));
    standings_.insert_or_assign(std::move(real), Standing::named);
}

const RecordPlaces::Folder& RecordPlaces::folderAt(std::string_view path) {
    const auto [place, isNew] = folders_.try_emplace(std::string(path));
    Folder& folder = place->second;
    if (!isNew) return folder;
    const std::string spelled = platform::findAnyCase(path);
    folder.realPath = realPathOf(spelled) + "\\";
    markAround(parentOf(folder.realPath));
    // The way there is needed too, where it leads through links.
    for (std::size_t end = 0; (end = spelled.find_first_of("\\/", end + 1)) != spelled.npos;)
        if (platform::isLink(spelled.substr(0, end)))
            markAround(realPathOf(getFolderPart(std::string_view(spelled).substr(0, end))));
    if (const auto entries = platform::listKinds(folder.realPath))
        for (const auto& entry : *entries)
            if (entry.isLink) folder.links.insert(entry.name);
    return folder;
}

void RecordPlaces::markAround(std::string_view realPath) {
    while (standings_.emplace(realPath, Standing::around).second && !realPath.empty()) realPath = parentOf(realPath);
}

RecordPlaces::Standing RecordPlaces::standingOf(std::string_view realPath) const {
    const auto found = standings_.find(realPath);
    return found == standings_.end() ? Standing::none : found->second;
}

bool RecordPlaces::isNamedOrInside(std::string_view realPath) const {
    for (; realPath.starts_with('\\'); realPath = parentOf(realPath))
        if (standingOf(realPath) == Standing::named) return true;
    return false;
}

}  // namespace ovx
