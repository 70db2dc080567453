#pragma once
#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/accounts.h"
#include "core/logs/logging.h"
#include "core/time/timed_event.h"
#include "message/email.h"
#include "records/smtp/bayes_learn_source.h"
#include "records/smtp/spam_settings.h"
#include "smtp/antispam/anti_spam_stores.h"
namespace ovx {
struct AccountFilter;
struct AccountOptions;

// Teaches the filter a message that has just arrived, when its score leaves no doubt by the settings, and marks it.
// Only for one that is taken or refused for good: the others come again. Answers what the log is to tell, if anything.
struct BayesLearnResult {
    std::string details;
    bool isLearned = false;
};
std::optional<BayesLearnResult> bayesLearnByScore(Email& mail, BayesianFilter& filter, const SPAMSettings& settings);

// Teaches the filter stored messages, many at a time. None is learned twice as the same kind, and whoever teaches the
// other kind takes the first back. First the database is safe; then the messages are marked, or deleted. Make one for
// each run; the results stand in the service's log.
class BayesLearning {
public:
    struct Control {
        std::function<bool()> isCancelled;                   // asked before every message
        std::function<void(std::string action)> showAction;  // what it does now, for those who watch
        std::function<void(const std::string& details, const Status& status)> tellFailure;
    };
    BayesLearning(Accounts& accounts, AntiSpamStores& stores, const SPAMSettings& settings, std::string junkFolder,
                  Logging log, Control control);

    void learnFromUsers();  // from the folders of those whom the settings name
    void learnManually(bool isSpam, const BayesLearnSource& source);
    void reset();  // forgets everything, so that all can be learned again

private:
    using Origin = AntiSpamStores::Origin;
    struct Folder {
        bool isSpam, deleteLearned;
        unsigned minimumAgeDays;
        Origin origin;
    };
    struct Counts {
        unsigned spam = 0, nonSpam = 0;
    };
    bool hasRoomFor(bool isSpam, Origin origin) const;
    void tellIfFull(std::string_view action);
    void learnFromUser(std::string_view user, std::string_view domain, const std::string& shownName);
    Status learnFromAccount(std::string_view user, std::string_view domain, Counts& counts);
    std::optional<Folder> howToLearn(std::string_view folder, const AccountOptions& options,
                                     const AccountFilter& filter) const;
    Status learnFromFolder(AccountControl& account, const std::string& name, const Folder& how, unsigned& learned);
    void learnFromFiles(bool isSpam, const BayesLearnSource& source);
    platform::Outcome<std::vector<std::string>> findFiles(const BayesLearnSource& source) const;
    void learnOneFolder(bool isSpam, const BayesLearnSource& source);
    void fail(std::string_view action, const std::string& details, const Status& status);
    void save(Origin origin);
    // What the database got from one folder, to be dealt with once that is safe.
    struct Lesson {
        std::string user, domain, folder;
        Folder how;
        std::map<std::uint32_t, std::uint64_t> unmarked;  // the messages' numbers with the ids of their traces
        std::vector<std::uint32_t> marked;                // those that were known before; only to be deleted
    };
    void finish(const Lesson& lesson);

    Accounts& accounts_;
    AntiSpamStores& stores_;
    const SPAMSettings settings_;
    const std::string junkFolder_;  // whose messages are not good ones; may be empty
    const Logging log_;
    const Control control_;
    const DateTime start_ = DateTime::now();
    TimedEvent nextSave_{std::chrono::seconds(119)};
    std::vector<Lesson> lessons_;
};

}  // namespace ovx
