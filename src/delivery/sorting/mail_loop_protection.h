#pragma once
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "message/email.h"
#include "platform/mutex.h"
#include "service/gen_systems.h"
namespace ovx {

// A message that went too often from one address to another.
struct MailLoopHit {
    EmailAddress from, to;
    MessageId code = MessageId::anErrorOccurred;  // too many similar mails, or too many at all
    bool isFirst = false;                         // for this pair since the counting began
};

// Counts the messages of each pair of sender and recipient, and of each subject among them, for one day.
class MailLoopDatabase {
public:
    struct Limits {
        unsigned similarMails = 0, mailsPerPair = 0;
    };
    struct Answer {
        MessageId refusal = MessageId::anErrorOccurred;  // when it is refused
        bool isRefused = false, isFirst = false;
    };
    // Counts the message, also one that it refuses.
    Answer check(std::string_view sender, std::string_view recipient, const std::string& subject, const Limits& limits);
    void clear() { *this = {}; }

    static std::string normalizeSubject(std::string_view subject);

private:
    using Fingerprint = std::uint64_t;  // of a text, however long
    static Fingerprint fingerprintOf(std::string_view text);
    struct Pair {
        unsigned count = 0;
        std::unordered_map<Fingerprint, unsigned> subjects;
        bool reported = false;
    };
    std::unordered_map<Fingerprint, Pair> pairs_;
    std::size_t subjectCount_ = 0;  // of all pairs
};

// Stops mails that machines send back and forth without end. Any thread may call it; mailboxes are written without its
// lock.
class MailLoopProtection {
public:
    explicit MailLoopProtection(GenSystems& systems);

    // Takes the recipients over the limit out of the envelope, with the notices that the settings ask for. The message
    // is over when none is left.
    std::vector<MailLoopHit> checkEmail(Email& mail);

private:
    bool noticeAllowed(const EmailAddress& address);
    void insertCopy(const EmailAddress& address, const Email& mail) const;
    void sendSenderNotice(const Email& mail, const std::vector<MailLoopHit>& refused);
    void sendRecipientNotice(const Email& mail, const std::vector<MailLoopHit>& refused);

    GenSystems& systems_;
    platform::Mutex lock_;
    std::chrono::milliseconds lastReset_ GUARDED_BY(lock_);
    MailLoopDatabase database_ GUARDED_BY(lock_);
    std::unordered_map<std::string, int, HashNoCase, EqualNoCase> noticeCounts_ GUARDED_BY(lock_);
};

}  // namespace ovx
