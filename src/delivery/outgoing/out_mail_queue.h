#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "delivery/outgoing/out_mail_starts.h"
#include "delivery/outgoing/queued_mail.h"
#include "records/delivery/out_mail_settings.h"
namespace ovx {

// What the queue remembers of a waiting message; the rest is in its files.
struct OutMailQueueEntry {
    OutMailQueueEntry() = default;
    explicit OutMailQueueEntry(const QueuedMail& mail);

    std::string fileName;
    platform::FileTime queueEntryTime = 0, lastSendAttemptTime = 0;  // UTC; 0 is never
    bool warningSent = false, hasDeliverable = true;
    bool isDone = false;               // all are served, or the sender knows who is not
    std::vector<std::string> domains;  // of those who wait
    std::string broughtBy;             // an account that has redirected it
    bool isOfServer = false;
    platform::FileTime notBefore = 0;  // its files resisted, and nothing is tried until then
    QueuedMailPtr mail;                // when it could not be saved, or the files do not say all

    bool wasAttempted() const { return lastSendAttemptTime != 0; }
};

// The waiting messages in the order in which something is due for them: asking for the next one costs the same whether
// ten wait or a hundred thousand. Belongs to whoever holds the lock of its owner.
class OutMailQueue {
public:
    enum class Action {
        start,   // a delivery
        warn,    // the sender, that it takes long
        fail,    // give up
        finish,  // nothing is left to do but to confirm it
    };
    struct Limits {
        unsigned queueLifeMins = 0, resendDelayMins = 0;
    };
    struct Choice {
        Action action;
        OutMailQueueEntry entry;
        Limits limits;
        std::string destination;  // that a delivery speaks to first
    };

    // Another state of the settings orders all entries anew.
    void applySettings(std::shared_ptr<const OutMailSettings> settings);
    using Number = std::uint64_t;
    Number add(OutMailQueueEntry entry);
    void forgetMail(Number number);  // its files say all; nothing happens when it was taken out
    std::vector<OutMailQueueEntry> takeAll();
    std::size_t size() const { return entries_.size(); }
    unsigned countBroughtBy(const std::string& account) const;

    // Takes out what is due. Without `allowStart` no delivery is chosen, nor ever to a destination that has a quarter
    // of the connections already. The general relay, the way to many, leaves others a quarter.
    std::optional<Choice> selectNext(platform::FileTime now, bool allowStart);
    std::optional<platform::FileTime> nextDue(bool allowStart) const;
    void connect(const std::string& destination);
    void disconnect(const std::string& destination);

    static Limits computeLimits(const OutMailSettings& settings, const OutMailQueueEntry& entry);

private:
    struct Scheduled {
        OutMailQueueEntry entry;
        platform::FileTime start = 0, decision = 0;  // when a delivery is due, and when something that needs none
        std::string destination = {};
    };
    void lookAtClock(platform::FileTime now);
    OutMailStarts& startsOf(const OutMailQueueEntry& entry) { return entry.isOfServer ? startsOfServer_ : starts_; }
    void scheduleAll();
    void schedule(Number number, Scheduled& item);
    platform::FileTime giveUpTime(const OutMailQueueEntry& entry, const Limits& limits) const;
    Action decide(const OutMailQueueEntry& entry, const Limits& limits, platform::FileTime now) const;

    std::shared_ptr<const OutMailSettings> settings_ = std::make_shared<const OutMailSettings>();
    std::unordered_map<Number, Scheduled> entries_;
    OutMailStarts starts_, startsOfServer_;
    std::map<std::string, unsigned, LessNoCase> broughtBy_;  // how many an account has redirected
    std::set<OutMailStarts::Item> decisions_;
    Number next_ = 0;
    // Whatever waits is tried once in this time before it is given up: nobody could send before.
    platform::FileTime beganAt_ = 0, lastLook_ = 0;
};

}  // namespace ovx
