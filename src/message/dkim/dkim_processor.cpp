#include "message/dkim/dkim_processor.h"

#include <algorithm>
#include <chrono>
#include <limits>

#include "core/crypto/signatures.h"
#include "core/logs/logging.h"
#include "core/text/strings.h"
#include "message/dkim/dkim_message.h"
#include "message/dkim/dkim_signature.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::string_view fieldName = "DKIM-Signature";
constexpr std::size_t mostSignatures = 10;  // each costs a lookup and a calculation

DKIMResult resultOf(DKIMResult::Code code, const DKIMSignatureTags& tags = {}) {
    return {code, tags.selector, tags.domain};
}

}  // namespace

std::string getDKIMKeyFilePath(std::string_view domain) {
    return platform::findAnyCase("config\\dkim\\" + std::string(domain) + ".pem");
}

// --- Checking.

// A signature and what the message says to it.
struct DKIMProcessor::Check {
    std::string_view field;
    DKIMSignatureTags tags;
    std::string bodyHash, headerHash;

    DKIMResult::Code against(const DKIMKeyRecord& record) const {
        if (!record.isValid()) return DKIMResult::invalidKeyRecord;
        const DKIMResult::Code code = compare(record);
        return record.isTesting() && code != DKIMResult::valid ? DKIMResult::testing : code;
    }

private:
    DKIMResult::Code compare(const DKIMKeyRecord& record) const {
        if (!record.allowsHash(tags.getHashName())) return DKIMResult::tagsDoNotFit;
        if (bodyHash != tags.bodyHash) return DKIMResult::wrongBodyHash;
        return tags.isSignatureOf(headerHash, record) ? DKIMResult::valid : DKIMResult::wrongSignature;
    }
};

DKIMResult DKIMProcessor::verifyEmail(std::string_view mailPath) {
    DKIMMessage message;
    if (!message.open(mailPath)) return resultOf(DKIMResult::fileNotOpened);

    std::vector<Check> checks;
    std::vector<DKIMBodyHash> hashes;
    for (const std::string_view field : message.getFields(fieldName)) {
        if (checks.size() == mostSignatures) break;
        const Check& check = checks.emplace_back(Check{field, DKIMSignatureTags::parse(field), {}, {}});
        // An unusable signature gets a hash too, so that both lists have the same places.
        hashes.emplace_back(check.tags.getBodyForm(), dkimDigestType(check.tags.algorithm).value_or(DigestType::sha256),
                            check.tags.getBodyLimit());
    }
    if (checks.empty()) return resultOf(DKIMResult::noSignature);
    if (!message.hashBody(hashes)) return resultOf(DKIMResult::fileNotOpened);
    for (std::size_t i = 0; i < checks.size(); ++i) checks[i].bodyHash = hashes[i].finish();

    DKIMResult best;
    for (Check& check : checks) {
        DKIMResult result = verifySignature(check, message);
        if (result.code > best.code) best = std::move(result);
        if (best.code == DKIMResult::valid) break;
    }
    return best;
}

DKIMResult DKIMProcessor::verifySignature(Check& check, const DKIMMessage& message) {
    const DKIMSignatureTags& tags = check.tags;
    if (!tags.isValid()) return resultOf(DKIMResult::invalidSignatureField, tags);
    const auto records = lookUpKeys(tags);
    if (!records) return resultOf(DKIMResult::noDNSServer, tags);
    check.headerHash = digest(*dkimDigestType(tags.algorithm),
                              message.getSignedText(tags.getSignedFields(), tags.getHeaderForm(), check.field) +
                                  canonicalField(tags.unsignedField, tags.getHeaderForm()));
    DKIMResult::Code best = records->empty() ? DKIMResult::noKeyRecord : DKIMResult::notChecked;
    for (const DKIMKeyRecord& record : *records) best = std::max(best, check.against(record));
    return resultOf(best, tags);
}

std::optional<std::vector<DKIMKeyRecord>> DKIMProcessor::lookUpKeys(const DKIMSignatureTags& tags) {
    const std::string name = tags.selector + "._domainkey." + tags.domain;
    bool isAnswered = false;
    for (const std::string& server : useGivenServers_ ? dnsServers_.items() : resolver_.getDetectedNameServers()) {
        const DNSAnswer answer = resolver_.queryTXT(name, server, {.stop = stop_});
        isAnswered = isAnswered || answer.outcome != DNSAnswer::Outcome::failed;
        if (answer.texts.empty()) continue;
        std::vector<DKIMKeyRecord> records;
        for (const std::string& text : answer.texts)
            if (auto record = DKIMKeyRecord::parse(text); record.version == "DKIM1")
                records.push_back(std::move(record));
        return records;
    }
    // Silence says nothing about the key.
    return isAnswered ? std::optional(std::vector<DKIMKeyRecord>()) : std::nullopt;
}

// --- Signing.

std::optional<std::string> DKIMProcessor::createSignatureHeader(std::string_view mailPath, const Signing& signing) {
    const auto type = dkimDigestType(signing.algorithm);
    const DKIMForm form = signing.canonicalization == "relaxed" ? DKIMForm::relaxed : DKIMForm::simple;
    DKIMMessage message(DKIMMessage::Text::asItLeaves);
    if (!type || !message.open(mailPath)) return {};
    std::vector<DKIMBodyHash> bodyHash;
    bodyHash.emplace_back(form, *type, std::numeric_limits<std::uint64_t>::max());
    if (!message.hashBody(bodyHash)) return {};

    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(now).count();
    const auto clean = withoutLineBreaks;
    std::string field = std::string(fieldName) + ": v=1; a=" + clean(signing.algorithm);
    field += "; c=" + clean(signing.canonicalization) + "/" + clean(signing.canonicalization);
    field += "; d=" + clean(signing.domain) + "; s=" + clean(signing.selector) + "; t=" + intToString(seconds);
    field += ";\r\n\th=" + clean(signing.headerList) + ";\r\n\tbh=" + bodyHash.front().finish() + ";\r\n\tb=";

    const std::string text =
        message.getSignedText(splitString(signing.headerList, ':'), form) + canonicalField(field, form);
    const std::string hash = digest(*type, text);
    const auto signature =
        signing.algorithm == "ed25519-sha256"
            ? ed25519Sign(hash, signing.privateKey)
            : rsaSign(*type == DigestType::sha1 ? RsaDigest::sha1 : RsaDigest::sha256, hash, signing.privateKey);
    if (!signature) return {};
    return field + *signature;
}

std::string DKIMProcessor::signEmail(const Email& email, std::string_view selector, std::string_view domain,
                                     std::string& headerField) {
    const auto key = platform::readFile(getDKIMKeyFilePath(domain));
    if (!key) return withCause("Failed to load DKIM private key file", key.isAbsent() ? "" : key.cause().text());
    auto field =
        createSignatureHeader(email.getTempFilePath(), {.selector = selector, .domain = domain, .privateKey = *key});
    if (!field) return "Failed to sign with DKIM private key";
    headerField = std::move(*field);
    return {};
}

}  // namespace ovx
