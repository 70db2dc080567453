#include "smtp/antispam/grey_list_filter.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/crypto/hash.h"
#include "core/files/little_endian.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::int32_t greyListVersion = 1;
constexpr std::size_t reservedInGreyList = 1024;  // behind the version and the number of records
constexpr std::size_t recordBytes = 28, recordPadding = 7;

// A provider tries again from another of its addresses. Those of IPv4 are mostly of one /24.
std::string networkOf(const IPAddress& client) {
    const std::string network = client.clientNetwork().toString();
    return client.isIPv4() ? network.substr(0, network.rfind('.')) : network;
}

}  // namespace

void GreyListFilter::setTimes(unsigned failMinutes, unsigned allowMinutes, unsigned lifetimeDays) {
    std::scoped_lock hold(lock_);
    failMinutes_ = failMinutes;
    // A window that closed before it opened would keep out every new sender for ever.
    allowMinutes_ = std::max<std::int64_t>(allowMinutes, std::int64_t(failMinutes) + shortestWindow);
    lifetimeDays_ = lifetimeDays;
}

bool GreyListFilter::check(const IPAddress& client, const EmailAddress& sender, const EmailAddress& recipient) {
    const std::string network = networkOf(client);
    const std::string addresses = " " + sender.getAddress() + " " + recipient.getAddress();
    const std::uint32_t key = hashText(network + addresses);
    const DateTime now = DateTime::now();

    std::scoped_lock hold(lock_);
    carryOver(hashText(client.toString() + addresses), key);
    auto found = records_.find(key);
    if (found == records_.end()) {
        const Record record{now, now, false, hashText(network)};
        const auto own = newOfClients_.find(record.client);
        if (own != newOfClients_.end() && own->second >= mostNewOfClient) return false;
        if (records_.size() > mostRecords) return true;
        found = records_.emplace(key, record).first;
        countNew(record, 1);
        ++changes_;
    }
    Record& record = found->second;
    record.firstSeen = std::min(record.firstSeen, now);  // the clock may have been put back
    if (now < DateTime(record.firstSeen).addMinutes(failMinutes_)) return false;
    const bool inWindow = now < DateTime(record.firstSeen).addMinutes(allowMinutes_);
    const bool known = record.confirmed && now < DateTime(record.lastSeen).addDays(lifetimeDays_);
    const bool allowed = inWindow || known;
    countNew(record, -1);
    record = {allowed ? record.firstSeen : now, now, allowed, record.client};
    countNew(record, 1);
    ++changes_;
    return allowed;
}

// Older versions knew a client by his whole address.
void GreyListFilter::carryOver(std::uint32_t formerKey, std::uint32_t key) {
    const auto former = records_.find(formerKey), own = records_.find(key);
    if (former == records_.end() || (own != records_.end() && own->second.confirmed >= former->second.confirmed))
        return;
    if (own != records_.end()) countNew(own->second, -1);
    records_.insert_or_assign(key, former->second);
    records_.erase(formerKey);
    ++changes_;
}

void GreyListFilter::countNew(const Record& record, int change) {
    if (record.confirmed || record.client == 0) return;
    const auto own = newOfClients_.try_emplace(record.client).first;
    own->second += unsigned(change);
    if (own->second == 0) newOfClients_.erase(own);
}

bool GreyListFilter::isExpired(const Record& record, DateTime now) const {
    return now >= (record.confirmed ? DateTime(record.lastSeen).addDays(lifetimeDays_)
                                    : DateTime(record.firstSeen).addMinutes(allowMinutes_));
}

std::size_t GreyListFilter::removeExpired() {
    const DateTime now = DateTime::now();
    std::scoped_lock hold(lock_);
    const std::size_t removed = std::erase_if(records_, [&](const auto& r) NEEDS_LOCK(lock_) {
        const bool isOver = isExpired(r.second, now);
        if (isOver) countNew(r.second, -1);
        return isOver;
    });
    if (removed > 0) ++changes_;
    return removed;
}

std::size_t GreyListFilter::recordCount() const {
    std::scoped_lock hold(lock_);
    return records_.size();
}

bool GreyListFilter::isLoaded() const {
    std::scoped_lock hold(lock_);
    return loaded_;
}

platform::Done GreyListFilter::load() {
    std::scoped_lock file(fileLock_);
    Records records;
    const auto content = platform::readFile(path_);
    platform::Cause failure = content.isAbsent() ? platform::Cause() : content.cause();
    if (content && !readRecords(*content, records)) failure = platform::Cause::malformed();
    std::scoped_lock hold(lock_);
    records_.swap(records);
    newOfClients_.clear();
    loaded_ = !failure;
    savedChanges_ = changes_;
    return failure;
}

// What a damaged file still holds in whole records is kept; no time in it lies ahead.
bool GreyListFilter::readRecords(std::string_view file, Records& records) {
    std::int32_t version = 0;
    std::uint32_t count = 0;
    if (!takeNumber(file, version) || version != greyListVersion || !takeNumber(file, count) ||
        file.size() < reservedInGreyList)
        return false;
    file.remove_prefix(reservedInGreyList);
    const std::int64_t now = DateTime::now().count();
    const auto time = [now](std::int64_t count) {
        return DateTime::fromCount(std::clamp<std::int64_t>(count, 0, now));
    };
    for (; count > 0 && file.size() >= recordBytes; --count) {
        std::uint32_t key = 0;
        std::int64_t firstSeen = 0, lastSeen = 0;
        std::uint8_t confirmed = 0;
        (void)(takeNumber(file, key) && takeNumber(file, firstSeen) && takeNumber(file, lastSeen) &&
               takeNumber(file, confirmed));
        file.remove_prefix(recordPadding);
        records.emplace(key, Record{time(firstSeen), time(lastSeen), confirmed != 0, 0});
    }
    return true;
}

SaveOutcome GreyListFilter::save() {
    std::scoped_lock file(fileLock_);
    std::vector<std::pair<std::uint32_t, Record>> records;
    std::uint64_t changes = 0;
    {
        std::scoped_lock hold(lock_);
        if (!loaded_ || changes_ == savedChanges_) return Saved::unchanged;
        records.assign(records_.begin(), records_.end());
        changes = changes_;
    }
    std::ranges::sort(records, {}, &std::pair<std::uint32_t, Record>::first);

    std::string content;
    content.reserve(2 * sizeof(std::uint32_t) + reservedInGreyList + records.size() * recordBytes);
    appendNumber(content, greyListVersion);
    appendNumber(content, std::uint32_t(records.size()));
    content.append(reservedInGreyList, '\0');
    for (const auto& [key, record] : records) {
        appendNumber(content, key);
        appendNumber(content, record.firstSeen.count());
        appendNumber(content, record.lastSeen.count());
        content.append(1, char(record.confirmed)).append(recordPadding, '\0');
    }
    if (const auto written = platform::replaceFile(path_, content); !written) return written.cause();
    std::scoped_lock hold(lock_);
    savedChanges_ = changes;
    return Saved::written;
}

void GreyListFilter::clear() {
    std::scoped_lock file(fileLock_);
    std::scoped_lock hold(lock_);
    records_.clear();
    newOfClients_.clear();
    loaded_ = false;
}

}  // namespace ovx
