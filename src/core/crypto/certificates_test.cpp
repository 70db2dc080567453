#include "core/crypto/certificates.h"

#include <gmock/gmock.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

#include <filesystem>
#include <thread>

#include "core/crypto/certificate_files.h"
#include "core/crypto/openssl.h"
#include "core/crypto/signatures.h"
#include "core/jobs/program_start.h"
#include "platform/files.h"
#include "testing/test_folder.h"

namespace ovx {
namespace {

using testing::StartsWith;

class Certificates : public testing::Test {
protected:
    void SetUp() override {
        const auto name = platform::makeTemporaryFile(testing::TempDir(), "certs");
        ASSERT_TRUE(name && platform::removeFile(*name) && platform::makeFolder(*name));
        folder_ = *name;
    }
    void TearDown() override {
        for (const std::string& name : platform::listNames(folder_).value_or(std::vector<std::string>()))
            (void)platform::removeFile(path(name));
        (void)platform::removeFolder(folder_);
    }
    std::string path(const std::string& name) const { return folder_ + "\\" + name; }
    std::string content(const std::string& name) const { return platform::readFile(path(name)).value_or("missing"); }
    std::string create(const std::string& name, const std::string& commonName, int days = 365, int bits = 2048) const {
        return SSLCertificateControl::createKeyAndCertificate(name, folder_,
                                                              {.commonName = commonName,
                                                               .department = "",
                                                               .organisation = "Caf\xC3\xA9",
                                                               .email = "me@example.com",
                                                               .city = "Bern",
                                                               .state = "BE",
                                                               .country = "CH"},
                                                              days, bits);
    }
    // As a client does that trusts exactly this certificate.
    static bool isTrusted(X509* certificate) {
        const std::unique_ptr<X509_STORE, OpenSslDeleter<X509_STORE_free>> store(X509_STORE_new());
        const std::unique_ptr<X509_STORE_CTX, OpenSslDeleter<X509_STORE_CTX_free>> context(X509_STORE_CTX_new());
        X509_STORE_add_cert(store.get(), certificate);
        X509_STORE_CTX_init(context.get(), store.get(), certificate, nullptr);
        X509_STORE_CTX_set_purpose(context.get(), X509_PURPOSE_SSL_SERVER);
        return X509_verify_cert(context.get()) == 1;
    }

    std::string folder_;
};

TEST_F(Certificates, AreMadeWhileTheServerRemakesItsFolders) {
    const TestFolder program;
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(platform::nativePath(program.path()));
    ASSERT_TRUE(createDataFolders());
    folder_ = certificateFolder;
    {
        const std::jthread server([](const std::stop_token& stop) {
            while (!stop.stop_requested()) (void)createDataFolders();
        });
        for (int i = 0; i < 20; ++i) EXPECT_EQ(create("mail", "mail.example.com", 365, 1024), "");
    }
    std::filesystem::current_path(before);
}

TEST_F(Certificates, AreAcceptedByClientsThatTrustThem) {
    ASSERT_EQ(create("mail", "mail.example.com"), "");
    const CertificatePtr certificate = readCertificatePem(content("mail.crt"));
    ASSERT_TRUE(certificate);
    EXPECT_TRUE(isTrusted(certificate.get()));
    EXPECT_EQ(X509_check_host(certificate.get(), "mail.example.com", 0, X509_CHECK_FLAG_NEVER_CHECK_SUBJECT, nullptr),
              1);
    EXPECT_EQ(X509_check_host(certificate.get(), "example.com", 0, 0, nullptr), 0);
    int days = 0, seconds = 0;
    ASN1_TIME_diff(&days, &seconds, X509_get0_notBefore(certificate.get()), X509_get0_notAfter(certificate.get()));
    EXPECT_EQ(days, 365);
    const BioPtr text(BIO_new(BIO_s_mem()));
    X509_NAME_print_ex(text.get(), X509_get_subject_name(certificate.get()), 0,
                       XN_FLAG_ONELINE & ~ASN1_STRFLGS_ESC_MSB);
    EXPECT_EQ(bioText(*text),
              "C = CH, ST = BE, L = Bern, emailAddress = me@example.com, O = Caf\xC3\xA9, CN = mail.example.com");
    EXPECT_THAT(content("mail.key"), StartsWith("-----BEGIN RSA PRIVATE KEY-----"));
    EXPECT_THAT(content("mail.csr"), StartsWith("-----BEGIN CERTIFICATE REQUEST-----"));

    ASSERT_EQ(create("address", "192.0.2.7"), "");
    const CertificatePtr other = readCertificatePem(content("address.crt"));
    EXPECT_EQ(X509_check_ip_asc(other.get(), "192.0.2.7", 0), 1);
    EXPECT_NE(ASN1_INTEGER_cmp(X509_get0_serialNumber(certificate.get()), X509_get0_serialNumber(other.get())), 0);
}

TEST_F(Certificates, KeepTheOldOnesWhenNewOnesFail) {
    ASSERT_EQ(create("mail", "mail.example.com"), "");
    const std::string key = content("mail.key"), certificate = content("mail.crt");
    EXPECT_EQ(create("mail", std::string(70, 'x')), "Certificate common name attribute could not be set.");
    EXPECT_EQ(create("mail", "mail.example.com", 365, 1), "Private Key generation failed.");
    ASSERT_TRUE(platform::makeFolder(path("mail.key.next")));  // nothing can be written there
    EXPECT_EQ(create("mail", "mail.example.com"), "Private Key output file could not be set. (is a directory)");
    ASSERT_TRUE(platform::removeFolder(path("mail.key.next")));
    EXPECT_EQ(content("mail.key"), key);
    EXPECT_EQ(content("mail.crt"), certificate);
    EXPECT_EQ(platform::listNames(folder_)->size(), 3u);
}

TEST_F(Certificates, AreImportedWithTheirKeys) {
    ASSERT_EQ(create("a", "a.example.com"), "");
    ASSERT_EQ(create("b", "b.example.com"), "");
    const auto import = [&](const std::string& certificate, const std::string& key, bool overwrite = false) {
        return SSLCertificateControl::importCertificate(path(certificate), path(key), path("new.crt"), overwrite);
    };
    EXPECT_EQ(import("a.crt", "b.key"), "Certificate does not match Private Key.");
    EXPECT_EQ(import("a.key", "a.key"), "Failed to load in Certificate.");
    EXPECT_EQ(import("a.crt", "a.crt"), "Failed to load in Private Key.");
    EXPECT_EQ(import("a.crt", "none"), "Private Key input file could not be set. (no such file or directory)");
    EXPECT_FALSE(platform::fileExists(path("new.crt")) || platform::fileExists(path("new.key")));

    ASSERT_EQ(import("a.crt", "a.key"), "");
    EXPECT_EQ(content("new.crt"), content("a.crt"));
    EXPECT_TRUE(readPrivateKeyPem(content("new.key")));
    EXPECT_EQ(import("b.crt", "b.key"), "Certificate output file could not be set.");
    EXPECT_EQ(content("new.crt"), content("a.crt"));
    EXPECT_EQ(import("b.crt", "b.key", true), "");
    EXPECT_EQ(content("new.crt"), content("b.crt"));
}

TEST_F(Certificates, NeverAskForThePassPhraseOfAKey) {
    ASSERT_EQ(create("a", "a.example.com"), "");
    const KeyPtr key = readPrivateKeyPem(content("a.key"));
    char phrase[] = "secret";
    const auto* bytes = reinterpret_cast<unsigned char*>(phrase);
    const BioPtr older(BIO_new(BIO_s_mem())), newer(BIO_new(BIO_s_mem()));
    ASSERT_EQ(
        PEM_write_bio_PrivateKey_traditional(older.get(), key.get(), EVP_aes_128_cbc(), bytes, 6, nullptr, nullptr), 1);
    ASSERT_EQ(PEM_write_bio_PKCS8PrivateKey(newer.get(), key.get(), EVP_aes_128_cbc(), phrase, 6, nullptr, nullptr), 1);
    for (const BioPtr* pem : {&older, &newer}) {
        ASSERT_TRUE(platform::replaceFile(path("encrypted.key"), bioText(**pem)));
        EXPECT_EQ(SSLCertificateControl::importCertificate(path("a.crt"), path("encrypted.key"), path("new.crt")),
                  "Failed to load in Private Key, encrypted format used.");
    }
}

TEST_F(Certificates, GiveMailsTheirSigningKeys) {
    ASSERT_EQ(SSLCertificateControl::generateRsaKey("example.com", folder_ + "\\", ".pem", 2048), "");
    std::string error;
    const auto publicKey = getRsaPublicKeyText(path("example.com.pem"), error);
    ASSERT_TRUE(publicKey) << error;
    EXPECT_EQ(publicKey->find_first_of("-\r\n"), std::string::npos);
    EXPECT_FALSE(getRsaPublicKeyText(path("none.pem"), error));
    EXPECT_EQ(error, "Private key input file could not be set.");
}

TEST_F(Certificates, AreDeletedWithTheirOwnFilesAlone) {
    for (const char* name : {"a.crt.old.crt", "a.crt.old.key", "a.key.old.key", "Mail.CRT", "mail.Key", "MAIL.csr",
                             "twin.crt", "Twin.crt", "Twin.key"})
        ASSERT_TRUE(platform::replaceFile(path(name), "x"));
    for (const char* name : {"a.crt.old", "Mail", "twin"}) EXPECT_TRUE(deleteCertificate(folder_, name)) << name;
    EXPECT_THAT(*platform::listNames(folder_), testing::UnorderedElementsAre("a.key.old.key", "Twin.crt", "Twin.key"));
}

}  // namespace
}  // namespace ovx
