#pragma once
#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/jobs/thread_pool.h"
#include "core/logs/logging.h"
#include "delivery/sorting/accepted_mail_spool.h"
#include "message/mail_fate.h"
#include "message/service_neighbours.h"
#include "service/gen_systems.h"
namespace ovx {
class MailLoopProtection;
class OutMail;

// What an administrator should know of a loop that was stopped.
struct MailLoopEvent {
    std::string details;  // "From=..., To=..."
    MessageId code;
};

// An accepted message that is still to be brought to somebody. While it waits its place in the spool is enough, unless
// the disk has refused to take what has become of it.
struct AcceptedMail {
    using ScanPlace = std::shared_ptr<void>;  // whoever drops it gives it to the next message that waits for one

    AcceptedMailSpool::Place place;
    EmailPtr mail = {};  // null before it is served: the file has it, with its record
    SortingRecord record = {};
    std::vector<EmailPtr> caused = {};                   // that have no files yet
    std::vector<EmailPtr> parts = {};                    // of it, for its other recipients, that have none either
    std::string toldTrouble = {};                        // with its file; the log tells each once
    std::string holder = {};                             // see `Email::getHolder`; known once it is read
    ScanPlace scanPlace = {};                            // while it is scanned, or about to be
    std::vector<std::shared_ptr<const void>> room = {};  // in mailboxes, which was promised to it
    std::shared_ptr<const void> waitsForScanner = {};    // while one fails
    std::string notedIn = {};                            // the file that says that it has come, until it is safe
};

// Routes one message and, one after the other, all that it causes: notices, answers, copies of mailing lists. Whatever
// is not finished stays in the spool.
class SortMail : public SingleThreadByPool {
public:
    struct Pause {
        // Its time; that at the latest, when a mailbox that was in somebody's way comes free or the outgoing queue has
        // room; a place to be scanned.
        enum class End { time, mailbox, room, scanPlace };
        std::chrono::milliseconds length{0};
        End end = End::time;
        unsigned mailboxesFreed = 0;  // how many had, before it met its own
    };
    struct Surroundings {
        GenSystems& systems;
        OutMail& outMail;
        EmailScanning& antivirus;
        EmailFiltering& content;
        MailLoopProtection& loops;
        AcceptedMailSpool& spool;
        Logging log;
        std::function<void(MailLoopEvent)> reportLoop;
        std::function<void(AcceptedMail, Pause)> tryLater;
        std::function<void()> mailboxIsFree;  // may be called long after the job has gone
        std::function<unsigned()> countMailboxesFreed;
        std::function<AcceptedMail::ScanPlace(const std::string& holder)> takeScanPlace;  // null while there is none
        std::function<bool()> isStopping;
        std::function<void()> ended;  // the last thing that the job does
    };
    static constexpr std::chrono::minutes retryDelay{1};

    SortMail(const Surroundings& around, AcceptedMail mail);
    AcceptedMail takeBack() { return std::move(open_.back()); }  // when it could not be started

private:
    // What comes after a step.
    enum class Next { goOn, goOnInParts, later, whenFiltersWork, whenMailboxIsFree, whenRoom, whenScansEnd, nothing };
    // What can change in a message that has to wait.
    struct Progress {
        SortingRecord record;
        EmailEnvelope envelope;
        bool operator==(const Progress&) const = default;
    };

    void run() override;
    void route(AcceptedMail& item);
    Next load(AcceptedMail& item);
    Next setAside(AcceptedMail& item, std::string_view why);
    void tellTrouble(AcceptedMail& item, std::string_view action, const std::string& cause) const;

    Next takeStep(AcceptedMail& item);
    Next count(AcceptedMail& item);          // from accepted to counted
    Next addSenderData(AcceptedMail& item);  // to described
    Next applyFilters(AcceptedMail& item);   // over one of the two stages between to filtered
    Next deliver(AcceptedMail& item);        // to served
    bool mayScan(AcceptedMail& item) const;
    Next restoreText(AcceptedMail& item, const Progress& before, const SenderPersonalData& card);
    Next waitForFilters(AcceptedMail& item, bool wasLastTry) const;
    std::vector<Unserved> deliverRemote(Email& mail) const;

    std::chrono::milliseconds timeHeldUp(AcceptedMail& item) const;  // from the first call on
    bool isTooOld(AcceptedMail& item) const;
    // Answers who waits. Once the message is too old, what holds it up becomes `whenTooOld`.
    std::vector<Recipient> settle(AcceptedMail& item, std::vector<Unserved> unserved, Obstacle whenTooOld) const;
    static Next waitFor(AcceptedMail& item, std::vector<Recipient> waiting, Next wait);  // if anybody does
    Pause pauseFor(Next next, AcceptedMail& item, unsigned mailboxesFreed) const;
    void makeNoteSafe(AcceptedMail& item) const;
    bool saveCaused(AcceptedMail& item);
    bool saveParts(AcceptedMail& item);
    void save(AcceptedMail& item, const std::optional<Progress>& inFile);

    const Surroundings& around_;
    std::vector<AcceptedMail> open_;  // the next one is the last
    unsigned generated_ = 0;          // by this submission
};

}  // namespace ovx
