#include "message/server_mails.h"

#include <algorithm>

#include "core/text/strings.h"
#include "core/time/date_time.h"
#include "core/time/mail_dates.h"
namespace ovx {
namespace {

// What a header says of who wrote the message. The whole of it counts: a message's own reader keeps the first fields.
class AutomaticMarks : public MailHeader {
public:
    bool found = false, isAnswer = false;

private:
    void handleOtherField(const HeaderField& field) override {
        const auto& [name, value, isCut, isLoose] = field;
        const std::string word = toLowerCase(trim(stripParenComments(value.substr(0, value.find(';')))));
        if (startsWithNoCase(name, "List-")) found = true;
        if (equalsNoCase(name, "Auto-Submitted") && word != "no") {
            found = true;
            isAnswer = isAnswer || word != "auto-generated";
        }
        if (equalsNoCase(name, "Precedence") && (word == "bulk" || word == "list" || word == "junk")) found = true;
    }
};

// "list-bounces+ann=example.org" is the name of a machine as "list-bounces" is.
bool isMachineName(std::string_view localPart) {
    constexpr std::string_view whole[] = {"mailer-daemon", "postmaster", "listserv",     "majordomo", "noreply",
                                          "no-reply",      "donotreply", "do-not-reply", "bounce",    "bounces"};
    constexpr std::string_view starts[] = {"owner-", "bounce-", "bounces-"};
    constexpr std::string_view ends[] = {"-owner", "-request", "-bounce", "-bounces"};
    const std::string_view name = localPart.substr(0, localPart.find('+'));
    return std::ranges::any_of(whole, [&](std::string_view one) { return equalsNoCase(name, one); }) ||
           std::ranges::any_of(starts, [&](std::string_view one) { return startsWithNoCase(name, one); }) ||
           std::ranges::any_of(ends, [&](std::string_view one) { return endsWithNoCase(name, one); });
}

// Whoever moves in brings the mail of years along, and nobody awaits an answer to that.
bool isOldAndCollected(const Email& mail) {
    if (!mail.getEnvelope().customEvents.contains(originEventName(EmailOrigin::pop3Retrieval))) return false;
    const auto sent = parseDateTime(mail.getReader().getEnvelope().getDate());
    return sent && DateTime::fromFileTime(*sent).addDays(7) < DateTime::now();
}

}  // namespace

bool maySenderBeTold(const Email& mail) {
    const EmailAddress& sender = mail.getEnvelopeSender();
    return mail.isSenderTrusted() && sender.isValid() && !mail.getEnvelope().passedLists.contains(sender.getAddress());
}

bool isAutomaticAnswer(const Email& mail) {
    const EmailAddress& sender = mail.getEnvelopeSender();
    if (sender.empty() || equalsNoCase(sender.getLocalPart(), "mailer-daemon")) return true;
    AutomaticMarks header;
    return header.readFile(mail.getTempFilePath()) && header.isAnswer;
}

bool isAutomaticMail(const Email& mail) {
    if (mail.getEnvelopeSender().empty() || isMachineName(mail.getEnvelopeSender().getLocalPart())) return true;
    if (mail.getEnvelope().isListCopy) return true;
    AutomaticMarks header;
    return !header.readFile(mail.getTempFilePath()) || header.found;
}

bool AutomaticAnswers::claim(std::string_view answerer, const Email& mail) {
    const EmailAddress& sender = mail.getEnvelopeSender();
    if (!sender.isValid() || mail.getSPFResult() == SPFResult::fail || isAutomaticMail(mail) || isOldAndCollected(mail))
        return false;
    const std::string key = std::string(answerer) + "\n" + sender.getAddress();
    return !notes_.change(key, [](const auto&) { return ""; });
}

}  // namespace ovx
