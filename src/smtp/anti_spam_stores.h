#pragma once
#include <chrono>
#include <string>
#include <string_view>

#include "core/logging.h"
#include "core/result.h"
#include "platform/wake_up.h"
#include "smtp/bayesian_filter.h"
#include "smtp/grey_list_filter.h"
#include "smtp/records/smtp_settings.h"
#include "smtp/spam_trap_filter.h"
namespace ovx {

// The three anti-spam databases of the SMTP service with their care: loading, saving and tidying up, each with its line
// in the service's log.
class AntiSpamStores {
public:
    static constexpr std::string_view folder = "config\\spam\\";

    explicit AntiSpamStores(Logging log) : log_(std::move(log)) {}

    BayesianFilter bayes{std::string(folder) + "bayesian.tdb"};
    GreyListFilter greyList{std::string(folder) + "greylist.rdb"};
    SPAMTrapFilter spamTrap;

    // Which of them the settings ask for.
    struct Use {
        bool bayes = false, greyList = false, spamTrap = false;
        explicit Use(const SMTPSettings& s)
            : bayes(s.enabled && s.spam.useBayes),
              greyList(s.enabled && s.spam.useGreyList),
              spamTrap(s.enabled && s.spam.useSpamTrap) {}
        bool any() const { return bayes || greyList || spamTrap; }
    };
    void applySettings(const SPAMSettings& settings);
    // Loads those that are asked for and not loaded yet. A Bayesian database that cannot be read gets a second try
    // after `pause`, unless `stop` is set before; then it is set aside and a new one begins.
    Status load(const SMTPSettings& settings, const platform::WakeUp& stop,
                std::chrono::milliseconds pause = std::chrono::seconds(5));
    void unload(const SMTPSettings& settings);  // saves what has changed and empties all

    // Around a restore of the server's files.
    void deleteAll(const SMTPSettings& settings);
    void reloadAll(const SMTPSettings& settings);

    // Work at regular times is called "Auto-..." in the log, what an administrator asked for is not.
    enum class Origin { automatic, manual };
    void saveBayes(Origin origin);
    void saveGreyList(Origin origin);
    void saveSpamTrap(Origin origin, const SMTPSettings& settings);
    std::size_t expireBayes(Origin origin);
    std::size_t expireGreyList(Origin origin);

private:
    bool loadBayes(const platform::WakeUp& stop, std::chrono::milliseconds pause);
    void logSave(std::string_view action, std::string_view counted, std::size_t count, SaveOutcome outcome) const;

    const Logging log_;
};

}  // namespace ovx
