#include "smtp/antispam/bayesian_filter.h"

#include <cmath>
#include <functional>
#include <map>

#include "platform/files.h"
#include "smtp/antispam/bayesian_maths.h"
namespace ovx {
namespace {

constexpr double scoreWithoutTokens = 0.99;

struct Evidence {
    double likelihood = 0;
    std::uint32_t count = 0;
};
// The most telling first. Of tokens that tell the same amount only the first counts.
using ByInterest = std::map<double, Evidence, std::greater<>>;

// Sums of logarithms: the products would soon be too small for any number.
double combine(const ByInterest& evidence, unsigned interesting, std::size_t tokenCount) {
    double spam = 0, good = 0;
    for (auto e = evidence.begin(); e != evidence.end() && interesting > 0; ++e, --interesting) {
        spam += e->second.count * std::log(e->second.likelihood);
        good += e->second.count * std::log(1 - e->second.likelihood);
    }
    const double ratio = 1 / (1 + std::exp((good - spam) / double(tokenCount)));
    return 100 * std::clamp(ratio, BayesianMaths::least, BayesianMaths::most);
}

}  // namespace

BayesianFilter::BayesianFilter(std::string databasePath) : path_(std::move(databasePath)) {}

void BayesianFilter::setParameters(const Parameters& parameters) {
    std::scoped_lock hold(lock_);
    parameters_ = parameters;
}
BayesianFilter::Parameters BayesianFilter::parameters() const {
    std::scoped_lock hold(lock_);
    return parameters_;
}

BayesianFilter::Score BayesianFilter::score(MailReader& mail) {
    const auto isTaught = [](std::uint32_t spamMessages, std::uint32_t goodMessages) {
        return spamMessages >= minimumLearned && goodMessages >= minimumLearned;
    };
    const Status status = getStatus();
    if (!isTaught(status.spamMessages, status.goodMessages)) return {Score::notEnoughLearned};
    const Parameters parameters = this->parameters();
    BayesianTokenizer tokenizer(parameters.maxTokens);
    if (!tokenizer.tokenizeMail(mail)) return {Score::notReadable};
    const auto& tokens = tokenizer.tokens();
    if (tokens.empty()) return {Score::scored, scoreWithoutTokens};

    std::vector<BayesianDatabase::Counts> counts;
    std::uint32_t spamMessages, goodMessages;
    {
        std::scoped_lock hold(lock_);
        spamMessages = database_.getSpamMessages();
        goodMessages = database_.getGoodMessages();
        if (!isTaught(spamMessages, goodMessages)) return {Score::notEnoughLearned};  // it was reset meanwhile
        counts = database_.lookupCounts(tokens, parameters.goodWeight);
    }
    ByInterest evidence;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const auto [spam, good] = counts[i];
        const double likelihood =
            spam == 0 && good == 0
                ? parameters.unknownLikelihood
                : BayesianMaths::tokenSpamLikelihood(spam, good, spamMessages, goodMessages, parameters.goodWeight);
        evidence.emplace(BayesianMaths::interest(likelihood), Evidence{likelihood, tokens[i].count});
    }
    return {Score::scored, combine(evidence, parameters.interestingCount, tokens.size())};
}

LearnedMark BayesianFilter::learnMail(bool isSpam, MailReader& mail) {
    BayesianTokenizer tokenizer(parameters().maxTokens);
    if (!tokenizer.tokenizeMail(mail)) return {};
    std::scoped_lock hold(lock_);
    return database_.learn(isSpam, tokenizer.tokens());
}
bool BayesianFilter::learnFile(bool isSpam, std::string_view path, const MailTrace& mail) {
    BayesianTokenizer tokenizer(parameters().maxTokens);
    if (!tokenizer.tokenizeFile(path)) return false;
    std::scoped_lock hold(lock_);
    database_.learnAgain(isSpam, tokenizer.tokens(), mail);
    return true;
}
LearnedMark BayesianFilter::getLearned(const MailTrace& mail) const {
    std::scoped_lock hold(lock_);
    return database_.getLearned(mail);
}
LearnedMark BayesianFilter::getMark(bool isSpam) const {
    std::scoped_lock hold(lock_);
    return database_.getMark(isSpam);
}
void BayesianFilter::setMarked(const std::vector<std::uint64_t>& ids) {
    std::scoped_lock hold(lock_);
    for (const std::uint64_t id : ids) database_.dropNote(id);
}

platform::Done BayesianFilter::load() {
    std::scoped_lock file(fileLock_);
    BayesianDatabase database;
    const auto content = platform::readFile(path_);
    platform::Cause failure = content.isAbsent() ? platform::Cause() : content.cause();
    if (content && !database.read(*content)) failure = platform::Cause::malformed();
    std::scoped_lock hold(lock_);
    std::swap(database_, database);
    loaded_ = !failure;
    savedChanges_ = database_.getChanges();
    return failure;
}

SaveOutcome BayesianFilter::save() {
    std::scoped_lock file(fileLock_);
    BayesianDatabase::Snapshot snapshot;
    std::uint64_t changes = 0;
    {
        std::scoped_lock hold(lock_);
        changes = database_.getChanges();
        if (!loaded_ || changes == savedChanges_) return Saved::unchanged;
        snapshot = database_.takeSnapshot();
    }
    if (const auto written = platform::replaceFile(path_, snapshot.makeFile()); !written) return written.cause();
    std::scoped_lock hold(lock_);
    savedChanges_ = changes;
    return Saved::written;
}

void BayesianFilter::clear() {
    std::scoped_lock file(fileLock_);
    BayesianDatabase old;
    std::scoped_lock hold(lock_);
    std::swap(database_, old);
    loaded_ = false;
    savedChanges_ = 0;
}
platform::Done BayesianFilter::reset() {
    clear();
    std::scoped_lock file(fileLock_);
    const platform::Done removed = platform::removeFile(path_);
    return removed.isAbsent() ? platform::Done() : removed;
}

std::size_t BayesianFilter::expireTokens() {
    std::scoped_lock hold(lock_);
    return database_.expire(parameters_.expireDays);
}

BayesianFilter::Status BayesianFilter::getStatus() const {
    std::scoped_lock hold(lock_);
    return {database_.getTokenCount(), database_.getSpamMessages(), database_.getGoodMessages()};
}
bool BayesianFilter::hasRoomFor(bool isSpam, std::size_t maxTokens, bool isShared) const {
    const auto [tokens, spam, good] = getStatus();
    const auto ofKind = isSpam ? spam : good, ofOther = isSpam ? good : spam;
    return ofKind < minimumLearned || tokens < (isShared && ofKind > ofOther ? maxTokens / 2 : maxTokens);
}
bool BayesianFilter::isLoaded() const {
    std::scoped_lock hold(lock_);
    return loaded_;
}

}  // namespace ovx
