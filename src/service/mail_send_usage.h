#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/ip_address.h"
#include "platform/ascii.h"
#include "platform/mutex.h"
#include "records/service/daily_send_limits.h"
namespace ovx {

// How much each address and each sender has handed to the server today, in local time. It lives in memory only. Any
// thread may call it.
class MailSendUsage {
public:
    enum class Refusal { addressMails, addressKB, senderMails, senderKB, senderRecipients };
    static std::string_view reasonText(Refusal reason);

    void applySettings(const DailySendLimits& ofEachAddress);

    // Why no more mail is taken today; nothing when it is. A sender's limits are those of its group: none without a
    // group.
    std::optional<Refusal> check(const IPAddress& remote, std::string_view sender, const DailySendLimits& ofSender,
                                 std::size_t recipients);
    // Counts one mail. An empty sender is not counted.
    void record(const IPAddress& remote, std::string_view sender, std::uint64_t bytes, std::size_t recipients);
    // What an account redirects and answers by itself: strangers cause it in any number, so it leaves him half of his
    // day for what he writes.
    std::optional<Refusal> checkSendingOn(std::string_view account, const DailySendLimits& limits);
    void recordSentOn(std::string_view account, std::uint64_t bytes);
    // To how many of a mail's recipients it may do so, each counted as a mail.
    std::size_t claimSendingOn(std::string_view account, const DailySendLimits& limits, std::uint64_t bytes,
                               std::size_t recipients);

    // Whoever is renamed has sent what he has sent. `next` answers his new name; nothing for others.
    using NextName = std::function<std::optional<std::string>(std::string_view name)>;
    void follow(const NextName& next);

private:
    struct Usage {
        std::uint64_t bytes = 0;
        unsigned mails = 0;
        std::size_t recipients = 0;
    };
    static std::optional<Refusal> judge(const Usage* used, const DailySendLimits& limits, Refusal mails, Refusal kb,
                                        std::size_t recipients = 1);
    std::optional<Refusal> judgeSender(std::string_view sender, const DailySendLimits& limits,
                                       std::size_t recipients = 1) const NEEDS_LOCK(lock_);
    std::optional<Refusal> judgeSendingOn(std::string_view account, const DailySendLimits& limits) const
        NEEDS_LOCK(lock_);
    static std::int64_t dayNumber();
    void startNewDay() NEEDS_LOCK(lock_);
    void count(std::string_view sender, std::uint64_t bytes, std::size_t recipients = 1) NEEDS_LOCK(lock_);
    void countSentOn(std::string_view account, std::uint64_t bytes) NEEDS_LOCK(lock_);

    platform::Mutex lock_;
    DailySendLimits addressLimits_ GUARDED_BY(lock_);
    std::int64_t day_ GUARDED_BY(lock_) = dayNumber();
    ByClient<Usage> addresses_ GUARDED_BY(lock_);
    using BySender = std::unordered_map<std::string, Usage, HashNoCase, EqualNoCase>;
    BySender senders_ GUARDED_BY(lock_), sentOn_ GUARDED_BY(lock_);  // the second is part of the first
};

}  // namespace ovx
