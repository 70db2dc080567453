#pragma once
#include <chrono>
#include <string>
#include <string_view>
#include <vector>

#include "core/logs/logging.h"
#include "core/result.h"
#include "platform/wake_up.h"
#include "records/smtp/smtp_settings.h"
#include "smtp/antispam/bayesian_filter.h"
#include "smtp/antispam/grey_list_filter.h"
#include "smtp/antispam/spam_trap_filter.h"
namespace ovx {

// The three anti-spam databases of the SMTP service with their care: loading, saving and tidying up, each with its line
// in the service's log. Any thread may call it.
class AntiSpamStores {
public:
    static constexpr std::string_view bayesPath = "config\\spam\\bayesian.tdb";
    static constexpr std::string_view greyListPath = "config\\spam\\greylist.rdb";

    explicit AntiSpamStores(Logging log) : log_(std::move(log)) {}

    BayesianFilter bayes{std::string(bayesPath)};
    GreyListFilter greyList{std::string(greyListPath)};
    SPAMTrapFilter spamTrap;

    // Which of them the settings ask for.
    struct Use {
        explicit Use(const SMTPSettings& s)
            : bayes(s.enabled && s.spam.useBayes),
              greyList(s.enabled && s.spam.useGreyList),
              spamTrap(s.enabled && s.spam.useSpamTrap) {}
        bool bayes, greyList, spamTrap;
        bool any() const { return bayes || greyList || spamTrap; }
    };
    void applySettings(const SPAMSettings& settings);
    // Loads those that are asked for and not loaded yet. A Bayesian database that cannot be read gets a second try
    // after `pause`, unless `stop` is set before; then, if it is damaged, it is set aside and a new one begins.
    Status load(const SMTPSettings& settings, const platform::WakeUp& stop,
                std::chrono::milliseconds pause = std::chrono::seconds(5));
    void unload(const SMTPSettings& settings);  // saves what has changed and empties them

    // Around a restore of the server's files, which may bring databases of its own: those that it does not bring are
    // put back, and read anew where they are used. One thread calls all three.
    void setAside(const SMTPSettings& settings);
    void putFilesBack();
    void reloadAll(const SMTPSettings& settings);

    // What is done at regular times is called "Auto-..." in the log. A save answers false when it failed.
    enum class Origin { automatic, manual };
    bool saveBayes(Origin origin);
    bool saveGreyList(Origin origin);
    bool saveSpamTrap(Origin origin, const SMTPSettings& settings);
    [[nodiscard]] bool expireBayes(Origin origin);  // true when it is to be saved
    void expireGreyList(Origin origin);             // and saves it

private:
    platform::Done putBack(std::string_view file) const;
    Status loadBayes(const platform::WakeUp& stop, std::chrono::milliseconds pause);
    Status loadGreyList(std::string_view verb);
    Status loadSpamTrap(std::string_view verb, const SMTPSettings& settings);
    Status logLoad(std::string_view action, std::string_view what, std::size_t count, platform::Done loaded,
                   MessageId error) const;
    bool logSave(std::string_view action, std::string_view what, std::size_t count, SaveOutcome outcome) const;

    const Logging log_;
    std::vector<std::string> filesSetAside_;
};

}  // namespace ovx
