#include "service/mail_exchangers.h"

#include <algorithm>
#include <climits>

#include "core/text/strings.h"
#include "net/dns/dns_resolver.h"
#include "platform/clock.h"
#include "service/service_listening.h"
namespace ovx {
namespace {
constexpr std::size_t mostHosts = 50;  // a domain may name thousands, and each costs a look-up
constexpr std::chrono::seconds patienceOfClient(5);
}  // namespace

MailExchangers::MailExchangers(const GenSystems& systems, std::vector<Record> records, const Circumstances& around)
    : systems_(systems), around_(around), end_(platform::steadyNow() + patienceOfClient), records_(std::move(records)) {
    if (records_.size() > mostHosts) records_.resize(mostHosts);
}

MailExchangers::Host MailExchangers::lookUp(const Record& record) const {
    const IPAddress literal(record.text);
    if (!literal.isZero()) return {record.text, {literal}};
    if (!around_.stop) return {record.text, systems_.dns.lookupHostAddresses(record.text)};
    const DNSOptions options{.stop = around_.stop, .limit = end_ - platform::steadyNow()};
    return {record.text, systems_.dns.lookupHostAddresses(record.text, systems_.pool, options)};
}

bool MailExchangers::isHere(const Host& host) const {
    return std::ranges::any_of(host.addresses, [this](const IPAddress& address) {
        return systems_.smtp && systems_.smtp->isReachedAt(address, around_.port);
    });
}
// By the name that it greets with, which can be that of its domain, another one may go as well: what stands before all
// others is not left out for that.
bool MailExchangers::isThisServer(const Record& record, const Host& host) const {
    return isHere(host) ||
           (record.value > records_.front().value && equalsNoCase(record.text, systems_.general.get()->primaryDomain));
}
bool MailExchangers::standsWithin(int first, int last) const {
    return std::ranges::any_of(records_, [&](const Record& record) {
        return first <= record.value && record.value <= last && isThisServer(record, lookUp(record));
    });
}

// Asked once for each preference, so that no more names are looked up than needed.
bool MailExchangers::isBetter(int preference) {
    const bool isBest = preference == records_.front().value, isOwn = standsWithin(preference, preference);
    if (isBest) standsFirst_ = isOwn;
    if (isBest) return true;
    // Where it stands first the others may know whom it does not.
    if (standsFirst_) return !around_.isBackedUp || !hasOffered_;
    return !isOwn && (!around_.isBackedUp || standsWithin(preference + 1, INT_MAX));
}

std::optional<MailExchangers::Host> MailExchangers::next() {
    while (next_ < records_.size()) {
        const Record& record = records_[next_];
        if ((next_ == 0 || records_[next_ - 1].value != record.value) && !isBetter(record.value)) break;
        ++next_;
        Host host = lookUp(record);
        if (isThisServer(record, host)) continue;
        hasOffered_ = true;
        if (std::ranges::find(host.addresses, around_.broughtBy) == host.addresses.end()) return host;
    }
    next_ = records_.size();
    return {};
}
void MailExchangers::wasThisServer() {
    standsFirst_ = records_[next_ - 1].value == records_.front().value;
    hasOffered_ = false;
    if (!standsFirst_) next_ = records_.size();
}

const MailExchangers::Record* MailExchangers::findOther(const IPAddress& address) const {
    const auto found = std::ranges::find_if(records_, [&](const Record& record) {
        const Host host = lookUp(record);
        return std::ranges::find(host.addresses, address) != host.addresses.end() && !isHere(host);
    });
    return found == records_.end() ? nullptr : &*found;
}
bool MailExchangers::standBeside(const IPAddress& address) const {
    const Record* const other = findOther(address);
    const int best = other ? records_.front().value : 0;
    return other && other->value == best && !standsWithin(best + 1, INT_MAX);
}

}  // namespace ovx
