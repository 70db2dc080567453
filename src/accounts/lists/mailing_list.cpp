#include "accounts/lists/mailing_list.h"

#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/jobs/retry.h"
#include "core/settings/edited_record.h"
#include "core/settings/settings_store.h"

namespace ovx {

platform::Done MailingList::loadState(std::chrono::milliseconds patience) {
    if (settings.file.empty()) return platform::Cause::malformed();  // where the members are is not known
    SettingsFileIni tree;
    const auto read = retryWhileLocked(patience, [&]() -> platform::Done {
        FileStamp stamp;
        stamp.loadIfChanged(settings.file.str(), tree);
        return stamp.whyUnreadable();
    });
    if (!read) return read;
    state_ = SettingsStoreIni<MailingListState>::read(tree);
    state_.today.rollDay();
    beginEdit();
    return {};
}

void MailingList::beginEdit() {
    loaded_ = state_.members;
    loadedFrom_ = settings.file;
}

platform::Done MailingList::saveState() {
    const std::string& path = settings.file;
    // The folder of one that was there lies on a disk that is not there.
    if (const auto made = loaded_ ? platform::Done() : createFolderPath(getFolderPart(path)); !made) return made;
    SettingsFileIni tree;
    writeFields(tree, state_, {});
    return retryWhileLocked(usualPatience, [&] { return FileStamp().save(path, tree); });
}

platform::Done MailingList::saveEditedState() {
    bool isAsStored = false;
    const bool isSameFile = equalsNoCase(loadedFrom_, settings.file.str());
    if (loaded_ && (isSameFile || platform::fileExists(loadedFrom_))) {
        MailingList now(settings);
        now.settings.file = loadedFrom_;
        if (const auto read = now.loadState(); !read) return read;
        state_.members = state_.members.withChanges(*loaded_, now.state_.members);
        state_.today = now.state_.today;
        isAsStored = isSameFile && state_.members == now.state_.members && platform::fileExists(settings.file.str());
    }
    if (const auto saved = isAsStored ? platform::Done() : saveState(); !saved) return saved;
    beginEdit();
    return {};
}

Status MailingList::addAddress(const EmailAddress& address) {
    if (!address.isValid()) return MessageId::invalidEmailAddressFormat;
    state_.members.addresses.put(address);
    return {};
}

std::vector<std::size_t> MailingList::removeAddresses(const std::vector<EmailAddress>& addresses) {
    std::vector<std::size_t> notFound;
    for (std::size_t i = 0; i < addresses.size(); ++i)
        if (!removeAddress(addresses[i])) notFound.push_back(i);
    return notFound;
}

void MailingList::add(SortedNames& names, std::string_view name) {
    if (!name.empty()) names.put(std::string(truncateString(name, 100)));
}

void putChange(const MailingList& shown, const MailingList& made, MailingList& now) {
    putChange(shown.settings, made.settings, now.settings);
    now.applyMemberChanges(shown.getMembers(), made.getMembers());
}
bool changesList(const MailingList& now, const MailingList& made) {
    return !(now.getMembers() == made.getMembers()) || changesList(now.settings, made.settings);
}

}  // namespace ovx
