#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/text/extension_list.h"
#include "message/dkim/dkim_result.h"
#include "message/email.h"
#include "net/dns/dns_resolver.h"
#include "platform/wake_up.h"
namespace ovx {
class DKIMMessage;
struct DKIMSignatureTags;
struct DKIMKeyRecord;

// "config\dkim\DOMAIN.pem", the private key that signs a domain's mail, in the letter case of the disk.
std::string getDKIMKeyFilePath(std::string_view domain);

// Signs messages for a domain, and checks the signatures of those that come in (RFC 6376, RFC 8463). The message is
// read once, whatever its size.
class DKIMProcessor {
public:
    // Keys are looked up at `dnsServers` when `useGivenServers`, else at the machine's own name servers. `stop` ends a
    // lookup.
    DKIMProcessor(DNSResolver& resolver, bool useGivenServers, const ExtensionList& dnsServers,
                  const platform::WakeUp* stop = nullptr)
        : resolver_(resolver), useGivenServers_(useGivenServers), dnsServers_(dnsServers), stop_(stop) {}

    // What the check of a message file came to: the best of its signatures counts.
    DKIMResult verifyEmail(std::string_view mailPath);

    // Signs the message with the domain's key: gives the header field that belongs in front of it. Answers an error
    // text, empty when it worked.
    [[nodiscard]] static std::string signEmail(const Email& email, std::string_view selector, std::string_view domain,
                                               std::string& headerField);

    struct Signing {
        std::string_view selector, domain;
        std::string_view privateKey;                    // PEM, or the Base64 text of a raw Ed25519 key
        std::string_view algorithm = "rsa-sha256";      // or "rsa-sha1", "ed25519-sha256"
        std::string_view canonicalization = "relaxed";  // or "simple"; of header and body
        // A name stands as often as it is signed: once more than the field occurs, and nobody can add another (RFC 6376
        // 8.15).
        std::string_view headerList = "from:to:cc:reply-to:subject:date:message-id:mime-version:from:to:subject";
    };
    // The whole field for a message file, folded, without its last line end. Nothing when the file cannot be read or
    // the key does not fit.
    static std::optional<std::string> createSignatureHeader(std::string_view mailPath, const Signing& signing);

private:
    struct Check;
    DKIMResult verifySignature(Check& check, const DKIMMessage& message);
    // Nothing when no server answers.
    std::optional<std::vector<DKIMKeyRecord>> lookUpKeys(const DKIMSignatureTags& tags);

    DNSResolver& resolver_;
    const bool useGivenServers_;
    const ExtensionList dnsServers_;
    const platform::WakeUp* const stop_;
};

}  // namespace ovx
