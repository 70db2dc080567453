#pragma once
#include <memory>
#include <string>
#include <unordered_map>

#include "accounts/lists/mailing_list_state.h"
#include "core/settings/settings_store.h"
#include "platform/ascii.h"
#include "platform/mutex.h"
#include "records/accounts/mailing_list_settings.h"
namespace ovx {

// Whether lists have had as many messages today as they take, and who is in them, for those who ask at each recipient
// of a session: a list's file is read only when it has changed. Any thread may call it, and nobody waits for a list at
// work.
class ListDays {
public:
    using Members = std::shared_ptr<const MailingListMembers>;
    bool hasReachedLimit(const MailingListSettings& list, bool byStranger);
    Members findMembers(const MailingListSettings& list);  // null when they are many, or nobody can say

private:
    struct Seen {
        FileStamp stamp;
        MailingListDay today;
        Members members;
    };
    Seen look(const std::string& file);

    static constexpr std::size_t many = 100;
    static constexpr std::size_t most = 10'000;
    platform::Mutex lock_;  // not held while a file is read
    std::unordered_map<std::string, Seen, HashNoCase, EqualNoCase> seen_ GUARDED_BY(lock_);  // by their files
};

}  // namespace ovx
