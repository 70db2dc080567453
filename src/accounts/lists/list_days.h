#pragma once
#include <string>
#include <unordered_map>

#include "accounts/lists/mailing_list_state.h"
#include "core/settings/settings_store.h"
#include "platform/ascii.h"
#include "platform/mutex.h"
#include "records/accounts/mailing_list_settings.h"
namespace ovx {

// Whether lists have had as many messages today as they take, for those who ask at each recipient of a session: a
// list's file is read only when it has changed. Any thread may call it, and nobody waits for a list at work.
class ListDays {
public:
    bool hasReachedLimit(const MailingListSettings& list, bool byStranger);

private:
    struct Seen {
        FileStamp stamp;
        MailingListDay today;
    };
    static constexpr std::size_t most = 10'000;
    platform::Mutex lock_;  // not held while a file is read
    std::unordered_map<std::string, Seen, HashNoCase, EqualNoCase> seen_ GUARDED_BY(lock_);  // by their files
};

}  // namespace ovx
