#include "tools/diagnostics/mail_hosts.h"

#include <algorithm>
namespace ovx {
namespace {

using Outcome = DNSAnswer::Outcome;
constexpr int mostLookups = 10;  // for one domain and its parents

class HostSearch {
public:
    HostSearch(const TestRun& run, const OutgoingRoute& route) : run_(run), route_(route) {
        if (route.useDns) servers_ = route.dns.items();
        if (!route.useDns || route.tryAutoDetectIfGivenDnsFail) servers_.emplace_back();
    }

    MailHosts find(const std::string& domain) {
        const MailHosts noDomain{.whyNone = {"Domain does not exist", AddressVerdict::remove}};
        const MailHosts noServers{
            .whyNone = {"Domain cannot receive email (no email servers)", AddressVerdict::remove}};
        const MailHosts unknown{.whyNone = {"DNS lookup failed", "Investigate - check DNS"}};

        if (const DNSAnswer mx = askMX(domain); !mx.records.empty()) {
            MailHosts found;
            for (const auto& record : mx.records)
                if (!record.text.empty()) found.hosts.push_back(record.text);
            return found.hosts.empty() ? noServers : found;
        }
        // Nobody is taken off a list because a name server is out of reach.
        if (ownAnswer_ == Outcome::failed) return unknown;
        if (ownAnswer_ == Outcome::noSuchName) return noDomain;

        const Outcome address = askAddress(domain);
        if (address == Outcome::noSuchName) return noDomain;
        const auto host = address == Outcome::found ? domain : findOtherHost(domain);
        if (!host) return address == Outcome::failed && route_.tryDomainIfNoMxFound ? unknown : noServers;
        if (route_.tryDomainIfNoMxFound) return {.hosts = {*host}};
        return {.whyNone = {"No MX record; A-record (implicit MX) delivery is disabled",
                            "Enable 'Try domain if no MX found' on the outgoing email route"}};
    }

private:
    DNSAnswer askMX(const std::string& domain) {
        const DNSOptions options{.stop = &run_.stop};
        for (const std::string& server : servers_) {
            std::string name = domain;
            for (int lookups = 0; lookups < mostLookups && !run_.isStopped(); ++lookups) {
                DNSAnswer answer = server.empty() ? run_.dns().queryMXAnyServer(name, options)
                                                  : run_.dns().queryMX(name, server, options);
                if (answer && !answer.records.empty()) return answer;
                if (answer.outcome == Outcome::failed) break;
                if (lookups == 0 && ownAnswer_ != Outcome::noSuchName) ownAnswer_ = answer.outcome;
                if (!route_.tryParentDomainIfNoMxFound || !toParentDomain(name)) break;
            }
        }
        return {};
    }

    Outcome askAddress(const std::string& name) const {
        Outcome best = Outcome::failed;
        for (const std::string& server : servers_) {
            const Outcome said = server.empty() ? run_.dns().checkAddressRecordAnyServer(name, &run_.stop)
                                                : run_.dns().checkAddressRecord(name, server, &run_.stop);
            if (said == Outcome::found || said == Outcome::noSuchName) return said;
            if (said == Outcome::noRecords) best = said;
        }
        return best;
    }

    std::optional<std::string> findOtherHost(const std::string& domain) const {
        // Delivery also finds a host that has an IPv6 address alone.
        if (route_.tryDomainIfNoMxFound && !run_.isStopped() && resolveHostAddress(run_.lookupMode(), domain))
            return domain;
        std::string name = domain;
        for (int lookups = 0; route_.tryParentDomainIfNoMxFound && lookups < mostLookups && toParentDomain(name);
             ++lookups)
            if (askAddress(name) == Outcome::found) return name;
        return {};
    }

    const TestRun& run_;
    const OutgoingRoute& route_;
    std::vector<std::string> servers_;     // an empty one stands for those of the machine
    Outcome ownAnswer_ = Outcome::failed;  // to the MX question for the domain itself
};

}  // namespace

MailHosts findMailHosts(const TestRun& run, const OutgoingRoute& route, const std::string& domain) {
    return HostSearch(run, route).find(domain);
}

// The address of a host looks much like a status code: "550 5.1.1 Unknown" has one, "550 Not from 95.1.20.7" none.
struct EnhancedStatus {
    char subject = '\0', detail = '\0';
    explicit EnhancedStatus(std::string_view reply) {
        const std::string_view code = reply.substr(std::min<std::size_t>(reply.size(), 4), 5);
        if (code.size() < 5 || !code.starts_with("5.") || !isDigit(code[2]) || code[3] != '.') return;
        subject = code[2];
        detail = code[4];
    }
    bool isAboutRecipient() const { return subject == '1' && detail != '7' && detail != '8'; }  // those: the sender
};

bool isUnknownRecipientReply(std::string_view reply) {
    const EnhancedStatus status(reply);
    if (status.subject != '\0' && std::string_view("3457").find(status.subject) != std::string_view::npos) return false;
    const auto saysAny = [&](std::initializer_list<std::string_view> words) {
        return std::ranges::any_of(words, [&](std::string_view word) { return containsTextNoCase(reply, word); });
    };
    // clang-format off
    return !saysAny({"blacklist", "black list", "blocklist", "block list", "blocked", "rbl",
                     "dnsbl", "reputation", "client host", "not authorized", "access denied", "policy", "banned",
                     "greylist", "grey list", "spam", "listed"}) &&
           (status.isAboutRecipient() || saysAny({"user unknown", "unknown user", "no such user", "user not found", "no such recipient",
                    "unknown recipient", "recipient not found", "no such address", "no such mailbox",
                    "mailbox unavailable", "mailbox not found", "no mailbox", "does not exist", "doesn't exist",
                    "invalid recipient", "recipient rejected", "recipient address rejected", "address rejected",
                    "invalid address", "unknown address", "not our customer", "no account", "account disabled",
                    "account expired", "account is not local"}));
    // clang-format on
}

}  // namespace ovx
