// What people and services do to the messages of an account.
#include <algorithm>

#include "core/text/strings.h"
#include "message/mail_reader.h"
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
MailFlags withAttachmentsOf(const MailReader& reader, MailFlags flags) {
    if (reader.hasAttachments(PartNames::given, true)) flags.set(MailFlags::hasAttachments);
    return flags;
}
MailChange changeOf(Status status, Uids uids, Uids oldUids = {}) {
    const bool partial = !status && !uids.empty();
    return {std::move(status), partial, std::move(uids), std::move(oldUids)};
}
}  // namespace

// --- New ones ---

// The text was written where it lies, before anybody had to wait for that; `link` brings it to a path.
Result<std::uint32_t> AccountControl::insert(std::string_view client, std::string_view name, MailFlags flags,
                                             std::uint64_t size, platform::Done flushed, const MailFiles::Put& link) {
    const std::string details = "Directory=" + std::string(name);
    return perform({client, "Insert Email"}, details, [&](Access& account) -> Result<std::uint32_t> {
        if (Status room = account.makeRoomFor(size); !room) return room;
        const auto folder = account->folders.find(name.empty() ? inboxName : name);
        if (!folder) return folder.status();
        const auto mail = flushed ? account->mails.store(*folder, flags, link) : accessStatus(flushed);
        if (!mail) return mail.status();
        const Status saved = account->data.save();
        if (saved) return mail->uid;
        account->mails.remove(*folder, {mail->uid});
        return saved;
    });
}
Result<std::uint32_t> AccountControl::insertEmail(std::string_view client, const Email& mail, std::string_view folder,
                                                  MailFlags flags) {
    return insert(client, folder, withAttachmentsOf(mail.getReader(), flags), mail.getSizeBytes(), mail.writeOutFile(),
                  [&](const std::string& path) { return mail.linkSafelyTo(path); });
}
Result<std::uint32_t> AccountControl::insertFinishedFile(std::string_view client, std::string_view file,
                                                         std::string_view folder, MailFlags flags) {
    platform::File text(file, platform::File::Open::read);
    MailReader reader;
    (void)reader.readFile(file);
    return insert(client, folder, withAttachmentsOf(reader, flags), text.isOpen() ? text.size() : 0,
                  text.isOpen() ? text.flush() : text.whyNotOpen(),
                  [&](const std::string& path) { return platform::linkOrCopy(file, path); });
}

// --- Copies ---

MailChange AccountControl::copyEmails(std::string_view client, const Uids& uids, std::string_view from,
                                      std::string_view to, std::optional<MailFlags> flags) {
    std::string source(from);
    const auto work = [&](Access& account) -> MailChange {
        const auto folder = account->folders.find(from);
        if (!folder) return {folder.status()};
        source = folder->entry.name;
        const auto target = account->folders.find(to.empty() ? inboxName : to);
        if (!target) return {target.status()};
        std::uint64_t bytes = 0;
        const auto listing = account->mails.getListing(*folder);
        if (!listing) return {listing.status()};
        for (const std::uint32_t uid : uids) {
            const auto mail = listing->findByUid(uid);
            if (!mail) return {MessageId::uidDoesNotExist};
            bytes += mail->size;
        }
        if (const Status room = account.makeRoomForCopies(bytes, uids); !room) return {room};

        const auto walk = account->mails.copy(*folder, uids, *target, changeTo(flags));
        Status status = walk.gone > 0 ? MessageId::uidDoesNotExist : walk.status;
        if (status) status = account.checkCopies(walk);
        if (status) status = account->data.save();
        if (status) return changeOf({}, uidsOf(walk.after), uidsOf(walk.before));
        account->mails.remove(*target, uidsOf(walk.after));
        return {status};
    };

    Access account(*this, Access::changing);
    if (!account) return {account.status()};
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
        const auto folder = account->folders.find(from);
        const auto target = account->folders.find(to);
        if (!folder) return {folder.status()};
        source = folder->entry.name;
        if (!target) return {target.status()};

        // Only what is there counts.
        const Uids wanted = uids ? sorted(*uids) : Uids();
        const auto chosen = account->mails.find(*folder, [&](const MailState& mail) {
            return !uids || std::binary_search(wanted.begin(), wanted.end(), mail.uid);
        });
        if (!chosen) return {chosen.status()};
        asked = chosen->size();
        const auto walk = account->mails.move(*folder, *chosen, *target, changeTo(flags));
        account.noteTidying();
        const Status saved = walk.after.empty() ? Status() : account->data.save();
        return changeOf(walk.status ? saved : walk.status, uidsOf(walk.after), uidsOf(walk.before));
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
    return perform({client, "Delete Emails"}, details,
                   [&](Access& account) { return remove(account, name, uids, onlyDeleted, forGood); });
}
MailChange AccountControl::remove(Access& account, std::string_view name, const Uids* uids, bool onlyDeleted,
                                  bool forGood) {
    const auto folder = account->folders.find(name);
    if (!folder) return {folder.status()};
    const Uids wanted = uids ? sorted(*uids) : Uids();
    const auto chosen = account->mails.find(*folder, [&](const MailState& mail) {
        return (!onlyDeleted || mail.flags.has(MailFlags::deleted)) &&
               (!uids || std::binary_search(wanted.begin(), wanted.end(), mail.uid));
    });
    if (!chosen) return {chosen.status()};
    if (chosen->empty()) return {};

    const auto trash = forGood ? std::nullopt : account->folders.provideTrash(folder->entry.name);
    const auto walk = trash ? account->mails.move(*folder, *chosen, *trash, {0, MailFlags::deleted})
                            : account->mails.remove(*folder, *chosen);
    account.noteTidying();
    if (!walk.before.empty()) (void)account->data.save();  // what is gone is gone
    return changeOf(walk.status, uidsOf(walk.before));
}

// --- Flags: each change is another name for the file ---

MailChange AccountControl::changeFlags(std::string_view client, std::string_view folder, const Uids& uids,
                                       FlagChange change) {
    return perform({client, "Update Email States"}, std::to_string(uids.size()) + " emails.",
                   [&](Access& account) { return changeFlags(account, folder, &uids, change); });
}
MailChange AccountControl::markEmailsRead(std::string_view client, std::string_view folder) {
    const auto details = [&](const MailChange& change) {
        return "Directory=" + std::string(folder) + ", Updated " + std::to_string(change.uids.size()) + ".";
    };
    return perform({client, "Mark Emails Read"}, details, [&](Access& account) {
        return changeFlags(account, folder, nullptr, {MailFlags::seen, 0});
    });
}
MailChange AccountControl::changeFlags(Access& account, std::string_view name, const Uids* uids, FlagChange change) {
    const auto folder = account->folders.find(name);
    if (!folder) return {folder.status()};
    const auto isOther = [&](const MailState& mail) { return change.applyTo(mail.flags) != mail.flags; };
    const auto chosen = uids ? Result(*uids) : account->mails.find(*folder, isOther);
    if (!chosen) return {chosen.status()};
    auto walk = account->mails.changeFlags(*folder, *chosen, change);
    // The flags are in the names: on a full disk messages can still be marked, and then deleted.
    if (walk.before != walk.after) (void)account->data.save();
    const bool missesOne = uids && walk.status && walk.gone > 0;
    MailChange changed = changeOf(missesOne ? MessageId::uidDoesNotExist : walk.status, uidsOf(walk.after));
    for (std::size_t i = 0; i < walk.after.size(); ++i) changed.changed += walk.before[i].flags != walk.after[i].flags;
    changed.mails = std::move(walk.after);
    changed.mails.insert(changed.mails.end(), walk.refused.begin(), walk.refused.end());
    std::ranges::sort(changed.mails, {}, &MailState::uid);
    return changed;
}

}  // namespace ovx
