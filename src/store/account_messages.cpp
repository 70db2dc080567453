// What people and services do to the messages of an account.
#include <algorithm>
#include <map>

#include "core/strings.h"
#include "store/account_access.h"
namespace ovx {
namespace {
using Uids = std::vector<std::uint32_t>;

Uids uidsOf(const std::vector<MailState>& mails) {
    Uids uids;
    uids.reserve(mails.size());
    for (const MailState& mail : mails) uids.push_back(mail.uid);
    return uids;
}
Uids sorted(Uids uids) {
    std::sort(uids.begin(), uids.end());
    uids.erase(std::unique(uids.begin(), uids.end()), uids.end());
    return uids;
}
// What copies and moves make of the flags: theirs, or each message's own.
FlagChange changeTo(std::optional<MailFlags> flags) { return flags ? FlagChange{flags->bits, ~0u} : FlagChange{}; }
Status statusOf(bool worked) { return worked ? Status() : Status(MessageId::accountAccessFailed); }
}  // namespace

// --- New ones ---

// `put` brings the text to the path that it is given.
Result<std::uint32_t> AccountControl::insert(std::string_view client, std::string_view name, MailFlags flags,
                                             std::uint64_t size, const std::function<bool(const std::string&)>& put) {
    const auto work = [&]() -> Result<std::uint32_t> {
        Access account(*this, Access::changing);
        if (!account) return account.error();
        if (const Status room = account.checkLimits(size, size); !room) return room.error();
        const auto folder = account.findFolder(name.empty() ? inboxName : name);
        if (!folder) return folder.error();
        const auto mail = account.storeMessage(*folder, flags, put);
        if (!mail) return mail.error();
        if (account.save()) return mail->uid;
        account.takeBack(*mail, folder->entry.name);
        return MessageId::accountAccessFailed;
    };
    auto uid = work();
    (void)state_->report(client, "Insert Email", "Directory=" + std::string(name), uid ? Status() : uid.error());
    return uid;
}
Result<std::uint32_t> AccountControl::insertEmail(std::string_view client, std::string_view file,
                                                  std::string_view folder, MailFlags flags) {
    return insert(client, folder, flags, platform::getFileSize(file),
                  [&](const std::string& path) { return platform::copyFile(file, path); });
}
Result<std::uint32_t> AccountControl::insertFinishedFile(std::string_view client, std::string_view file,
                                                         std::string_view folder, MailFlags flags) {
    return insert(client, folder, flags, platform::getFileSize(file), [&](const std::string& path) {
        platform::File text(file, platform::File::Open::read);
        return text.isOpen() && text.flush() && platform::linkOrCopy(file, path);
    });
}
Result<std::uint32_t> AccountControl::insertEmail(std::string_view client, const Email& mail, std::string_view folder,
                                                  MailFlags flags) {
    return insert(client, folder, flags, mail.getSizeBytes(),
                  [&](const std::string& path) { return mail.flushFile() && mail.linkFileTo(path); });
}

// --- Copies ---

MailChange AccountControl::copyEmails(std::string_view client, const Uids& uids, std::string_view from,
                                      std::string_view to, std::optional<MailFlags> flags) {
    std::string source(from);
    const auto work = [&]() -> MailChange {
        Access account(*this, Access::changing);
        if (!account) return {account.error()};
        const auto folder = account.findFolder(from);
        if (!folder) return {folder.error()};
        source = folder->entry.name;
        const auto target = account.findFolder(to.empty() ? inboxName : to);
        if (!target) return {target.error()};

        std::uint64_t bytes = 0, largest = 0;
        const auto listing = account.getListing(*folder);
        if (!listing) return {MessageId::accountAccessFailed};
        for (const std::uint32_t uid : uids) {
            const MailState* mail = listing->findByUid(uid);
            if (!mail) return {MessageId::uidDoesNotExist};
            bytes += mail->size;
            largest = std::max(largest, mail->size);
        }
        if (const Status room = account.checkLimits(bytes, largest); !room) return {room};
        if (!account.ensureOnDisk(target->entry.name)) return {MessageId::accountAccessFailed};

        const auto walk = account.walk(*folder, uids, account.copyTo(*target, changeTo(flags)));
        account.folders().add(target->entry.name, walk.after);
        if (walk.isWhole() && platform::flushFolder(target->path) && account.save())
            return {{}, false, uidsOf(walk.after), uidsOf(walk.before)};
        for (const MailState& copy : walk.after) (void)Access::remove(copy);
        account.folders().remove(target->entry.name, walk.after);
        return {walk.missing > 0 ? MessageId::uidDoesNotExist : MessageId::accountAccessFailed};
    };
    MailChange change = work();
    for (const std::uint32_t uid : uids)
        (void)state_->report(client, change ? "Copy Email" : "Copy Mail",
                             "UID=" + std::to_string(uid) + ", From=" + source + ", To=" + std::string(to),
                             change.status);
    return change;
}
Result<std::uint32_t> AccountControl::copyEmail(std::string_view client, std::uint32_t uid, std::string_view from,
                                                std::string_view to, std::optional<MailFlags> flags) {
    const MailChange change = copyEmails(client, {uid}, from, to, flags);
    if (!change) return change.error();
    return change.uids.front();
}
Status AccountControl::undoCopies(std::string_view client, const Uids& uids, std::string_view name) {
    return remove(client, name, &uids, false, true).status;
}

// --- Moves ---

MailChange AccountControl::moveEmails(std::string_view client, const Uids& uids, std::string_view from,
                                      std::string_view to, std::optional<MailFlags> flags) {
    return move(client, &uids, from, to, flags);
}
MailChange AccountControl::moveAllEmails(std::string_view client, std::string_view from, std::string_view to,
                                         std::optional<MailFlags> flags) {
    return move(client, nullptr, from, to, flags);
}
MailChange AccountControl::move(std::string_view client, const Uids* uids, std::string_view from, std::string_view to,
                                std::optional<MailFlags> flags) {
    std::string source(from);
    std::size_t asked = 0;
    const auto work = [&]() -> MailChange {
        Access account(*this, Access::changing);
        if (!account) return {account.error()};
        const auto folder = account.findFolder(from);
        const auto target = account.findFolder(to);
        if (!folder) return {folder.error()};
        source = folder->entry.name;
        if (!target) return {target.error()};
        if (!account.ensureOnDisk(target->entry.name)) return {MessageId::accountAccessFailed};

        // Only what is there counts.
        const Uids wanted = uids ? sorted(*uids) : Uids();
        const Uids chosen = account.findMails(*folder, [&](const MailState& mail) {
            return !uids || std::binary_search(wanted.begin(), wanted.end(), mail.uid);
        });
        asked = chosen.size();
        const auto walk = account.walk(*folder, chosen, account.moveTo(*target, changeTo(flags)));
        account.folders().remove(folder->entry.name, walk.before);
        account.folders().add(target->entry.name, walk.after);
        const bool saved = walk.after.empty() || account.save();
        MailChange change{statusOf(saved && walk.isWhole()), false, uidsOf(walk.after), uidsOf(walk.before)};
        change.partial = !change && !change.uids.empty();
        return change;
    };
    MailChange change = work();
    (void)state_->report(client, "Move Emails",
                         "From=" + source + ", To=" + std::string(to) + ": Moved " +
                             std::to_string(change.uids.size()) + " out of the " + std::to_string(asked) +
                             " original emails.",
                         change.status);
    return change;
}

// --- Deletions ---

MailChange AccountControl::deleteEmails(std::string_view client, std::string_view folder, bool onlyDeleted) {
    return remove(client, folder, nullptr, onlyDeleted, false);
}
MailChange AccountControl::deleteEmailsByUid(std::string_view client, const Uids& uids, std::string_view folder,
                                             bool onlyDeleted) {
    return remove(client, folder, &uids, onlyDeleted, false);
}
MailChange AccountControl::deleteListedEmails(std::string_view client, const AccountSubDirState& listing,
                                              bool onlyDeleted) {
    Uids uids;
    listing.mails().each([&](const MailState& mail) {
        if (!onlyDeleted || mail.flags.has(MailFlags::deleted)) uids.push_back(mail.uid);
    });
    MailChange change = remove(client, listing.getName(), &uids, false, false);
    const bool isFolderGone = !change && change.error() == MessageId::accountDirectoryDoesNotExist;
    if (!change && !isFolderGone) return change;
    return {{}, false, std::move(uids), {}};  // who is gone already is done as well
}

MailChange AccountControl::remove(std::string_view client, std::string_view name, const Uids* uids, bool onlyDeleted,
                                  bool forGood) {
    const auto work = [&]() -> MailChange {
        Access account(*this, Access::changing);
        if (!account) return {account.error()};
        const auto folder = account.findFolder(name);
        if (!folder) return {folder.error()};
        const Uids wanted = uids ? sorted(*uids) : Uids();
        const Uids chosen = account.findMails(*folder, [&](const MailState& mail) {
            return (!onlyDeleted || mail.flags.has(MailFlags::deleted)) &&
                   (!uids || std::binary_search(wanted.begin(), wanted.end(), mail.uid));
        });
        if (chosen.empty()) return {};

        const auto trash = forGood ? std::nullopt : account.findTrash(folder->entry.name);
        const auto walk =
            account.walk(*folder, chosen, trash ? account.moveTo(*trash, {0, MailFlags::deleted}) : Access::remove);
        account.folders().remove(folder->entry.name, walk.before);
        if (trash) account.folders().add(trash->entry.name, walk.after);
        if (!walk.before.empty()) (void)account.save();  // what is gone is gone
        MailChange change{statusOf(walk.failed == 0), false, uidsOf(walk.before), {}};
        change.partial = !change && !change.uids.empty();
        return change;
    };
    MailChange change = work();
    (void)state_->report(client, "Delete Emails", "Deleted " + std::to_string(change.uids.size()) + ".", change.status);
    return change;
}

}  // namespace ovx
