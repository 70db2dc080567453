#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/ip_address.h"
#include "platform/mutex.h"
#include "platform/outcome.h"
namespace ovx {

// Which accounts somebody has logged into from where within the last month. Only hashes are kept; their key stands in
// the same file, which its owner alone can read. Any thread may call it.
class KnownLogins {
public:
    static constexpr std::size_t most = 2'000'000;  // the longest unused go first
    KnownLogins();

    bool has(const IPAddress& client, std::string_view account) const;
    void add(const IPAddress& client, std::string_view account);

    // Later saves go there. A file that is there but cannot be read is tried again by them, and not written over.
    platform::Done load(std::string_view path);
    platform::Done saveIfChanged();

private:
    using Hash = std::uint64_t;  // of a client and an account
    using Day = std::int64_t;    // since 1970: whoever logs in every minute changes nothing
    Hash hashOf(const IPAddress& client, std::string_view account) const NEEDS_LOCK(lock_);
    void dropOlderThan(Day day) NEEDS_LOCK(lock_);
    platform::Done read() NEEDS_LOCK(fileLock_);
    std::string asText() const NEEDS_LOCK(lock_);

    mutable platform::Mutex lock_;
    std::string key_ GUARDED_BY(lock_);
    std::unordered_map<Hash, Day> logins_ GUARDED_BY(lock_);  // with the day of the latest
    bool changed_ GUARDED_BY(lock_) = false;

    platform::Mutex fileLock_;  // held while the file is read or written; taken before lock_
    std::string path_ GUARDED_BY(fileLock_);
    bool isRead_ GUARDED_BY(fileLock_) = false;
};

}  // namespace ovx
