#include "message/server_mails.h"

#include <algorithm>

#include "core/crypto/digests.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::int64_t day = 24 * 60 * 60;  // in seconds
constexpr std::size_t mostAnswers = 100'000;
constexpr std::size_t digestLength = 12;  // characters of Base64

std::int64_t nowInSeconds() { return platform::now() / 1'000'000'000; }

std::string digestOf(std::string_view answerer, std::string_view correspondent) {
    const std::string both = toLowerCase(std::string(answerer).append("\n").append(correspondent));
    return base64Encode(digest(DigestType::sha256, both)).substr(0, digestLength);
}

// What a header says of who wrote the message. The whole of it counts: a message's own reader keeps the first fields.
class AutomaticMarks : public MailHeader {
public:
    bool found = false;

private:
    void handleOtherField(const HeaderField& field) override {
        const auto& [name, value, isCut, isLoose] = field;
        const std::string word = toLowerCase(trim(stripParenComments(value.substr(0, value.find(';')))));
        if (startsWithNoCase(name, "List-")) found = true;
        if (equalsNoCase(name, "Auto-Submitted") && word != "no") found = true;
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

}  // namespace

bool maySenderBeTold(const Email& mail) { return mail.isSenderTrusted() && mail.getEnvelopeSender().isValid(); }

bool isAutomaticMail(const Email& mail) {
    if (mail.getEnvelopeSender().empty() || isMachineName(mail.getEnvelopeSender().getLocalPart())) return true;
    if (mail.getEnvelope().isListCopy) return true;
    AutomaticMarks header;
    return !header.readFile(mail.getTempFilePath()) || header.found;
}

// One from the future is from a clock that was wrong.
bool AutomaticAnswers::Answer::isOver(std::int64_t now) const { return time > now || time <= now - day; }
std::string AutomaticAnswers::Answer::asLine() const { return who + intToString(time) + "\n"; }

void AutomaticAnswers::keepIn(std::string path) {
    const std::scoped_lock hold(lock_);
    path_ = std::move(path);
    const std::string text = platform::readFile(path_).value_or("");
    const std::int64_t now = nowInSeconds();
    for (const std::string& line : splitString(text, '\n')) {
        if (line.size() <= digestLength) continue;
        const Answer answer{.who = line.substr(0, digestLength), .time = textToInt64(line.substr(digestLength))};
        if (!answer.isOver(now)) add(answer);
        ++linesInFile_;
    }
    if (linesInFile_ > answers_.size()) writeAll();
}

bool AutomaticAnswers::claim(std::string_view answerer, const Email& mail) {
    const EmailAddress& sender = mail.getEnvelopeSender();
    if (!sender.isValid() || mail.getSPFResult() == SPFResult::fail || isAutomaticMail(mail)) return false;
    const std::int64_t now = nowInSeconds();
    const Answer answer{.who = digestOf(answerer, sender.getAddress()), .time = now};
    const std::scoped_lock hold(lock_);
    forgetOld(now);
    if (known_.contains(answer.who)) return false;
    add(answer);
    note(answer);
    return true;
}

void AutomaticAnswers::add(const Answer& answer) {
    if (known_.insert(answer.who).second) answers_.push_back(answer);
}
void AutomaticAnswers::forgetOld(std::int64_t now) {
    while (!answers_.empty() && (answers_.size() > mostAnswers || answers_.front().isOver(now))) {
        known_.erase(answers_.front().who);
        answers_.pop_front();
    }
}

// --- The file: a line for each answer, the latest at the end

void AutomaticAnswers::note(const Answer& answer) {
    if (path_.empty()) return;
    if (++linesInFile_ > 2 * mostAnswers) return writeAll();
    (void)platform::File(path_, platform::File::Open::append).write(answer.asLine());
}
void AutomaticAnswers::writeAll() {
    std::string text;
    for (const Answer& answer : answers_) text += answer.asLine();
    linesInFile_ = answers_.size();
    (void)platform::replaceFile(path_, text);
}

}  // namespace ovx
