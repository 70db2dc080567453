#include "core/crypto/certificates.h"

#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <mutex>
#include <vector>

#include "core/crypto/openssl.h"
#include "core/files/paths.h"
#include "core/ip_address.h"
#include "core/logs/logging.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "platform/joint_replacement.h"

namespace ovx {
namespace {

using RequestPtr = std::unique_ptr<X509_REQ, OpenSslDeleter<X509_REQ_free>>;
using NamePtr = std::unique_ptr<X509_NAME, OpenSslDeleter<X509_NAME_free>>;
using NamesPtr = std::unique_ptr<GENERAL_NAMES, OpenSslDeleter<GENERAL_NAMES_free>>;
using ContextPtr = std::unique_ptr<SSL_CTX, OpenSslDeleter<SSL_CTX_free>>;

constexpr std::string_view noError;

struct NewFile {
    std::string path, content;
    std::string_view error;  // when it cannot be written
};

// Puts all files in their places, or leaves every old one as it was. They lie in one folder.
std::string installTogether(const std::vector<NewFile>& files) {
    static std::mutex oneAtATime;
    const std::scoped_lock hold(oneAtATime);
    platform::JointReplacement change(getFolderPart(files.front().path));
    for (const NewFile& file : files) {
        const std::string path = platform::findAnyCase(file.path);  // no twin in other letter case
        if (const auto added = change.add(getFileNamePart(path), file.content); !added)
            return withCause(file.error, added.cause());
    }
    const platform::Done placed = change.takePlace();
    return placed ? std::string() : withCause(files.front().error, placed.cause());
}

template <class Write>
std::string pemOf(Write write) {
    const BioPtr memory(BIO_new(BIO_s_mem()));
    return memory && write(memory.get()) == 1 ? bioText(*memory) : std::string();
}

std::string_view makeRsaKey(int bits, KeyPtr& key, std::string& pem) {
    key.reset(bits > 0 ? EVP_RSA_gen(unsigned(bits)) : nullptr);
    if (!key) return "Private Key generation failed.";
    pem = pemOf([&](BIO* out) {
        return PEM_write_bio_PrivateKey_traditional(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    });
    return pem.empty() ? "Private Key could not be written to file." : noError;
}

std::string_view fillName(X509_NAME* name, const SSLCertificateControl::Subject& s) {
    const struct {
        int id;
        const std::string& text;
        std::string_view error;
    } attributes[] = {
        {NID_countryName, s.country, "Certificate country attribute could not be set."},
        {NID_stateOrProvinceName, s.state, "Certificate state/province attribute could not be set."},
        {NID_localityName, s.city, "Certificate city/town attribute could not be set."},
        {NID_pkcs9_emailAddress, s.email, "Certificate email address attribute could not be set."},
        {NID_organizationName, s.organisation, "Certificate organisation attribute could not be set."},
        {NID_organizationalUnitName, s.department, "Certificate department attribute could not be set."},
        {NID_commonName, s.commonName, "Certificate common name attribute could not be set."},
    };
    for (const auto& [id, text, error] : attributes) {
        const std::string value(truncateString(text, 99));
        const auto* bytes = reinterpret_cast<const unsigned char*>(value.data());
        if (!value.empty() && X509_NAME_add_entry_by_NID(name, id, MBSTRING_UTF8, bytes, int(value.size()), -1, 0) != 1)
            return error;
    }
    return noError;
}

// The name or address that clients compare with the one they connected to; they no longer look at the common name.
bool addAlternativeName(X509* certificate, const std::string& commonName) {
    if (commonName.empty() || containsNonAscii(commonName)) return true;
    const IPAddress address(commonName);
    const NamesPtr names(sk_GENERAL_NAME_new_null());
    GENERAL_NAME* name = GENERAL_NAME_new();
    if (!names || !name || sk_GENERAL_NAME_push(names.get(), name) == 0) return false;
    ASN1_STRING* text = address.isZero() ? ASN1_IA5STRING_new() : ASN1_OCTET_STRING_new();
    GENERAL_NAME_set0_value(name, address.isZero() ? GEN_DNS : GEN_IPADD, text);
    const bool set = address.isZero() ? ASN1_STRING_set(text, commonName.data(), int(commonName.size()))
                                      : ASN1_STRING_set(text, address.rawBytes(), address.isIPv4() ? 4 : 16);
    return set && X509_add1_ext_i2d(certificate, NID_subject_alt_name, names.get(), 0, X509V3_ADD_DEFAULT) == 1;
}

bool setRandomSerial(X509* certificate) {
    unsigned char bytes[16];
    if (RAND_bytes(bytes, sizeof bytes) != 1) return false;
    bytes[0] = (bytes[0] & 0x7F) | 0x40;  // positive, and as long as all others
    const std::unique_ptr<BIGNUM, OpenSslDeleter<BN_free>> number(BN_bin2bn(bytes, sizeof bytes, nullptr));
    return number && BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate));
}

std::string_view makeRequest(EVP_PKEY* key, const X509_NAME* name, std::string& pem) {
    const RequestPtr request(X509_REQ_new());
    if (!request) return "Certificate Signing Request failed to initialise.";
    if (X509_REQ_set_pubkey(request.get(), key) != 1) return "Certificate Signing Request public key could not be set.";
    if (X509_REQ_set_subject_name(request.get(), name) != 1)
        return "Certificate Signing Request subject name could not be set.";
    if (X509_REQ_sign(request.get(), key, EVP_sha256()) <= 0)
        return "Certificate Signing Request public key creation failed.";
    pem = pemOf([&](BIO* out) { return PEM_write_bio_X509_REQ(out, request.get()); });
    return pem.empty() ? "Certificate Signing Request could not be written to file." : noError;
}

std::string_view makeSelfSigned(EVP_PKEY* key, const X509_NAME* name, const std::string& commonName, int days,
                                std::string& pem) {
    const CertificatePtr certificate(X509_new());
    X509* c = certificate.get();
    if (!c) return "Certificate failed to initialise.";
    if (X509_set_version(c, X509_VERSION_3) != 1) return "Certificate version could not be set.";
    if (!X509_gmtime_adj(X509_getm_notBefore(c), 0)) return "Certificate start date could not be set.";
    if (!X509_time_adj_ex(X509_getm_notAfter(c), days, 0, nullptr)) return "Certificate expiry date could not be set.";
    if (!setRandomSerial(c)) return "Certificate serial number could not be set.";
    if (X509_set_pubkey(c, key) != 1) return "Certificate public key could not be set.";
    if (X509_set_subject_name(c, name) != 1 || !addAlternativeName(c, commonName))
        return "Certificate subject name could not be set.";
    if (X509_set_issuer_name(c, name) != 1) return "Certificate issuer name could not be set.";
    if (X509_sign(c, key, EVP_sha256()) <= 0) return "Certificate self-signing failed.";
    pem = pemOf([&](BIO* out) { return PEM_write_bio_X509(out, c); });
    return pem.empty() ? "Certificate could not be written to file." : noError;
}

// Adds the request and the certificate to the files that are to be written.
std::string_view makeCertificateFiles(EVP_PKEY* key, const std::string& base,
                                      const SSLCertificateControl::Subject& subject, int days,
                                      std::vector<NewFile>& files) {
    const NamePtr name(X509_NAME_new());
    if (!name) return "Certificate Signing Request subject name could not be retrieved.";
    std::string_view error = fillName(name.get(), subject);
    std::string request, certificate;
    if (error.empty()) error = makeRequest(key, name.get(), request);
    if (error.empty()) error = makeSelfSigned(key, name.get(), subject.commonName, days, certificate);
    if (!error.empty()) return error;
    files.push_back({base + ".csr", request, "Certificate Signing Request output file could not be set."});
    files.push_back({base + ".crt", certificate, "Certificate output file could not be set."});
    return noError;
}

std::string basePath(std::string_view folder, std::string_view name) {
    return ensureTrailingBackslash(folder).append(name);
}

// Whether a TLS service can use the two together.
std::string_view checkPair(X509* certificate, EVP_PKEY* key) {
    const ContextPtr context(SSL_CTX_new(TLS_server_method()));
    if (!context) return "Failed to initialise SSL context.";
    if (SSL_CTX_use_certificate(context.get(), certificate) != 1)
        return "Certificate check failed, invalid file format.";
    if (X509_check_private_key(certificate, key) != 1) return "Certificate does not match Private Key.";
    if (SSL_CTX_use_PrivateKey(context.get(), key) != 1) return "Private Key check failed, invalid file format.";
    return noError;
}

}  // namespace

std::string SSLCertificateControl::generateRsaKey(std::string_view name, std::string_view folder,
                                                  std::string_view extension, int bits) {
    OpenSslErrorsEnd errorsEnd;
    KeyPtr key;
    std::string pem;
    if (const auto error = makeRsaKey(bits, key, pem); !error.empty()) return std::string(error);
    const std::string path = basePath(folder, name).append(extension);
    return installTogether({{path, pem, "Private Key output file could not be set."}});
}

std::string SSLCertificateControl::createCertificate(std::string_view name, std::string_view folder,
                                                     std::string_view keyExtension, const Subject& subject, int days) {
    OpenSslErrorsEnd errorsEnd;
    const std::string base = basePath(folder, name);
    const auto pem = platform::readFile(std::string(base).append(keyExtension));
    if (!pem) return withCause("Certificate key input file could not be set.", pem.cause());
    const KeyPtr key = readPrivateKeyPem(*pem);
    if (!key) return "Certificate could not retrieve generated private key.";
    std::vector<NewFile> files;
    const std::string_view error = makeCertificateFiles(key.get(), base, subject, days, files);
    return error.empty() ? installTogether(files) : std::string(error);
}

std::string SSLCertificateControl::createKeyAndCertificate(std::string_view name, std::string_view folder,
                                                           const Subject& subject, int days, int keyBits) {
    OpenSslErrorsEnd errorsEnd;
    const std::string base = basePath(folder, name);
    KeyPtr key;
    std::string pem;
    std::vector<NewFile> files;
    std::string_view error = makeRsaKey(keyBits, key, pem);
    if (error.empty()) error = makeCertificateFiles(key.get(), base, subject, days, files);
    files.push_back({base + ".key", pem, "Private Key output file could not be set."});
    return error.empty() ? installTogether(files) : std::string(error);
}

std::string SSLCertificateControl::importCertificate(std::string_view certificateFile, std::string_view keyFile,
                                                     std::string_view target, bool overwrite) {
    OpenSslErrorsEnd errorsEnd;
    const auto certificatePem = platform::readFile(certificateFile);
    if (!certificatePem) return withCause("Certificate input file could not be set.", certificatePem.cause());
    const CertificatePtr certificate = readCertificatePem(*certificatePem);
    if (!certificate) return "Failed to load in Certificate.";

    const auto keyPem = platform::readFile(keyFile);
    if (!keyPem) return withCause("Private Key input file could not be set.", keyPem.cause());
    bool encrypted = containsTextNoCase(*keyPem, "DEK-Info:");
    const KeyPtr key = encrypted ? nullptr : readPrivateKeyPem(*keyPem, &encrypted);
    if (encrypted) return "Failed to load in Private Key, encrypted format used.";
    if (!key) return "Failed to load in Private Key.";
    if (const auto error = checkPair(certificate.get(), key.get()); !error.empty()) return std::string(error);

    constexpr std::string_view extension = ".crt";
    if (!endsWithNoCase(target, extension) || (!overwrite && !platform::fileIsAbsent(target)))
        return "Certificate output file could not be set.";
    const std::string plainKey = pemOf(
        [&](BIO* out) { return PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr); });
    if (plainKey.empty()) return "Private Key could not be written to file.";
    const std::string keyTarget = std::string(target.substr(0, target.size() - extension.size())) + ".key";
    return installTogether({{keyTarget, plainKey, "Private Key output file could not be set."},
                            {std::string(target), *certificatePem, "Certificate output file could not be set."}});
}

}  // namespace ovx
