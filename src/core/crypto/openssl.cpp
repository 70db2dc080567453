#include "core/crypto/openssl.h"

#include <openssl/err.h>
#include <openssl/pem.h>

namespace ovx {

OpenSslErrorsEnd::~OpenSslErrorsEnd() { ERR_clear_error(); }

int refusePassPhrase(char*, int, int, void* asked) {
    if (asked) *static_cast<bool*>(asked) = true;
    return -1;
}

BioPtr readingBio(std::string_view bytes) { return BioPtr(BIO_new_mem_buf(bytes.data(), int(bytes.size()))); }
std::string bioText(BIO& memory) {
    char* data = nullptr;
    const long size = BIO_get_mem_data(&memory, &data);
    return size > 0 ? std::string(data, std::size_t(size)) : std::string();
}

KeyPtr readPrivateKeyPem(std::string_view pem, bool* encrypted) {
    OpenSslErrorsEnd errorsEnd;
    return KeyPtr(PEM_read_bio_PrivateKey(readingBio(pem).get(), nullptr, refusePassPhrase, encrypted));
}
KeyPtr readPublicKeyPem(std::string_view pem) {
    OpenSslErrorsEnd errorsEnd;
    return KeyPtr(PEM_read_bio_PUBKEY(readingBio(pem).get(), nullptr, refusePassPhrase, nullptr));
}
CertificatePtr readCertificatePem(std::string_view pem) {
    OpenSslErrorsEnd errorsEnd;
    return CertificatePtr(PEM_read_bio_X509(readingBio(pem).get(), nullptr, refusePassPhrase, nullptr));
}

}  // namespace ovx
