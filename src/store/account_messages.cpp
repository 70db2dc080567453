// What people and services do to the messages of an account.
#include <algorithm>

#include "core/text/strings.h"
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
MailChange changeOf(bool worked, Uids uids, Uids oldUids = {}) {
    MailChange change{worked ? Status() : Status(MessageId::accountAccessFailed), false, std::move(uids),
                      std::move(oldUids)};
    change.partial = !change && !change.uids.empty();
    return change;
}
}  // namespace

// --- New ones ---

// `put` brings the text to the path that it is given.
Result<std::uint32_t> AccountControl::insert(std::string_view client, std::string_view name, MailFlags flags,
                                             std::uint64_t size, const std::function<bool(const std::string&)>& put) {
    const std::string details = "Directory=" + std::string(name);
    return perform({client, "Insert Email"}, details, [&](Access& account) -> Result<std::uint32_t> {
        if (const Status room = account.checkLimits(size, size); !room) return room.error();
        const auto folder = account.findFolder(name.empty() ? inboxName : name);
        if (!folder) return folder.error();
        const auto mail = account.storeMessageFile(*folder, flags, put);
        if (!mail) return mail.error();
        if (account.save()) return mail->uid;
        account.takeBack(*mail, folder->entry.name);
        return MessageId::accountAccessFailed;
    });
}
Result<std::uint32_t> AccountControl::insertEmail(std::string_view client, const Email& mail, std::string_view folder,
                                                  MailFlags flags) {
    return insert(client, folder, flags, mail.getSizeBytes(),
                  [&](const std::string& path) { return mail.flushFile() && mail.linkFileTo(path); });
}
Result<std::uint32_t> AccountControl::insertFinishedFile(std::string_view client, std::string_view file,
                                                         std::string_view folder, MailFlags flags) {
    return insert(client, folder, flags, platform::getFileSize(file).value_or(0), [&](const std::string& path) {
        platform::File text(file, platform::File::Open::read);
        return text.isOpen() && text.flush() && platform::linkOrCopy(file, path);
    });
}

// --- Copies ---

MailChange AccountControl::copyEmails(std::string_view client, const Uids& uids, std::string_view from,
                                      std::string_view to, std::optional<MailFlags> flags) {
    std::string source(from);
    const auto work = [&](Access& account) -> MailChange {
        const auto folder = account.findFolder(from);
        if (!folder) return {folder.error()};
        source = folder->entry.name;
        std::uint64_t bytes = 0, largest = 0;
        const auto listing = account.loadDirectoryListing(*folder);
        if (!listing) return {MessageId::accountAccessFailed};
        for (const std::uint32_t uid : uids) {
            const MailState* mail = listing->findByUid(uid);
            if (!mail) return {MessageId::uidDoesNotExist};
            bytes += mail->size;
            largest = std::max(largest, mail->size);
        }
        if (const Status room = account.checkLimits(bytes, largest); !room) return {room};
        const auto target = account.findFolder(to.empty() ? inboxName : to);
        if (!target) return {target.error()};
        if (!account.ensureOnDisk(target->entry.name)) return {MessageId::accountAccessFailed};

        const auto walk = account.walk(*folder, uids, account.copyTo(*target, changeTo(flags)));
        account.folders().add(target->entry.name, walk.after);
        if (walk.isWhole() && platform::flushFolder(target->path) && account.save())
            return changeOf(true, uidsOf(walk.after), uidsOf(walk.before));
        for (const MailState& copy : walk.after) (void)Access::remove(copy);
        account.folders().remove(target->entry.name, walk.after);
        return {walk.missing > 0 ? MessageId::uidDoesNotExist : MessageId::accountAccessFailed};
    };

    Access account(*this, Access::changing);
    if (!account) return {account.error()};
    MailChange change = work(account);
    account.release();
    for (const std::uint32_t uid : uids)
        (void)state_->report(client, change ? "Copy Email" : "Copy Mail",
                             "UID=" + std::to_string(uid) + ", From=" + source + ", To=" + std::string(to),
                             change.status);
    return change;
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
    const auto details = [&](const MailChange& change) {
        return "From=" + source + ", To=" + std::string(to) + ": Moved " + std::to_string(change.uids.size()) +
               " out of the " + std::to_string(asked) + " original emails.";
    };
    return perform({client, "Move Emails"}, details, [&](Access& account) -> MailChange {
        const auto folder = account.findFolder(from);
        const auto target = account.findFolder(to);
        if (!folder) return {folder.error()};
        source = folder->entry.name;
        if (!target) return {target.error()};
        if (!account.ensureOnDisk(target->entry.name)) return {MessageId::accountAccessFailed};

        // Only what is there counts.
        const Uids wanted = uids ? sorted(*uids) : Uids();
        const auto chosen = account.findMails(*folder, [&](const MailState& mail) {
            return !uids || std::binary_search(wanted.begin(), wanted.end(), mail.uid);
        });
        if (!chosen) return {MessageId::accountAccessFailed};
        asked = chosen->size();
        const auto walk = account.walk(*folder, *chosen, account.moveTo(*target, changeTo(flags)));
        account.folders().remove(folder->entry.name, walk.before);
        account.folders().add(target->entry.name, walk.after);
        const bool saved = walk.after.empty() || account.save();
        return changeOf(saved && walk.isWhole(), uidsOf(walk.after), uidsOf(walk.before));
    });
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
    const auto details = [](const MailChange& change) { return "Deleted " + std::to_string(change.uids.size()) + "."; };
    return perform({client, "Delete Emails"}, details, [&](Access& account) -> MailChange {
        const auto folder = account.findFolder(name);
        if (!folder) return {folder.error()};
        const Uids wanted = uids ? sorted(*uids) : Uids();
        const auto chosen = account.findMails(*folder, [&](const MailState& mail) {
            return (!onlyDeleted || mail.flags.has(MailFlags::deleted)) &&
                   (!uids || std::binary_search(wanted.begin(), wanted.end(), mail.uid));
        });
        if (!chosen) return {MessageId::accountAccessFailed};
        if (chosen->empty()) return {};

        const auto trash = forGood ? std::nullopt : account.findTrash(folder->entry.name);
        const auto walk =
            account.walk(*folder, *chosen, trash ? account.moveTo(*trash, {0, MailFlags::deleted}) : Access::remove);
        account.folders().remove(folder->entry.name, walk.before);
        if (trash) account.folders().add(trash->entry.name, walk.after);
        if (!walk.before.empty()) (void)account.save();  // what is gone is gone
        return changeOf(walk.failed == 0, uidsOf(walk.before));
    });
}

// --- Flags: each change is another name for the file ---

MailChange AccountControl::changeFlags(std::string_view client, std::string_view folder, const Uids& uids,
                                       FlagChange change) {
    return perform({client, "Update Email States"}, std::to_string(uids.size()) + " emails.",
                   [&](Access& account) { return account.changeFlags(folder, &uids, change); });
}
MailChange AccountControl::markEmailsRead(std::string_view client, std::string_view folder) {
    const auto details = [&](const MailChange& change) {
        return "Directory=" + std::string(folder) + ", Updated " + std::to_string(change.uids.size()) + ".";
    };
    return perform({client, "Mark Emails Read"}, details, [&](Access& account) {
        return account.changeFlags(folder, nullptr, {MailFlags::seen, 0});
    });
}
MailChange AccountControl::Access::changeFlags(std::string_view name, const Uids* uids, FlagChange change) {
    const auto folder = findFolder(name);
    if (!folder) return {folder.error()};
    const auto isOther = [&](const MailState& mail) { return change.applyTo(mail.flags) != mail.flags; };
    const auto rename = [&](const MailState& mail) -> std::optional<MailState> {
        MailState renamed = mail;
        renamed.flags = change.applyTo(mail.flags);
        if (isOther(mail) && !platform::moveFile(mail.getPath(), renamed.getPath())) return {};
        return renamed;
    };
    const auto chosen = uids ? std::optional(*uids) : findMails(*folder, isOther);
    if (!chosen) return {MessageId::accountAccessFailed};
    const auto walk = this->walk(*folder, *chosen, rename);
    folders().change(folder->entry.name, walk.before, walk.after);
    const bool saved = walk.before == walk.after || save();
    return changeOf(saved && walk.isWhole(), uidsOf(walk.after));
}

}  // namespace ovx
