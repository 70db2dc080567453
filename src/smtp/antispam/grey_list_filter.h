#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "address/email_address.h"
#include "core/ip_address.h"
#include "core/time/date_time.h"
#include "platform/mutex.h"
#include "smtp/antispam/save_outcome.h"
namespace ovx {

// Puts off mail from senders that are not known yet: real servers try again (RFC 6647). It remembers each combination
// of client, sender and recipient by a hash, and of one client only so many new ones: nobody can fill it for all. Any
// thread may call it; only the file work of a save happens without the lock.
class GreyListFilter {
public:
    static constexpr std::size_t mostRecords = 2000000;  // above it every new combination is let in
    static constexpr unsigned mostNewOfClient = 10000;   // beyond them nothing of that client is let in or remembered
    static constexpr int shortestWindow = 30;            // minutes from the last refusal to the end of the trial

    explicit GreyListFilter(std::string path) : path_(std::move(path)) {}
    // After `failMinutes` and before `allowMinutes` a second attempt is let in, and from then on the combination, as
    // long as it is seen again within `lifetimeDays`.
    void setTimes(unsigned failMinutes, unsigned allowMinutes, unsigned lifetimeDays);

    // Whether the mail may come in now; else its client is to try again later.
    bool check(const IPAddress& client, const EmailAddress& sender, const EmailAddress& recipient);

    std::size_t removeExpired();
    std::size_t recordCount() const;
    bool isLoaded() const;
    platform::Done load();  // a missing file is an empty list
    SaveOutcome save();     // when it is loaded and has changed
    void clear();           // forgets everything and counts as not loaded

private:
    struct Record {
        DateTime firstSeen, lastSeen;
        bool confirmed = false;    // it has tried again in time
        std::uint32_t client = 0;  // a hash of its network; 0 for those of an earlier run
    };
    using Records = std::unordered_map<std::uint32_t, Record>;
    bool isExpired(const Record& record, DateTime now) const NEEDS_LOCK(lock_);
    void carryOver(std::uint32_t formerKey, std::uint32_t key) NEEDS_LOCK(lock_);
    void countNew(const Record& record, int change) NEEDS_LOCK(lock_);
    static bool readRecords(std::string_view file, Records& records);

    const std::string path_;
    platform::Mutex fileLock_;  // held while the file is read, written or deleted; taken before lock_
    mutable platform::Mutex lock_;
    std::int64_t failMinutes_ GUARDED_BY(lock_) = 1;
    std::int64_t allowMinutes_ GUARDED_BY(lock_) = 180;
    std::int64_t lifetimeDays_ GUARDED_BY(lock_) = 36;
    Records records_ GUARDED_BY(lock_);
    std::unordered_map<std::uint32_t, unsigned> newOfClients_ GUARDED_BY(lock_);  // how many are not confirmed
    bool loaded_ GUARDED_BY(lock_) = false;
    std::uint64_t changes_ GUARDED_BY(lock_) = 0;
    std::uint64_t savedChanges_ GUARDED_BY(lock_) = 0;
};

}  // namespace ovx
