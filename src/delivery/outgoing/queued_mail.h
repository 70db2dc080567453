#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "delivery/outgoing/out_mail_status.h"
#include "platform/mutex.h"
#include "platform/outcome.h"
namespace ovx {
class SharedFlush;

// One message that waits for other servers. It lives in the queue's folder as a pair of files, the status "NAME.ini"
// and the message "NAME.ini.txt"; this object owns them. All who work at the message share it, from any thread.
class QueuedMail {
public:
    using Waiting = OutMailStatus::Waiting;
    explicit QueuedMail(std::string_view folder) : folder_(folder) {}
    explicit QueuedMail(OutMailStatus status) { take(std::move(status)); }  // without files: nobody will bring it
    QueuedMail(const QueuedMail&) = delete;
    QueuedMail& operator=(const QueuedMail&) = delete;

    // --- It comes from an email or from its files, before anybody else has this object.

    // For the recipients that the email has now, after `firstField` when there is one. Its text has a file then and its
    // status room on the disk, which the next start throws away: the email itself stays with the caller.
    platform::Done create(const Email& mail, std::string_view firstField, unsigned sequence, OutMailHolder sender = {});
    enum class Loaded {
        yes,
        gone,     // somebody took it away
        notNow,   // it cannot be read: come again
        damaged,  // names nobody, neither waiting nor served, or has no message
    };
    [[nodiscard]] Loaded load(std::string_view fileName);
    platform::Cause whyNotLoaded() const { return notLoaded_; }

    const OutMailEnvelope& getEnvelope() const { return envelope_; }
    const std::string& getFileName() const { return fileName_; }  // of the status
    std::string getBodyPath() const { return getStatusPath() + ".txt"; }
    unsigned getBodySizeKB() const;

    // --- Attempts, several at a time for different domains. Letter case and personal names do not count.

    struct Known {  // of one recipient
        RecipientOutcome outcome;
        platform::FileTime lastAttempt = 0;
        unsigned attempts = 0;
        unsigned mostTogether = asManyAsUsual, turn = 0;  // see `OutMailStatus`
        // Those with whom a server has failed come last: one of them may be the reason. Whoever was asked last before
        // it did comes after all others, so that nobody always stands in their way.
        static bool isAskedFirst(const Known& a, const Known& b) {
            return a.turn != b.turn ? a.turn < b.turn : a.mostTogether > b.mostTogether;
        }
    };
    struct Attempt {
        std::vector<EmailAddress> recipients;   // who wait there and were not refused
        bool isRepeated = true;                 // each was asked for before
        unsigned mostTogether = asManyAsUsual;  // in one transaction
        std::vector<std::pair<std::size_t, Known>> before = {};
    };
    Attempt beginAttempt(const std::vector<std::string>& domains);
    struct Left {
        bool waiting = false, refused = false;    // for good
        std::vector<OutMailHolder> holders = {};  // of the message from now on; empty where it has had but one
    };
    // One that was cut short counts for those alone who have the mail now.
    Left endAttempt(const Attempt& attempt, bool isCutShort);
    void note(const EmailAddress& recipient, const RecipientOutcome& word);
    void noteMostTogether(const std::vector<EmailAddress>& recipients, unsigned most);
    void noteAskedLast(const EmailAddress& recipient);  // when a server gave up: next time he comes last
    // They have the mail, and what is on the disk says so at once: nobody gets it twice. The files go with the last
    // recipient, unless they are `kept` for something that is still to be told.
    void noteServed(const std::vector<EmailAddress>& recipients, bool kept);

    // --- Who is given up. He waits no longer, but the files have him until a notice about him is safe.

    enum class GivenUp { refused, everybody };
    std::vector<Waiting> giveUp(GivenUp who);
    void endGivingUp(bool isSafe);                      // else they wait again
    void noteGivenUp(const std::vector<Waiting>& who);  // for the confirmation

    OutMailStatus getStatus() const;                                                     // as of now
    std::vector<Waiting> getWaiting(const std::vector<EmailAddress>& recipients) const;  // of these
    std::vector<Waiting> getPutOff() const;  // of whom the sender hears: who was tried and waits for another time
    bool hasWaiting() const;
    bool isServed() const;  // nobody waits or is being given up

    // --- The files.

    // Makes the pair survive a power cut, unless somebody gets the message off the caller's hands within `patience`:
    // most mail leaves at once, and a flush costs more than the whole delivery.
    platform::Done makeSafe(SharedFlush& folderFlush, std::chrono::milliseconds patience);
    void noteWarning();
    void forgetServed();      // they have been confirmed
    platform::Done save();    // unless the files say all, or are removed
    bool isSaved() const;     // nothing is left to save
    platform::Done remove();  // fails when the status is still there
    bool isRemoved() const;
    void setAside() const;  // out of the queue, for a person to look at

private:
    enum class Stage { waits, isGivenUp, left };
    enum class Files {
        spare,  // the status lies beside its place: the next start throws both away
        found,  // an earlier start wrote it, or half a line stands at its end
        own,    // this object wrote the whole status: lines may follow
        removed,
    };
    struct Place {
        Recipient address;
        Known known;
        Stage stage = Stage::waits;
        bool isAskedFor = false;  // in an attempt that has not ended: who was refused may be taken by another host
        std::size_t inFile = 0;   // where he stands in the status, as this object wrote it
    };
    using Places = std::vector<std::size_t>;

    void take(OutMailStatus status) NEEDS_LOCK(lock_);
    // Who wait, of these.
    Places find(std::string_view domain) const NEEDS_LOCK(lock_);
    Places find(const EmailAddress& recipient) const NEEDS_LOCK(lock_);
    Places whoWait(std::span<const std::size_t> places) const NEEDS_LOCK(lock_);
    std::size_t count(Stage stage) const NEEDS_LOCK(lock_) { return counts_[std::size_t(stage)]; }
    void move(Place& place, Stage to) NEEDS_LOCK(lock_);
    OutMailStatus status(Stage last) const NEEDS_LOCK(lock_);

    std::string getStatusPath() const { return folder_ + fileName_; }
    std::string getSparePath() const { return getStatusPath() + ".new"; }
    bool saysAll() const NEEDS_LOCK(lock_) {
        return files_ == Files::removed || (files_ != Files::spare && !isChanged_);
    }
    platform::Done flushText() NEEDS_LOCK(lock_);
    platform::Done useSpare() NEEDS_LOCK(lock_);
    platform::Done write() NEEDS_LOCK(lock_);
    platform::Done append(std::string_view lines) NEEDS_LOCK(lock_);
    platform::Done removeFiles() NEEDS_LOCK(lock_);

    const std::string folder_;
    std::string fileName_;
    OutMailEnvelope envelope_;
    platform::Cause notLoaded_;

    mutable platform::Mutex lock_;  // held while the files are written or removed
    std::condition_variable settled_;
    std::vector<Place> places_ GUARDED_BY(lock_);
    Places byAddress_ GUARDED_BY(lock_);  // by domain, then by name: found without a look at all of them
    std::size_t counts_[3] GUARDED_BY(lock_) = {};
    std::vector<EmailAddress> sentTo_ GUARDED_BY(lock_);
    std::vector<Waiting> givenUp_ GUARDED_BY(lock_);  // whom the sender has named
    unsigned lastTurn_ GUARDED_BY(lock_) = 0;
    bool memberHasIt_ GUARDED_BY(lock_) = false;
    bool isSentOn_ GUARDED_BY(lock_) = false;  // to some, by accounts
    bool warningSent_ GUARDED_BY(lock_) = false;
    Files files_ GUARDED_BY(lock_) = Files::spare;
    bool isChanged_ GUARDED_BY(lock_) = false;  // and the files do not say so
};
using QueuedMailPtr = std::shared_ptr<QueuedMail>;

}  // namespace ovx
