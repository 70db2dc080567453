#include "message/dkim/dkim_signature.h"

#include <algorithm>
#include <limits>

#include "core/crypto/signatures.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

std::string withoutBlanks(std::string_view text) {
    std::string out(text);
    std::erase_if(out, isBlankOrLineEnd);
    return out;
}

// Hands over the tags of "name=value; name=value". A piece without "=" is both name and value.
template <class Take>
void eachTag(std::string_view list, Take take) {
    while (!list.empty()) {
        const std::string_view piece = list.substr(0, list.find(';'));
        const std::size_t equals = piece.find('=');
        take(withoutBlanks(piece.substr(0, equals)), equals == piece.npos ? piece : piece.substr(equals + 1));
        list.remove_prefix(std::min(piece.size() + 1, list.size()));
    }
}
template <class Record>
struct KnownTag {
    std::string_view name;
    std::string Record::*value;
};
template <class Record, std::size_t count>
void setTag(Record& record, const KnownTag<Record> (&known)[count], std::string_view name, std::string_view value) {
    for (const auto& tag : known)
        if (tag.name == name) record.*tag.value = withoutBlanks(value);
}

bool listHas(std::string_view list, std::string_view entry) {
    const auto entries = splitString(list, ':');
    return std::find(entries.begin(), entries.end(), entry) != entries.end();
}

std::string publicKeyPem(std::string_view base64) {
    std::string pem = "-----BEGIN PUBLIC KEY-----\n";
    for (; !base64.empty(); base64.remove_prefix(std::min<std::size_t>(base64.size(), 64)))
        pem.append(base64.substr(0, 64)).append("\n");
    return pem + "-----END PUBLIC KEY-----\n";
}

}  // namespace

std::optional<DigestType> dkimDigestType(std::string_view algorithm) {
    if (algorithm == "rsa-sha256" || algorithm == "ed25519-sha256") return DigestType::sha256;
    if (algorithm == "rsa-sha1") return DigestType::sha1;
    return {};
}

DKIMKeyRecord DKIMKeyRecord::parse(std::string_view text) {
    static constexpr KnownTag<DKIMKeyRecord> known[] = {
        {"v", &DKIMKeyRecord::version},  {"h", &DKIMKeyRecord::hashes}, {"k", &DKIMKeyRecord::keyType},
        {"s", &DKIMKeyRecord::services}, {"t", &DKIMKeyRecord::flags},  {"p", &DKIMKeyRecord::publicKey},
    };
    DKIMKeyRecord record;
    eachTag(text, [&](std::string_view name, std::string_view value) {
        setTag(record, known, name, value);
        record.hasPublicKey = record.hasPublicKey || name == "p";
    });
    return record;
}
bool DKIMKeyRecord::isValid() const {
    const bool knowsHash = hashes.empty() || listHas(hashes, "sha1") || listHas(hashes, "sha256");
    const bool isForMail = listHas(services, "*") || listHas(services, "email");
    return knowsHash && isForMail && (keyType == "rsa" || keyType == "ed25519") && hasPublicKey;
}
bool DKIMKeyRecord::isTesting() const { return listHas(flags, "y"); }
bool DKIMKeyRecord::allowsHash(std::string_view name) const { return hashes.empty() || listHas(hashes, name); }

DKIMSignatureTags DKIMSignatureTags::parse(std::string_view field) {
    using Tags = DKIMSignatureTags;
    static constexpr KnownTag<Tags> known[] = {
        {"v", &Tags::version},    {"a", &Tags::algorithm}, {"d", &Tags::domain},           {"s", &Tags::selector},
        {"h", &Tags::headerList}, {"bh", &Tags::bodyHash}, {"b", &Tags::signature},        {"l", &Tags::length},
        {"t", &Tags::time},       {"x", &Tags::expiry},    {"c", &Tags::canonicalization},
    };
    Tags tags;
    const std::size_t colon = std::min(field.find(':'), field.size());
    std::string_view signature = field.substr(colon, 0);
    eachTag(field.substr(std::min(colon + 1, field.size())), [&](std::string_view name, std::string_view value) {
        setTag(tags, known, name, value);
        if (name == "b") signature = value;
    });
    const auto begin = std::size_t(signature.data() - field.data());
    tags.unsignedField = std::string(field.substr(0, begin)).append(field.substr(begin + signature.size()));
    return tags;
}

DKIMForm DKIMSignatureTags::getHeaderForm() const {
    return canonicalization.substr(0, canonicalization.find('/')) == "relaxed" ? DKIMForm::relaxed : DKIMForm::simple;
}
DKIMForm DKIMSignatureTags::getBodyForm() const {
    return canonicalization.ends_with("/relaxed") ? DKIMForm::relaxed : DKIMForm::simple;
}
bool DKIMSignatureTags::isValid() const {
    const bool hasAll = !bodyHash.empty() && !domain.empty() && !selector.empty() && !signature.empty();
    const bool hasNumbers = isAllDigits(length) && isAllDigits(time) && isAllDigits(expiry);
    if (version != "1" || !dkimDigestType(algorithm) || !hasAll || !hasNumbers) return false;
    if (!time.empty() && !expiry.empty() && textToInt64(expiry) < textToInt64(time)) return false;
    // Else anybody can put another author above the mail (RFC 6376 5.4).
    return listContainsNoCase(getSignedFields(), "from");
}
std::vector<std::string> DKIMSignatureTags::getSignedFields() const { return splitString(headerList, ':'); }
std::string_view DKIMSignatureTags::getHashName() const {
    return std::string_view(algorithm).substr(algorithm.find('-') + 1);
}
std::uint64_t DKIMSignatureTags::getBodyLimit() const {
    return length.empty() ? std::numeric_limits<std::uint64_t>::max() : std::uint64_t(textToInt64(length));
}

bool DKIMSignatureTags::isSignatureOf(std::string_view hash, const DKIMKeyRecord& record) const {
    const std::string& key = record.publicKey;
    if (!algorithm.starts_with(record.keyType + "-")) return false;
    if (record.keyType == "rsa")
        return rsaVerify(getHashName() == "sha1" ? RsaDigest::sha1 : RsaDigest::sha256, hash, signature,
                         publicKeyPem(key));
    constexpr std::size_t rawKeyLength = 44;  // the key alone, as it is usually published, not the structure around it
    return ed25519Verify(hash, signature, key.size() == rawKeyLength ? key : publicKeyPem(key));
}

}  // namespace ovx
