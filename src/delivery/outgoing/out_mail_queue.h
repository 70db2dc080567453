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
    bool warningSent = false;
    bool hasRefused = false;           // somebody, and the sender has to hear of it
    bool isDone = false;               // nobody waits
    bool isUnread = false;             // its status could not be read yet
    std::vector<std::string> domains;  // of those who wait
    // Those of them where the sender has named nobody: he is not told that it takes long there.
    std::set<std::string, LessNoCase> unnamed;
    std::vector<OutMailHolder> holders;
    OutMailHolder firstHolder() const { return holders.empty() ? OutMailHolder() : holders.front(); }  // takes turns
    bool isOfServer = false;
    platform::FileTime notBefore = 0;  // its files resisted, and nothing is tried until then
    QueuedMailPtr mail;                // while it is worked at, and when the files do not say all
};

// Among whose places a message is: its holders', those of their customers, who have no name here, and those of all
// answers and of all that strangers cause.
std::set<OutMailHolder> withCustomers(const std::vector<OutMailHolder>& holders);

// The waiting messages. Recipients who share a way out are served together, and the ways of one message side by side:
// each is due, waits for its turn and is tried again by itself. What concerns the sender is decided for the message.
// Asking what is next costs the same whether ten wait or a hundred thousand. Belongs to whoever holds the lock of its
// owner.
class OutMailQueue {
public:
    using Number = std::uint64_t;
    enum class Action {
        start,   // a delivery
        tell,    // the sender, who was refused, while others may still get it
        warn,    // the sender, that it takes long
        fail,    // give up
        finish,  // nothing is left to do but to confirm it
        read,    // its files, which have resisted
    };
    struct Limits {
        unsigned queueLifeMins = 0, resendDelayMins = 0;
    };
    struct Choice {
        Action action;
        Number number;
        std::string fileName;
        QueuedMailPtr mail;  // null: it has to be read
        Limits limits;
        bool isLate = false;  // its files have resisted before
        // Of a delivery. Whoever began it says how it ended.
        OutMailStarts::Number start = {};
        std::vector<std::string> domains = {};
        std::string party = {};  // that takes this turn
        std::shared_ptr<const OutMailSettings> settings = {};
    };

    // Another state of the settings finds the ways anew.
    void applySettings(std::shared_ptr<const OutMailSettings> settings);
    Number add(OutMailQueueEntry entry);
    void remove(Number number);
    std::vector<OutMailQueueEntry> takeAll();
    std::size_t size() const { return mails_.size(); }
    unsigned countHeldBy(const OutMailHolder& holder) const;  // or by a customer, see `withCustomers`

    // What is due now. Without `allowStart` no delivery is chosen, nor ever to a destination that has a quarter of the
    // connections already. The general relay, the way to many, leaves others a quarter, and so does each sender.
    // Whoever carries out anything else than a delivery has a claim on the message: he decides alone about it until he
    // says `release`, `renew` or `remove`.
    std::optional<Choice> selectNext(platform::FileTime now, bool allowStart);
    std::optional<platform::FileTime> nextDue() const;  // when to ask again, unless a place is what is missing
    bool isPlaceMissing() const { return starts_.isPlaceMissing(); }
    void stepAside(OutMailStarts::Number start) { starts_.stepAside(start); }
    void holdUp(OutMailStarts::Number start);  // its host has the most connections: others go first when it has ended
    void keepHeldUp(bool isKept) { starts_.keepHeldUp(isKept); }  // while there are as many as there can be
    void end(OutMailStarts::Number start, QueuedMail::Left left, bool isCutShort, platform::FileTime now);

    // Nothing when somebody has a claim, or some of it is under way or about to be.
    std::optional<Limits> claim(Number number);
    bool isQuiet(Number number) const;                               // and stays so while it is claimed
    void release(Number number, std::optional<Action> undone = {});  // to be done later
    void renew(Number number, OutMailQueueEntry entry);              // a quiet one
    void undo(const Choice& choice);                                 // its files cannot be read
    void delay(Number number, platform::FileTime until);

    // The message was read, and is kept in memory until it is renewed: who comes next shares it.
    void keepOpen(Number number, QueuedMailPtr mail);
    // It only waits for its next turn, and many others are open, too: the caller may save and close it.
    bool mayClose(Number number);
    void close(Number number);  // if its files say all and nobody works at it again

    static Limits computeLimits(const OutMailSettings& settings, const std::vector<std::string>& domains);

private:
    struct Way {
        enum class State { waits, isDue, isUnderWay, isOver };
        std::string destination;
        std::vector<std::string> domains;
        platform::FileTime lastTry = 0, tryBefore = 0;
        State state = State::waits;
        bool isOutdated = false;  // the settings have changed since it began
        bool isWaiting() const { return state == State::waits || state == State::isDue; }
    };
    struct Waiting {
        OutMailQueueEntry entry;
        Limits limits = {};
        std::vector<Way> ways = {};
        unsigned due = 0, underWay = 0;       // of the ways
        platform::FileTime refusedSince = 0;  // and the sender does not know
        bool isClaimed = false;               // somebody decides about it
        bool isBegun = false;                 // some of its deliveries are under way or were, since it was read
        platform::FileTime event = 0;         // when it is looked at
        bool isQuiet() const { return due + underWay == 0; }
    };
    void noteHeldBy(const OutMailQueueEntry& entry, int change);
    void noteBegun(Waiting& waiting, bool isBegun);
    void lookAtClock(platform::FileTime now);
    void findWays(Waiting& waiting) const;
    void leaveLine(Number number, Waiting& waiting);
    void schedule(Number number, Waiting& waiting, platform::FileTime event);
    void schedule(Number number, Waiting& waiting) { schedule(number, waiting, nextEvent(waiting)); }
    static Choice choose(Action action, Number number, const Waiting& waiting);
    std::optional<Choice> look(Number number, Waiting& waiting, platform::FileTime now);
    std::optional<Choice> start(OutMailStarts::Number number, platform::FileTime now);

    // When these are due; `never` when they are not.
    platform::FileTime failTime(const Waiting& waiting) const;
    platform::FileTime tellTime(const Waiting& waiting) const;
    platform::FileTime warnTime(const Waiting& waiting) const;
    platform::FileTime startTime(const Waiting& waiting, const Way& way) const;
    platform::FileTime nextEvent(const Waiting& waiting) const;

    std::shared_ptr<const OutMailSettings> settings_ = std::make_shared<const OutMailSettings>();
    std::unordered_map<Number, Waiting> mails_;
    std::set<std::pair<platform::FileTime, Number>> events_;
    OutMailStarts starts_;
    std::set<std::string, LessNoCase> heldUp_;  // destinations
    std::map<OutMailHolder, unsigned> heldBy_;  // how many each has
    unsigned begun_ = 0;
    Number next_ = 0;
    // Whatever waits is tried once in this time before it is given up: nobody could send before.
    platform::FileTime beganAt_ = 0, lastLook_ = 0;
};

}  // namespace ovx
