#pragma once
#include <string>
#include <string_view>

#include "core/ip_address.h"
#include "core/text.h"
#include "message/address/email_address.h"
#include "message/email_envelope.h"
#include "net/dns_resolver.h"
#include "platform/wake_up.h"
namespace ovx {

// Finds out whether a client may send mail for the domain of its sender (RFC 7208). One object for one check.
class SPF {
public:
    // Records are looked up at `dnsServers` when `useGivenServers`, else at the machine's own name servers.
    // `receivingHost` is the name that the server greets with. `stop` ends the lookups.
    SPF(DNSResolver& resolver, bool useGivenServers, const ExtensionList& dnsServers, std::string_view receivingHost,
        const platform::WakeUp* stop = nullptr);

    SPFResult check(const IPAddress& client, std::string_view heloName, const EmailAddress& sender);

    const std::string& getDomain() const { return domain_; }  // that was asked
    // Why it failed, and what the domain says about that; it may say nothing.
    const std::string& getReason() const { return reason_; }
    const std::string& getExplanation() const { return explanation_; }

private:
    std::string domain_, reason_, explanation_;
};

}  // namespace ovx
