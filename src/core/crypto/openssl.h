#pragma once
#include <openssl/bio.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <memory>
#include <string>
#include <string_view>

// What everybody needs who calls OpenSSL: owners for its objects and the safe way to read a key.
namespace ovx {

template <auto free>
struct OpenSslDeleter {
    template <class T>
    void operator()(T* object) const {
        free(object);
    }
};
using BioPtr = std::unique_ptr<BIO, OpenSslDeleter<BIO_free_all>>;
using KeyPtr = std::unique_ptr<EVP_PKEY, OpenSslDeleter<EVP_PKEY_free>>;
using KeyContextPtr = std::unique_ptr<EVP_PKEY_CTX, OpenSslDeleter<EVP_PKEY_CTX_free>>;
using DigestContextPtr = std::unique_ptr<EVP_MD_CTX, OpenSslDeleter<EVP_MD_CTX_free>>;
using CertificatePtr = std::unique_ptr<X509, OpenSslDeleter<X509_free>>;

// A failed call leaves its errors with the thread, where the next TLS connection would take them for its own.
struct OpenSslErrorsEnd {
    ~OpenSslErrorsEnd();
};

// For every call of the library that may meet an encrypted key: without it the library asks for a pass phrase on the
// terminal and waits. `asked` may point to a bool that becomes true.
int refusePassPhrase(char* buffer, int size, int writing, void* asked);

// Texts as the library takes them.
inline const unsigned char* bytesOf(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
inline unsigned char* bytesOf(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

BioPtr readingBio(std::string_view bytes);  // looks into the bytes
std::string bioText(BIO& memory);

// Null when the text holds no such key. `encrypted`, if given, tells that a pass phrase was wanted.
KeyPtr readPrivateKeyPem(std::string_view pem, bool* encrypted = nullptr);
KeyPtr readPublicKeyPem(std::string_view pem);
CertificatePtr readCertificatePem(std::string_view pem);

}  // namespace ovx
