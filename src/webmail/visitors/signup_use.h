#pragma once
#include <string>

#include "core/ip_address.h"
#include "core/result.h"
#include "platform/mutex.h"
#include "records/webmail/web_mail_settings.h"
namespace ovx {

// How many visitors have signed up today, in local time, in all and from each address. It lives in memory only. Any
// thread may call it.
class SignupUse {
public:
    static constexpr std::size_t mostAddresses = 262144;  // further ones count only towards the day

    Status canSignUp(const IPAddress& address, const WebMailSettings& limits);
    Status recordSignUp(const IPAddress& address, const WebMailSettings& limits);  // unless it is one too many

private:
    Status judge(const IPAddress& address, const WebMailSettings& limits) NEEDS_LOCK(lock_);

    platform::Mutex lock_;
    std::string day_ GUARDED_BY(lock_);
    unsigned dayTotal_ GUARDED_BY(lock_) = 0;
    ByClient<unsigned> counts_ GUARDED_BY(lock_);
};

}  // namespace ovx
