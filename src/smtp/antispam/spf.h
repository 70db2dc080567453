#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "core/ip_address.h"
#include "core/text/extension_list.h"
#include "message/email_envelope.h"
#include "net/dns/dns_resolver.h"
#include "platform/wake_up.h"
#include "smtp/antispam/spf_record.h"
namespace ovx {

// Finds out whether a client may send mail for the domain of its sender (RFC 7208). One object for one check. Small
// mistakes in a policy are meant to pass, where the standard asks for an error: that would refuse all of a domain's
// mail.
class SPF {
public:
    // Records are looked up at `dnsServers` when `useGivenServers`, else at the machine's own name servers.
    // `receivingHost` is the name that the server greets with. `stop` ends the lookups.
    SPF(DNSResolver& resolver, bool useGivenServers, const ExtensionList& dnsServers, std::string_view receivingHost,
        const platform::WakeUp* stop = nullptr);

    // Without a sender the client's own name counts (RFC 7208 2.4). However slow name servers are, no lookup begins
    // after `longestCheck`: what is open by then is a temporary error (4.6.4).
    static constexpr std::chrono::seconds longestCheck{20};
    SPFResult check(const IPAddress& client, std::string_view heloName, const EmailAddress& sender);

    const std::string& getDomain() const { return domain_; }  // that was asked
    // Why it failed, and what the domain says about that; it may say nothing.
    const std::string& getReason() const { return reason_; }
    const std::string& getExplanation() const { return explanation_; }

private:
    using Query = DNSAnswer (DNSResolver::*)(std::string_view, std::string_view, const DNSOptions&);

    bool hasDomain(const EmailAddress& sender);
    // `domain` is the one whose record is followed: includes and redirections lead to others.
    SPFResult checkHost(const std::string& domain);
    SPFResult evaluate(const SPFRecord& record, const std::string& domain);
    std::optional<SPFResult> evaluate(const SPFTerm& term, const std::string& domain);  // nothing: it does not match
    SPFResult fail(std::string_view reason);
    void explain(const SPFRecord& record, const std::string& domain);

    enum class Found { no, yes, unknown, tooMany };  // unknown: a lookup failed for the moment
    Found findClient(const std::string& host, int ip4Prefix = 32, int ip6Prefix = 128);
    Found findClientAsMX(const std::string& domain, const SPFTerm& term);
    Found findAnyAddress(const std::string& host);
    bool isNamedUnder(const std::string& domain);

    enum class Use { domain, explanation };
    std::string expand(std::string_view text, const std::string& domain, Use use);
    std::optional<std::string> valueOf(char macro, const std::string& domain, Use use);

    bool mayAsk();
    DNSAnswer ask(Query query, std::string_view name);
    std::optional<std::vector<IPAddress>> lookUp(IPLookupMode mode, const std::string& host);  // nothing: it failed
    const std::string& clientName();

    DNSResolver& resolver_;
    std::vector<std::string> servers_;  // those that gave no answer stand last
    const std::string receivingHost_;
    const platform::WakeUp* const stop_;

    IPAddress client_;
    EmailAddress sender_;
    std::optional<std::string> clientName_;  // once it was looked up; empty when there is none
    std::string heloName_, domain_, reason_, explanation_;
    unsigned lookups_ = 0, openIncludes_ = 0;
    std::chrono::milliseconds end_{0};
    bool isCutShort_ = false;  // a lookup was left out
};

}  // namespace ovx
