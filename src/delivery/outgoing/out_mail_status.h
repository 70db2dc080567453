#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "core/ip_address.h"
#include "core/result.h"
#include "delivery/outgoing/recipient_outcome.h"
#include "message/email.h"
#include "platform/clock.h"
#include "platform/mutex.h"
namespace ovx {
class SharedFlush;

// One message that waits for other servers: who still needs it, who has it, how often it was tried. It lives in the
// queue's folder as a pair of files, the status "NAME.ini" and the message "NAME.ini.txt". One thread at a time owns
// it: the queue, or the transfer that delivers it.
class OutMailStatus {
public:
    struct Waiting {
        Recipient address;
        RecipientOutcome outcome;
    };
    IPAddress originalFromIp;  // of the client that handed the message in
    EmailAddress from;         // the envelope sender
    bool tellsSender = true;   // he may get notices
    bool isOfServer = false;   // an answer or a notice, which comes after people's mail
    std::vector<Waiting> notSentTo;
    std::vector<EmailAddress> sentTo;
    platform::FileTime queueEntryTime = 0, lastSendAttemptTime = 0;  // UTC; 0 is never
    unsigned sendAttemptCount = 0;
    bool warningSent = false;

    const std::string& getFileName() const { return fileName_; }  // of the status
    std::string getStatusPath() const { return folder_ + fileName_; }
    std::string getBodyPath() const { return getStatusPath() + ".txt"; }
    unsigned getBodySizeKB() const;

    // --- The files.

    // For a message with the recipients that it has now, after `firstField` when there is one. Its text has a file then
    // and its status room on the disk, which the next start throws away: the message itself stays with the caller.
    platform::Done createFromEmail(std::string_view folder, const Email& mail, std::string_view firstField,
                                   unsigned sequence);
    // Makes the pair survive a power cut, unless somebody who has a copy of this gets the message off his hands within
    // `patience`: most mail leaves at once, and a flush costs more than the whole delivery.
    platform::Done makeSafe(SharedFlush& folderFlush, std::chrono::milliseconds patience) const;
    enum class Loaded {
        yes,
        gone,     // somebody took it away
        notNow,   // it cannot be read: come again
        damaged,  // names nobody, neither waiting nor served, or has no message
    };
    [[nodiscard]] Loaded load(std::string_view folder, std::string_view fileName);
    platform::Cause whyNotLoaded() const { return notLoaded_; }
    platform::Done save() const;         // does nothing once the files are removed, through this or a copy of it
    platform::Done removeFiles() const;  // fails when the status is still there
    bool areFilesRemoved() const;
    void setAside() const;  // out of the queue, for a person to look at

    // --- Who has it, as the servers answer. Letter case and personal names do not count.

    void beginAttempt();
    void undoAttempt(const OutMailStatus& before);  // but for whoever has the mail now
    void note(const EmailAddress& recipient, const RecipientOutcome& word);
    std::vector<EmailAddress> collectRecipients(std::string_view domain) const;
    std::vector<std::string> collectDomains() const;  // each once, in the order in which they first appear
    bool hasDeliverable() const;                      // somebody was not refused for good
    std::vector<Waiting> takeRefused();               // those who were; they wait no longer
    bool isServed() const { return notSentTo.empty(); }

private:
    // What all copies share.
    struct Files {
        platform::Mutex lock;  // held while they are written or removed
        std::condition_variable settled;
        bool isTextFlushed GUARDED_BY(lock) = false;
        bool isSaved GUARDED_BY(lock) = false;
        bool isRemoved GUARDED_BY(lock) = false;
    };
    std::string getSparePath() const { return getStatusPath() + ".new"; }
    std::string text() const;
    platform::Done flushText() const NEEDS_LOCK(files_->lock);
    platform::Done useSpare() const NEEDS_LOCK(files_->lock);
    platform::Done write() const NEEDS_LOCK(files_->lock);

    std::string folder_, fileName_;
    platform::Cause notLoaded_;
    std::shared_ptr<Files> files_ = std::make_shared<Files>();
};

}  // namespace ovx
