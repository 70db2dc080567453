/*
 * Adds up bytes, mails and recipients by client address and by sender, and holds them against
 * daily limits. Whatever checks or counts takes the lock and calls startNewDay() first, so a new
 * day begins with empty maps and needs no timer. The checks count nothing; the caller records a
 * mail by a second call, whereas claimSendingOn() judges and counts in one go. What an account
 * sends on by itself goes into senders_ as well as sentOn_, so it uses up the same day.
 */
#include "service/mail_send_usage.h"

#include <utility>

#include "core/time/date_time.h"
namespace ovx {
namespace {
constexpr std::size_t mostSenders = 10000, mostAddresses = 262144;

// Once the map holds `most` entries a new key is not counted at all, while those already in it go
// on. That bounds the memory, however many names and addresses turn up.
template <class Map, class Key, class Usage>
void add(Map& map, const Key& key, std::size_t most, const Usage& mail) {
    auto place = map.find(key);
    if (place == map.end()) {
        if (map.size() >= most) return;
        place = map.emplace(key, Usage{}).first;
    }
    place->second.bytes += mail.bytes;
    place->second.mails += mail.mails;
    place->second.recipients += mail.recipients;
}
template <class Map, class Key>
const typename Map::mapped_type* find(const Map& map, const Key& key) {
    const auto place = map.find(key);
    return place == map.end() ? nullptr : &place->second;
}
}  // namespace

std::int64_t MailSendUsage::dayNumber() { return DateTime::now().count() / (24 * 3'600'000); }

std::string_view MailSendUsage::reasonText(Refusal reason) {
    switch (reason) {
        case Refusal::addressMails: return "IP reached daily transfer limit (maximum emails).";
        case Refusal::addressKB: return "IP reached daily transfer limit (maximum KB).";
        case Refusal::senderMails: return "User reached daily transfer limit (maximum emails).";
        case Refusal::senderKB: return "User reached daily transfer limit (maximum KB).";
        case Refusal::senderRecipients: return "User reached daily transfer limit (maximum recipients).";
    }
    return {};
}

void MailSendUsage::applySettings(const DailySendLimits& ofEachAddress) {
    std::scoped_lock hold(lock_);
    addressLimits_ = ofEachAddress;
}

// day_ starts as the day of construction, so nothing is cleared until the number differs. A clock
// that is set back to another day clears as well.
void MailSendUsage::startNewDay() {
    const std::int64_t today = dayNumber();
    if (std::exchange(day_, today) == today) return;
    addresses_.clear();
    senders_.clear();
    sentOn_.clear();
}

// A limit of 0 refuses everybody, whoever has sent nothing yet included.
std::optional<MailSendUsage::Refusal> MailSendUsage::judge(const Usage* used, const DailySendLimits& limits,
                                                           Refusal mails, Refusal kb, std::size_t recipients) {
    const Usage usage = used ? *used : Usage{};
    if (limits.mails && usage.mails >= *limits.mails) return mails;
    // Rounded to the nearest KB: 9727 bytes are 9, and 9728 are 10, which a limit of 10 refuses.
    // The size of the mail to come plays no part.
    if (limits.kb && (usage.bytes + 512) / 1024 >= *limits.kb) return kb;
    // Here the mail to come does count: with 3 recipients used and a limit of 5, two more are
    // taken and three are not.
    if (limits.recipients && usage.recipients + recipients > *limits.recipients) return Refusal::senderRecipients;
    return std::nullopt;
}
std::optional<MailSendUsage::Refusal> MailSendUsage::judgeSender(std::string_view sender, const DailySendLimits& limits,
                                                                 std::size_t recipients) const {
    return judge(find(senders_, sender), limits, Refusal::senderMails, Refusal::senderKB, recipients);
}

std::optional<MailSendUsage::Refusal> MailSendUsage::check(const IPAddress& remote, std::string_view sender,
                                                           const DailySendLimits& ofSender, std::size_t recipients) {
    std::scoped_lock hold(lock_);
    startNewDay();
    // The address is judged first, so its reason is the one told when the sender has reached a
    // limit too.
    const auto refusal = judge(find(addresses_, remote), addressLimits_, Refusal::addressMails, Refusal::addressKB);
    return refusal ? refusal : judgeSender(sender, ofSender, recipients);
}
std::optional<MailSendUsage::Refusal> MailSendUsage::judgeSendingOn(std::string_view account,
                                                                    const DailySendLimits& limits) const {
    // Half is rounded up, 5 to 3 and 1 to 1, so that only a limit of 0 leaves nothing. No limit
    // stays no limit.
    const auto half = [](std::optional<unsigned> most) { return most ? std::optional(*most / 2 + *most % 2) : most; };
    const auto refusal = judgeSender(account, limits);
    return refusal ? refusal
                   : judge(find(sentOn_, account), {half(limits.mails), half(limits.kb), half(limits.recipients)},
                           Refusal::senderMails, Refusal::senderKB);
}
std::optional<MailSendUsage::Refusal> MailSendUsage::checkSendingOn(std::string_view account,
                                                                    const DailySendLimits& limits) {
    std::scoped_lock hold(lock_);
    startNewDay();
    return judgeSendingOn(account, limits);
}

void MailSendUsage::record(const IPAddress& remote, std::string_view sender, std::uint64_t bytes,
                           std::size_t recipients) {
    std::scoped_lock hold(lock_);
    startNewDay();
    add(addresses_, remote, mostAddresses, Usage{bytes, 1, recipients});
    count(sender, bytes, recipients);
}
void MailSendUsage::recordSentOn(std::string_view account, std::uint64_t bytes) {
    std::scoped_lock hold(lock_);
    startNewDay();
    countSentOn(account, bytes);
}
std::size_t MailSendUsage::claimSendingOn(std::string_view account, const DailySendLimits& limits, std::uint64_t bytes,
                                          std::size_t recipients) {
    if (!limits.mails && !limits.kb && !limits.recipients) return recipients;
    std::scoped_lock hold(lock_);
    startNewDay();
    std::size_t claimed = 0;
    // Judged anew before each recipient and under one lock, so that two threads cannot claim the
    // same rest. With 4 mails a day and nothing sent yet, 2 of 9 recipients are claimed: the third
    // finds half of the day used.
    for (; claimed < recipients && !judgeSendingOn(account, limits); ++claimed) countSentOn(account, bytes);
    return claimed;
}
// `next` is called while the lock is held. Renamed entries wait in a map of their own until the
// pass is over, because adding to the one that is being walked could rename an entry twice, for
// instance when two users exchange names. Usage that already stands under the new name is added
// to, not replaced.
void MailSendUsage::follow(const NextName& next) {
    std::scoped_lock hold(lock_);
    for (BySender* senders : {&senders_, &sentOn_}) {
        BySender renamed;
        std::erase_if(*senders, [&](const auto& one) {
            const auto name = next(one.first);
            if (name) add(renamed, *name, mostSenders, one.second);
            return name.has_value();
        });
        for (const auto& [name, usage] : renamed) add(*senders, name, mostSenders, usage);
    }
}
void MailSendUsage::count(std::string_view sender, std::uint64_t bytes, std::size_t recipients) {
    if (!sender.empty()) add(senders_, std::string(sender), mostSenders, Usage{bytes, 1, recipients});
}
// Both maps get it, since judgeSendingOn() holds the first against the whole limit and the second
// against half of it.
void MailSendUsage::countSentOn(std::string_view account, std::uint64_t bytes) {
    count(account, bytes);
    add(sentOn_, std::string(account), mostSenders, Usage{bytes, 1, 1});
}

}  // namespace ovx
