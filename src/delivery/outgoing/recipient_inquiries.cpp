#include "delivery/outgoing/recipient_inquiries.h"

#include <algorithm>
namespace ovx {
namespace {
using namespace std::chrono_literals;
constexpr unsigned mostQuestions = 4;  // at a time
constexpr std::chrono::milliseconds limitOfQuestion = 5s, patienceOfClient = 10s;
constexpr std::chrono::milliseconds lifeOfWelcome = 5min, lifeOfOthers = 1min;
constexpr std::size_t mostAnswers = 10'000;

class RecipientQuestion : public OutMailSend {
public:
    using OutMailSend::OutMailSend;

private:
    bool bringsMail() const override { return false; }
};
}  // namespace

RecipientInquiries::RecipientInquiries(GenSystems& systems, const SettingsStoreIni<OutMailSettings>& settings,
                                       std::uint16_t mxPort)
    : systems_(systems), settings_(settings), mxPort_(mxPort) {
    noFailures_.setLevel(LogFile::Level::nothing);
}

std::optional<std::string> RecipientInquiries::findRefusal(const EmailAddress& sender, const EmailAddress& recipient,
                                                           const Logging& log, const platform::WakeUp& stop) {
    const Question question{sender, recipient};
    auto refusal = findAnswer(question);
    if (!refusal && settings_.get()->enabled && enter(stop)) {
        refusal = findAnswer(question);  // another one has asked meanwhile
        if (refusal)
            leave();
        else
            refusal = ask(question, log, stop);
    }
    return refusal && !refusal->empty() ? refusal : std::nullopt;
}

std::optional<std::string> RecipientInquiries::findAnswer(const Question& question) {
    const Lock hold(lock_);
    const std::string* answer = answers_.find(question.key());
    if (!answer) answer = answers_.find(std::string(question.recipient.getDomain()));
    return answer ? std::optional(*answer) : std::nullopt;
}
void RecipientInquiries::remember(const Question& question, const RecipientOutcome& outcome) {
    using Verdict = RecipientOutcome::Verdict;
    const bool isSilent = outcome.verdict == Verdict::hostFails, isWelcome = outcome.verdict == Verdict::untried;
    const Lock hold(lock_);
    if (answers_.size() >= mostAnswers) answers_.dropExpired();
    if (answers_.size() < mostAnswers)
        answers_.store(isSilent ? std::string(question.recipient.getDomain()) : question.key(),
                       std::string(outcome.getAnswer()), isWelcome ? lifeOfWelcome : lifeOfOthers, 0);
}

// Whoever asks too much waits with all others, and is believed in the end.
bool RecipientInquiries::enter(const platform::WakeUp& stop) {
    Lock hold(lock_);
    if (underWay_ < mostQuestions) return ++underWay_;
    platform::WakeUp turn;
    waiting_.push_back(&turn);
    hold.unlock();
    platform::waitForAny({&stop, &turn}, patienceOfClient);
    hold.lock();
    std::erase(waiting_, &turn);
    return turn.isSet();
}
void RecipientInquiries::leave() {
    const Lock hold(lock_);
    if (waiting_.empty()) {
        --underWay_;
    } else {  // the place is the next one's
        waiting_.front()->set();
        waiting_.pop_front();
    }
}

std::string RecipientInquiries::ask(const Question& question, const Logging& log, const platform::WakeUp& stop) {
    OutMailStatus status;
    status.from = question.sender;
    status.notSentTo.push_back({question.recipient, {}});
    const auto mail = std::make_shared<QueuedMail>(std::move(status));
    const auto answer = [mail] { return mail->getStatus().notSentTo.front().outcome; };
    const auto hasEnded = std::make_shared<platform::WakeUp>();
    const auto end = [=, this] {  // also when its client has gone
        remember(question, answer());
        leave();
        hasEnded->set();
    };
    auto transfer =
        std::make_shared<RecipientQuestion>(OutMailOrder{.systems = systems_,
                                                         .settings = settings_.get(),
                                                         .heloName = systems_.general.get()->primaryDomain,
                                                         .log = log,
                                                         .failureLog = Logging(noFailures_, systems_.messages),
                                                         .mail = mail,
                                                         .recipients = {question.recipient},
                                                         .ended = end},
                                            mxPort_, limitOfQuestion);
    bool hasStarted = false;
    {
        const Lock hold(lock_);
        std::erase_if(questions_, [](const auto& one) { return !one->isRunning(); });
        questions_.emplace_back(transfer);
        hasStarted = transfer->start();
    }
    if (!hasStarted) leave();
    const bool isAnswered = hasStarted && platform::waitForAny({&stop, hasEnded.get()}, patienceOfClient);
    return isAnswered && hasEnded->isSet() ? std::string(answer().getAnswer()) : std::string();
}

}  // namespace ovx
