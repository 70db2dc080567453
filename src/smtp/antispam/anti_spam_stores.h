#pragma once
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/logs/logging.h"
#include "core/message_id.h"
#include "platform/mutex.h"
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
    // Loads those that are asked for and not loaded yet. One that cannot be read is left alone, and the server does
    // without its check. Call it now and then: false while one is missing. A damaged one is set aside, and a new one
    // begins.
    bool load(const SMTPSettings& settings);
    enum class Kind { bayes, greyList, spamTrap };
    std::string troubleText(Kind kind) const;   // why this check is missing; empty when it is not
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
    bool loadOnes(const Use& use, const SMTPSettings& settings, std::string_view verb) NEEDS_LOCK(loading_);
    template <class Store, class... Path>
    bool loadOne(Kind kind, bool isUsed, Store& store, std::string_view path, std::string_view verb,
                 const Path&... ownPath);
    std::string setTrouble(Kind kind, std::string text);  // answers the one before
    bool logSave(Kind kind, Origin origin, std::size_t count, SaveOutcome outcome) const;

    const Logging log_;
    platform::Mutex loading_;  // held while files are read; taken before lock_
    std::optional<std::vector<std::string>> filesSetAside_ GUARDED_BY(loading_);  // while a restore is at work
    mutable platform::Mutex lock_;
    std::array<std::string, 3> troubles_ GUARDED_BY(lock_);
};

}  // namespace ovx
