// STORE: changes single flags on disk, and tells what they are then.
#include <algorithm>

#include "access/imap4/imap4_handler.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

struct FlagAction {
    enum Kind { replace, add, remove } kind;
    FlagChange change;
};
// "FLAGS", "+FLAGS" or "-FLAGS". All are answered with ".SILENT" too, where RFC 3501 6.4.6 would leave the answer out:
// somebody else may have changed other flags. The server's own marks stay, but for \Recent, which "FLAGS" takes off.
std::optional<FlagAction> readAction(std::string_view item, std::uint32_t flags) {
    if (endsWithNoCase(item, ".silent")) item.remove_suffix(7);
    if (equalsNoCase(item, "FLAGS"))
        return FlagAction{FlagAction::replace, {flags, imap4ClientFlags | MailFlags::recent}};
    if (equalsNoCase(item, "+FLAGS")) return FlagAction{FlagAction::add, {flags, 0}};
    if (equalsNoCase(item, "-FLAGS")) return FlagAction{FlagAction::remove, {0, flags}};
    return {};
}

}  // namespace

void IMAP4Handler::store(bool uidMode) {
    if (selected_.isReadOnly()) {
        no("[READONLY] Read-Only access granted.");
        return log().logResult("Store Flags", "Unable to change flags in read only mode.", false);
    }
    const MailList& view = selected_.mails();
    auto named = resolveMessageSet(view, args()[0].text, {.uidMode = uidMode});
    if (!named) return no(uidMode ? "Store Failure: Invalid ID specified." : "Store Failure: Invalid message set.");
    if (uidMode) named = uidsToSequence(view, *named);
    const auto flags = parseFlagList(args(), 2, true);
    if (!flags) return no("Store Failure: Invalid flag specified.");
    const auto action = readAction(args()[1].text, *flags);
    if (!action) return bad("Invalid flag type specified.");

    const std::vector<std::uint32_t> numbers = inVisitingOrder(*named);
    std::vector<std::uint32_t> uids;
    std::size_t changed = 0;
    bool hasDeleted = false;
    for (const std::uint32_t number : numbers) {
        const MailState mail = view[number - 1];
        uids.push_back(mail.uid);
        const MailFlags next = action->change.applyTo(mail.flags);
        if (next == mail.flags) continue;
        ++changed;
        if (action->kind != FlagAction::remove && next.has(MailFlags::deleted)) hasDeleted = true;
        if (action->kind == FlagAction::add && (*flags & MailFlags::seen)) (void)account_->readMail(client, mail);
    }
    const Status stored = storeFlags(numbers, uids, action->change, uidMode);
    logStatus("Store Flags", (uidMode ? "UIDs=" : "IDs=") + args()[0].text + ": " + uintToString(changed) + " emails.",
              stored);
    if (!stored) return no("Store", stored.error());

    if (hasDeleted && shared_.settings.get()->autoExpungeDeletedMails) {
        const std::string& folder = selected_.getName();
        logStatus("Expunge Directory", folder, account_->deleteEmails(client, folder, true).status);
    }
    ok("STORE completed.");
}

// Changes the messages and tells the client what flags they were left with. One that is gone is no failure: the
// client will hear of it.
Status IMAP4Handler::storeFlags(const std::vector<std::uint32_t>& numbers, const std::vector<std::uint32_t>& uids,
                                FlagChange change, bool uidMode) {
    if (uids.empty()) return {};
    MailChange stored = account_->changeFlags(client, selected_.getName(), uids, change);
    for (std::size_t i = 0; i < uids.size(); ++i) {
        const auto mail = std::ranges::lower_bound(stored.mails, uids[i], {}, &MailState::uid);
        if (mail == stored.mails.end() || mail->uid != uids[i]) continue;
        queueLine("* " + uintToString(numbers[i]) + " FETCH (FLAGS (" + IMAP4SelectedFolder::flagsText(mail->flags) +
                  ")" + (uidMode ? " UID " + uintToString(mail->uid) : "") + ")");
    }
    selected_.noteFlagsTold(std::move(stored.mails));
    return stored || stored.error() == MessageId::uidDoesNotExist ? Status() : stored.status;
}

}  // namespace ovx
