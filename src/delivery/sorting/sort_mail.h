#pragma once
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/jobs/thread_pool.h"
#include "core/logs/logging.h"
#include "delivery/sorting/accepted_mail_spool.h"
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

// An accepted message that is still to be brought to somebody. Its place in the spool is enough, unless the disk has
// refused a change or a filter asked to come again: then the other members hold what the file does not.
struct AcceptedMail {
    AcceptedMailSpool::Place place;
    EmailPtr mail;  // null: read the file
    SortingRecord record;
    bool hasBegun = false;                  // the file knows of the routing that comes next
    bool isSaved = false;                   // the file has the message and the record as they are
    bool isServed = false;                  // nobody waits for the message itself
    std::vector<EmailPtr> caused;           // that have no files yet
    bool isCounted = false;                 // loop protection has seen it
    std::optional<EmailEnvelope> envelope;  // in place of the file's
};

// Routes one message and, one after the other, all that it causes: notices, answers, copies of mailing lists. Whatever
// is not finished stays in the spool.
class SortMail : public SingleThreadByPool {
public:
    struct Surroundings {
        GenSystems& systems;
        OutMail& outMail;
        EmailScanning& antivirus;
        EmailFiltering& content;
        MailLoopProtection& loops;
        AcceptedMailSpool& spool;
        Logging log;
        std::function<void(MailLoopEvent)> reportLoop;
        std::function<void(AcceptedMail)> tryLater;
        std::function<void()> ended;  // the last thing that the job does
        // Messages that were under way at several ends of the process go one at a time, so that the one which brings it
        // down takes no other with it.
        std::mutex& suspectsTurn;
    };
    SortMail(const Surroundings& around, AcceptedMail mail);
    AcceptedMail takeBack() { return std::move(open_.back()); }  // when it could not be started

private:
    using Turn = std::unique_lock<std::mutex>;
    void run() override;
    void route(AcceptedMail item);
    bool begin(AcceptedMail& item, Turn& turn);
    bool load(AcceptedMail& item);
    bool passesLoopProtection(AcceptedMail& item);
    void addSenderData(Email& mail, const std::string& source) const;
    FilterResult applyFilters(EmailPtr& mail, std::vector<EmailPtr>& caused) const;
    void deliver(AcceptedMail& item);
    std::vector<EmailAddress> deliverRemote(Email& mail, std::vector<EmailPtr>& caused) const;
    void giveUpWhenTooOld(AcceptedMail& item) const;
    void settle(AcceptedMail item);
    bool saveCaused(AcceptedMail& item);
    void tryLater(AcceptedMail item);

    const Surroundings& around_;
    std::vector<AcceptedMail> open_;  // the next one is the last
    unsigned generated_ = 0;          // by this submission
};

}  // namespace ovx
