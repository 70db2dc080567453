#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/crypto/digests.h"
#include "message/dkim/dkim_canonical.h"
namespace ovx {

// What the two sides of a signature say: the DKIM-Signature field of a message, and the key record of its domain.

// RFC 6376 3.6.1
struct DKIMKeyRecord {
    std::string version = "DKIM1", hashes, keyType = "rsa", services = "*", flags;
    std::string publicKey;  // Base64; empty when the key was taken back
    bool hasPublicKey = false;

    static DKIMKeyRecord parse(std::string_view text);
    bool isValid() const;
    bool isTesting() const;
    bool allowsHash(std::string_view name) const;  // "sha256"
};

// Each text is the value of the tag that RFC 6376 3.5 has for it, without any blanks.
struct DKIMSignatureTags {
    std::string version, algorithm, domain, selector, headerList, bodyHash, signature, length, time, expiry,
        canonicalization;
    std::string unsignedField;  // the whole field without the value of its signature, which cannot sign itself

    static DKIMSignatureTags parse(std::string_view field);
    bool isValid() const;  // one whose time is over too: mail may have waited on its way (RFC 6376 3.5, "x=")
    std::vector<std::string> getSignedFields() const;
    DKIMForm getHeaderForm() const;
    DKIMForm getBodyForm() const;
    std::string_view getHashName() const;  // of the algorithm
    std::uint64_t getBodyLimit() const;
    // Whether the record's key signed the header that has this hash.
    bool isSignatureOf(std::string_view hash, const DKIMKeyRecord& record) const;
};

// Nothing for an algorithm that is none of the three. SHA-1 counts in spite of RFC 8301 3.1: a signature lets nobody
// in, and old senders would get their mail marked.
std::optional<DigestType> dkimDigestType(std::string_view algorithm);

}  // namespace ovx
