#include "core/crypto/certificate_files.h"

#include <algorithm>
#include <ctime>

#include "core/crypto/openssl.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::string_view certificateEnding = ".crt";

std::string withoutEnding(std::string_view folder, std::string_view name) {
    return ensureTrailingBackslash(folder).append(name);
}

CertificatePtr readCertificate(std::string_view file) {
    constexpr std::size_t mostBytes = 1 << 20;
    return readCertificatePem(platform::readFile(file, mostBytes).value_or({}));
}

std::string commonNameOf(const X509_NAME* name) {
    const int place = X509_NAME_get_index_by_NID(name, NID_commonName, -1);
    if (place < 0) return {};
    const BioPtr text(BIO_new(BIO_s_mem()));
    const ASN1_STRING* value = X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, place));
    if (!text || ASN1_STRING_print_ex(text.get(), value, ASN1_STRFLGS_UTF8_CONVERT) < 0) return {};
    return std::string(truncateString(bioText(*text), 255));
}

std::string dateOf(const ASN1_TIME* time) {
    std::tm day{};
    if (ASN1_TIME_to_tm(time, &day) != 1) return {};
    return intToString(day.tm_year + 1900, 4) + "-" + intToString(day.tm_mon + 1, 2) + "-" +
           intToString(day.tm_mday, 2);
}

}  // namespace

std::vector<std::string> listCertificateNames(std::string_view folder) {
    std::vector<std::string> names;
    for (const auto& file : platform::listFolder(folder, platform::Entries::files).value_or({}))
        if (endsWithNoCase(file.name, certificateEnding))
            names.push_back(file.name.substr(0, file.name.size() - certificateEnding.size()));
    return names;
}

std::string findCertificateName(std::string_view folder, std::string_view name) {
    const std::vector<std::string> names = listCertificateNames(folder);
    auto found = std::ranges::find(names, name);
    if (found == names.end())
        found = std::ranges::find_if(names, [&](const std::string& listed) { return equalsNoCase(listed, name); });
    return found == names.end() ? std::string() : *found;
}

std::string getCertificatePath(std::string_view folder, std::string_view name) {
    return platform::findAnyCase(withoutEnding(folder, name).append(certificateEnding));
}

CertificateInfo readCertificateInfo(std::string_view file) {
    OpenSslErrorsEnd errorsEnd;
    const CertificatePtr certificate = readCertificate(file);
    if (!certificate) return {};
    return {commonNameOf(X509_get_issuer_name(certificate.get())), dateOf(X509_get0_notAfter(certificate.get()))};
}

std::string describeCertificate(std::string_view file) {
    OpenSslErrorsEnd errorsEnd;
    const CertificatePtr certificate = readCertificate(file);
    const BioPtr text(BIO_new(BIO_s_mem()));
    constexpr unsigned long namesInUTF8 = XN_FLAG_ONELINE & ~ASN1_STRFLGS_ESC_MSB;
    if (!certificate || !text || X509_print_ex(text.get(), certificate.get(), namesInUTF8, X509_FLAG_COMPAT) != 1)
        return {};
    return bioText(*text);
}

bool isCertificateHostName(std::string_view text) {
    return !text.empty() && text.find_first_of("<>~!@#$%^*\\/?,\r\n\t") == text.npos;
}
bool isCertificateText(std::string_view text) { return isCertificateHostName(text) && !containsText(text, "."); }

std::string withoutPrivateKeys(std::string_view pem) {
    std::string rest;
    for (bool inKey = false; !pem.empty();) {
        const std::string_view line = pem.substr(0, std::min(pem.find('\n'), pem.size() - 1) + 1);
        pem.remove_prefix(line.size());
        const bool isMarker = containsText(line, "PRIVATE KEY-----");
        if (isMarker) inKey = !containsText(line, "-----END");
        if (!isMarker && !inKey) rest += line;
    }
    return rest;
}

bool deleteCertificate(std::string_view folder, std::string_view name) {
    const bool deleted = platform::removeFile(getCertificatePath(folder, name));
    // Files in another spelling are those of a certificate in another spelling, where there is one.
    const bool hasTwin = !findCertificateName(folder, name).empty();
    for (const char* ending : {".key", ".csr"}) {
        const std::string file = withoutEnding(folder, name) + ending;
        (void)platform::removeFile(hasTwin ? file : platform::findAnyCase(file));
    }
    return deleted;
}

}  // namespace ovx
