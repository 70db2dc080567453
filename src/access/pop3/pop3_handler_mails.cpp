#include "access/pop3/pop3_handler.h"
#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "store/stored_message.h"
namespace ovx {
namespace {
std::string uidText(const MailState& mail) { return "UID=" + uintToString(mail.uid); }
}  // namespace

// The message with this number in the listing. One that is not there, or marked as deleted, is refused.
std::optional<MailState> POP3Handler::findMail(std::string_view number, std::string_view action,
                                               std::string_view whenDeleted) {
    const int place = textToInt(number);
    if (place < 1 || std::size_t(place) > inbox_.getCount()) {
        reply("-ERR No such mail.");
        return {};
    }
    const MailState mail = inbox_.getMail(std::size_t(place) - 1);
    if (!mail.flags.has(MailFlags::deleted)) return mail;
    log().logResult(action, uidText(mail) + ": Is flagged for deletion.", false);
    reply("-ERR message " + intToString(place) + std::string(whenDeleted));
    return {};
}

std::string POP3Handler::countAndSize(std::string_view between) const {
    return uintToString(inbox_.getCountWithoutDeleted()) + std::string(between) +
           uintToString(inbox_.getSizeWithoutDeleted());
}

// A line for each message that is not marked: its number and a text.
template <class Text>
void POP3Handler::listMails(const Text& textOf) {
    std::size_t number = 0;
    inbox_.mails().each([&](const MailState& mail) {
        ++number;
        if (!mail.flags.has(MailFlags::deleted)) queueLine(uintToString(number) + " " + textOf(mail));
    });
    reply(".");
}

void POP3Handler::handleStat() { reply("+OK " + countAndSize(" ")); }

void POP3Handler::handleList() {
    log().logResult("List Inbox Contents", uintToString(inbox_.getCount()) + " emails.", true);
    reply("+OK " + countAndSize(" messages (") + " octets)");
    listMails([](const MailState& mail) { return uintToString(mail.size); });
}

void POP3Handler::handleUidl() {
    log().logResult("List Inbox UIDL Contents", uintToString(inbox_.getCount()) + " emails.", true);
    reply("+OK " + uintToString(inbox_.getCountWithoutDeleted()) + " messages");
    listMails([](const MailState& mail) { return mail.getSuffix(); });
}

void POP3Handler::handleListOne(const MailState& mail, const std::string& number) {
    log().logResult("List Inbox Contents", uidText(mail), true);
    reply("+OK " + number + " " + uintToString(mail.size));
}

void POP3Handler::handleUidlOne(const MailState& mail, const std::string& number) {
    log().logResult("List Inbox UIDL Contents", uidText(mail), true);
    reply("+OK " + number + " " + mail.getSuffix());
}

void POP3Handler::handleDele(const MailState& mail, const std::string& number) {
    log().logResult("Set Email Deleted Flag", uidText(mail), true);
    MailState marked = mail;
    marked.flags.set(MailFlags::deleted);
    inbox_.put({std::move(marked)});
    reply("+OK message " + number + " deleted.");
}

void POP3Handler::handleRset() {
    inbox_.clearDeletedOnAll();
    log().logResult("Reset Flagged Emails", {}, true);
    reply("+OK All messages undeleted, your inbox contains " + countAndSize(" emails (") + " octets).");
}

void POP3Handler::handleHelp() {
    reply(
        "+OK Commands accepted: USER, PASS, LIST, TOP, UIDL, STAT, RETR, DELE, RSET, CAPA, APOP, AUTH CRAM-MD5, AUTH "
        "CRAM-SHA1, AUTH PLAIN, STLS, HELP, NOOP and QUIT.");
}

// --- A message on its way

void POP3Handler::handleRetr(const MailState& mail, const std::string&) { sendMessage(mail); }

void POP3Handler::sendMessage(const MailState& mail, std::optional<int> bodyLines) {
    if (const Status usable = account_->readMail(client, mail); !usable) {
        log().logError("Retrieve Email", uidText(mail), usable);
        return reply("-ERR Server Error: " + systems().messages.getText(usable.error()));
    }
    MessageLines lines;
    if (!openStoredMessage(*account_, mail, lines)) {
        const platform::Cause cause = lines.cause().isAbsent() ? platform::Cause() : lines.cause();
        log().logResult("Retrieve Email", withCause(uidText(mail) + ": Unable to open mail file.", cause), false);
        return reply("-ERR Server Error: Unable to open mail file.");
    }
    reply(bodyLines ? "+OK Message header and " + intToString(*bodyLines) + " lines being sent."
                    : "+OK " + uintToString(mail.size) + " octets");
    switch (sendLines(lines, bodyLines)) {
        case Sent::all: log().logResult("Retrieve Email", uidText(mail), true); [[fallthrough]];
        case Sent::part: reply("."); return;
        case Sent::failed: break;
    }
    // The closing line is left out, so that no client takes the message for whole and deletes it.
    if (lines.hasFailed()) log().logResult("Retrieve Email", uidText(mail), platform::Done(lines.cause()));
    closeConnection();
}

// A part is what the client asked for; a message that ends before counts as sent to its end.
POP3Handler::Sent POP3Handler::sendLines(MessageLines& lines, std::optional<int> bodyLines) {
    bool isInBody = false, isFirst = true;
    int count = 0;
    for (std::string_view line; lines.next(line); isFirst = false) {
        if (shouldStop() || !queueMailLine(line, lines)) return Sent::failed;
        if (isInBody) {
            ++count;
        } else if (line.empty()) {
            isInBody = true;
            if (isFirst && bodyLines == 0) queueLine({});  // a header without lines
        }
        if (isInBody && count == bodyLines) return Sent::part;
    }
    if (lines.hasFailed()) return Sent::failed;
    if (!isInBody) queueLine({});  // every header ends
    return Sent::all;
}

// A line that begins with "." gets another one in front, or it could be taken for the end of the message. Many clients
// see a line begin behind a bare line feed too.
bool POP3Handler::queueMailLine(std::string_view piece, MessageLines& rest) {
    const auto queuePiece = [&](std::string_view text) {
        return rest.lineGoesOn() ? queueBytes(text) : queueLine(text);
    };
    for (bool isAtStart = true;;) {
        const bool beginsWithDot = isAtStart && piece.starts_with('.');
        if (!beginsWithDot && piece.find("\n.") == piece.npos) {
            if (!queuePiece(piece)) return false;
        } else {
            std::string safe(piece);
            replaceAll(safe, "\n.", "\n..");
            if (!queuePiece(beginsWithDot ? "." + safe : safe)) return false;
        }
        if (!rest.lineGoesOn()) return true;
        isAtStart = piece.ends_with('\n');
        if (!rest.next(piece)) return false;
    }
}

}  // namespace ovx
