// The commands that bring, copy and remove whole messages.
#include <algorithm>

#include "access/imap4/imap4_handler.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
namespace ovx {
namespace {

// Numbers in their own order, as COPYUID needs them: "20,10:12".
std::string inOrderText(const std::vector<std::uint32_t>& numbers) {
    // For {20, 10, 11, 12} the first run ends at once, as 10 does not follow 20, and gives "20".
    // The second starts at index 1, reaches end = 4 and adds ",10:12". The order is kept, and an
    // empty list gives an empty text.
    std::string out;
    for (std::size_t i = 0; i < numbers.size();) {
        std::size_t end = i + 1;
        while (end < numbers.size() && numbers[end] == numbers[end - 1] + 1) ++end;
        out.append(out.empty() ? "" : ",").append(uintToString(numbers[i]));
        // `end` is one past the run, so a number standing alone has end == i + 1 and gets no
        // colon.
        if (end > i + 1) out.append(":").append(uintToString(numbers[end - 1]));
        i = end;
    }
    return out;
}

}  // namespace

// --- APPEND

void IMAP4Handler::handleAppend() { bad("Too few arguments."); }

// The command is complete but for its message. Answers false when it was refused.
bool IMAP4Handler::startAppend(const IMAP4CommandReader::Literal& message) {
    // Logs the reason and gives the false that startAppend returns. The answer to the client has
    // to be queued separately.
    const auto refuse = [&](std::string_view details) {
        log().logResult("Start Insert Mail", details, false);
        return false;
    };
    // Must come before anything else, as the checks below go through account_.
    if (!account_) {
        bad("Append received in wrong state.");
        return false;
    }
    // Judged by the announced size, so a message that is too large is refused before an upload is
    // started for it.
    if (message.size > account_->getMaxMailSizeBytes()) {
        no("Append Failure: Email exceeds maximum mail size.");
        log().logResult("Start Insert Email", "Email would exceed maximum mail size.", false);
        return false;
    }
    // A copy, because the argument it comes from is erased below.
    const std::string folder = args()[0].text;
    // A failed lookup is a passing trouble, while a value of 0 means there is no such folder. Only
    // the latter gets TRYCREATE, which invites the client to create it.
    const auto known = account_->directoryExists(folder);
    if (!known) {
        no("Append", known.error());
        log().logError("Start Insert Mail", {}, known.status());
        return false;
    }
    if (*known == 0) {
        no("[TRYCREATE] Append Failure: Destination mailbox does not exist.");
        return refuse(folder + ": Destination mailbox does not exist.");
    }

    MessageUpload::Target target{folder, MailFlags{MailFlags::recent}};  // whatever the flags (RFC 3501 6.3.11)
    // With the folder gone, flags and date are both optional and whatever comes next stands at
    // index 0. A bracket marks flags; anything else has to be the date.
    args().erase(args().begin());
    const bool hasFlags = !args().empty() && args()[0].text.starts_with('(');
    if (hasFlags) {
        const auto flags = parseFlagList(args(), 0, false);
        if (!flags) return bad("Invalid flags specified."), false;
        // Added to \Recent, which the target has from the start.
        target.flags.bits |= *flags;
        args().erase(args().begin());
    }
    if (!args().empty()) {
        target.date = args()[0].text;
        // Parsed here just to refuse a bad date early; the target keeps it as text.
        if (!parseDateTime(target.date))
            return bad(hasFlags ? "Invalid date specified." : "Invalid flags/date specified."), false;
    }
    auto upload = MessageUpload::start(std::move(target));
    if (!upload) {
        no("Append Failure: Error while creating email.");
        return refuse(withCause("Unable to allocate resources for new mail.", upload.cause().text()));
    }
    upload_ = *std::move(upload);
    log().logResult("Start Insert Mail", {}, true);
    return true;
}

// The message is here; `line` is what closes the command behind it.
void IMAP4Handler::finishAppend(const std::string& line) {
    // A lambda, so that each early return still leads to endCommand and skipAnnounced below.
    const auto store = [&] {
        // Tested before the upload is finished and inserted, so a malformed command stores
        // nothing.
        if (!isBlank(line)) return bad("Unexpected additional characters received.");
        // The file has to be complete before insertFinishedFile is given its path.
        if (const platform::Done written = upload_->finish(); !written) {
            log().logResult("Insert Email", uintToString(upload_->getSizeKB()) + " KB", written);
            return no("Append Failure: Error while creating email.");
        }
        const MessageUpload::Target& target = upload_->target();
        const auto uid = account_->insertFinishedFile(client, upload_->getPath(), target.folder, target.flags);
        logStatus("Insert Email", uintToString(upload_->getSizeKB()) + " KB", uid.status());
        if (!uid) return no("Append", uid.error());

        // Sent before the tagged OK, so the client hears of changes to its selected folder while
        // the command is still running.
        sendUpdates(Updates::all);
        // Asked again because the folder may have been removed since startAppend looked. The
        // number found now is what APPENDUID reports in front of the new UID.
        const auto folder = account_->directoryExists(target.folder);
        if (!folder) return ok("APPEND completed.");  // it is stored: a refusal would bring it once more
        if (*folder == 0) return no("[TRYCREATE] Append Failure: Destination folder has been removed.");
        ok("[APPENDUID " + uintToString(*folder) + " " + uintToString(*uid) + "] APPEND completed.");
    };
    store();
    endCommand();
    // The closing line may itself announce a literal, whose octets must not be read as the next
    // command.
    skipAnnounced(line);
}

// --- Removing

void IMAP4Handler::expunge(bool uidMode) {
    // Deleting would change the folder, so a selection opened for reading is refused before the
    // set is even parsed.
    if (selected_.isReadOnly()) return no("[READONLY] Read-Only access granted.");
    const std::string folder = selected_.getName();
    MailChange removed;
    if (uidMode) {
        const auto named = resolveMessageSet(selected_.mails(), args()[0].text, {.uidMode = true});
        if (!named) return no("Expunge Failure: Invalid message set.");
        // What another client has marked since then stays, and what it has unmarked too.
        std::vector<std::uint32_t> uids = inVisitingOrder(*named);
        // Drops UIDs that the client's view does not hold or does not show as deleted. Of 4:6 with
        // only 4 and 6 marked there, {4, 6} is left.
        std::erase_if(uids, [&](std::uint32_t uid) {
            const auto mail = selected_.mails().find(uid);
            return !mail || !mail->flags.has(MailFlags::deleted);
        });
        removed = account_->deleteEmailsByUid(client, uids, folder, true);
    } else {
        removed = account_->deleteEmails(client, folder, true);
    }
    logStatus("Expunge Directory", folder, removed.status);
    // Sent before the outcome is looked at, so the client's view is brought up to date even when
    // the removal failed.
    sendUpdates(Updates::all);
    if (!removed) return no("Expunge", removed.error());
    ok("EXPUNGE completed.");
}

// --- COPY

void IMAP4Handler::copy(bool uidMode) {
    const std::string from = selected_.getName(), to = args()[1].text;
    const std::string details = (uidMode ? "UIDs=" : "IDs=") + args()[0].text + ", From=" + from + ", To=" + to;
    const auto target = account_->directoryExists(to);
    if (!target) {
        log().logError("Copy Emails", details, target.status());
        return no("Copy", target.error());
    }
    if (*target == 0) {
        log().logResult("Copy Emails", details + ": Directory does not exist.", false);
        return no("[TRYCREATE] Copy Failure: Destination folder does not exist.");
    }
    const auto named = resolveMessageSet(selected_.mails(), args()[0].text, {.uidMode = uidMode});
    if (!named) return no("Copy Failure: Invalid message set.");
    // From here on the list has to hold UIDs, as copyEmails expects them. Message numbers start at
    // 1 and uidAt counts from 0, hence the subtraction.
    std::vector<std::uint32_t> uids = inVisitingOrder(*named);
    if (!uidMode)
        for (std::uint32_t& number : uids) number = selected_.mails().uidAt(number - 1);
    // A set that names no message is a success, and the store is not asked at all.
    if (uids.empty()) return ok("COPY completed, 0 messages copied.");

    const MailChange copies = account_->copyEmails(client, uids, from, to);  // all of them or none
    // As the copy succeeds or fails as a whole, one status serves for the entry of each UID.
    for (const std::uint32_t uid : uids)
        logStatus(uidMode && copies ? "Copy Emails" : "Copy Mail",
                  "UID=" + uintToString(uid) + ", From=" + from + ", To=" + to, copies.status);
    sendUpdates(Updates::all);
    if (!copies && copies.error() == MessageId::uidDoesNotExist) return no("Copy", copies.error());  // it was moved
    if (!copies) return no("Copy Failure: Mailbox may be full.");
    if (uidMode) return ok("COPY completed.");  // RFC 4315 3 lets clients look for the copies
    // Both lists are paired by position, so neither may be sorted: old UIDs {20, 10, 11, 12}
    // copied to {31, 32, 33, 34} give "20,10:12 31:34".
    ok("[COPYUID " + uintToString(*target) + " " + inOrderText(copies.oldUids) + " " + inOrderText(copies.uids) +
       "] COPY completed.");
}

}  // namespace ovx
