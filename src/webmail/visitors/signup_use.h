#pragma once
#include <cstdint>
#include <string>

#include "core/ip_address.h"
#include "core/result.h"
#include "platform/mutex.h"
#include "records/webmail/web_mail_settings.h"
namespace ovx {

// How many visitors have made themselves an account today, in local time, in all and from each address. It lives in
// memory only. Any thread may call it.
class SignupUse {
public:
    static constexpr std::size_t mostAddresses = 262144;  // further ones count only towards the day
    // Whoever looks for a free name hears which are taken, and goes through no list of names that way. The classes of a
    // school do so at one address, and in the same lesson.
    static constexpr unsigned mostRefusedNames = 200;  // in an hour, from each address

    Status canSignUp(const IPAddress& address, const WebMailSettings& limits);
    // Counts an account that is about to be made, unless it is one too many.
    Status recordSignUp(const IPAddress& address, const WebMailSettings& limits);
    void takeBack(const IPAddress& address);  // it was not made after all

    void recordRefusedName(const IPAddress& address);
    bool hasTriedTooManyNames(const IPAddress& address);

private:
    Status judge(const IPAddress& address, const WebMailSettings& limits) NEEDS_LOCK(lock_);
    void startHour() NEEDS_LOCK(lock_);

    platform::Mutex lock_;
    std::string day_ GUARDED_BY(lock_);
    unsigned dayTotal_ GUARDED_BY(lock_) = 0;
    ByClient<unsigned> counts_ GUARDED_BY(lock_);
    std::int64_t hour_ GUARDED_BY(lock_) = 0;
    ByClient<unsigned> refusedNames_ GUARDED_BY(lock_);
};

}  // namespace ovx
