#include "message/dkim/dkim_keys.h"

#include "address/address_rules.h"
#include "core/crypto/certificates.h"
#include "core/crypto/signatures.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "message/dkim/dkim_processor.h"
#include "platform/files.h"
namespace ovx {

std::string DKIMKeys::getPublicKey(std::string_view domain) {
    if (!isValidMailDomain(domain)) return {};
    const std::string file = getDKIMKeyFilePath(domain);
    const auto written = platform::lastWriteTime(file);
    const auto size = platform::getFileSize(file);
    if (!written || !size) return {};

    std::scoped_lock hold(lock_);
    Known& known = known_[file];
    if (known.publicKey.empty() || known.written != *written || known.size != *size) {
        std::string error;
        known = {*written, *size, getRsaPublicKeyText(file, error).value_or("")};
    }
    return known.publicKey;
}

bool DKIMKeys::hasKeyFile(std::string_view domain) {
    return isValidMailDomain(domain) && platform::fileExists(getDKIMKeyFilePath(domain));
}

DKIMKeys::Generated DKIMKeys::generate(std::string_view domain) {
    constexpr int keyBits = 2048;
    if (domain.empty()) return {{}, "no domain supplied"};
    if (!isValidMailDomain(domain)) return {{}, "invalid domain '" + std::string(domain) + "'"};
    const std::string file = getDKIMKeyFilePath(domain);
    (void)createFolderPath(getFolderPart(file));  // or writing the key fails
    Generated made{{}, SSLCertificateControl::generateRsaKey(getFileNamePart(file), getFolderPart(file), {}, keyBits)};
    made.isWritten = made.error.empty();
    if (made.isWritten) made.publicKey = getRsaPublicKeyText(file, made.error).value_or("");
    return made;
}

std::string makeDKIMRecordName(std::string_view selector, std::string_view domain) {
    return std::string(selector).append("._domainkey.").append(domain);
}
std::string makeDKIMRecordText(std::string_view publicKey) { return "v=DKIM1; k=rsa; p=" + std::string(publicKey); }

}  // namespace ovx
