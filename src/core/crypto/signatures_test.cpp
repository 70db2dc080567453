#include "core/crypto/signatures.h"

#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include "core/crypto/digests.h"
#include "core/crypto/openssl.h"
#include "core/text/base64.h"
#include "core/text/hex.h"

namespace ovx {
namespace {

struct KeyTexts {
    std::string privatePem, publicPem;
};
KeyTexts textsOf(const KeyPtr& key) {
    const BioPtr ownKey(BIO_new(BIO_s_mem())), publicKey(BIO_new(BIO_s_mem()));
    PEM_write_bio_PrivateKey(ownKey.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    PEM_write_bio_PUBKEY(publicKey.get(), key.get());
    return {bioText(*ownKey), bioText(*publicKey)};
}

TEST(Signatures, OfRsaHoldForTheirDigestAlone) {
    const KeyTexts keys = textsOf(KeyPtr(EVP_RSA_gen(1024)));
    const std::pair<RsaDigest, DigestType> types[] = {{RsaDigest::sha1, DigestType::sha1},
                                                      {RsaDigest::sha256, DigestType::sha256}};
    for (const auto& [type, digestType] : types) {
        const std::string hash = digest(digestType, "a mail"), other = digest(digestType, "another mail");
        const auto signature = rsaSign(type, hash, keys.privatePem);
        ASSERT_TRUE(signature);
        EXPECT_TRUE(rsaVerify(type, hash, *signature, keys.publicPem));
        EXPECT_FALSE(rsaVerify(type, other, *signature, keys.publicPem));
        EXPECT_FALSE(rsaVerify(type, hash, "AAAA", keys.publicPem));
        EXPECT_FALSE(rsaVerify(type, hash, *signature, "no key"));
    }
    EXPECT_FALSE(rsaSign(RsaDigest::sha256, "short", keys.privatePem));
}

TEST(Signatures, OfShortRsaKeysNeverHold) {
    const KeyTexts keys = textsOf(KeyPtr(EVP_RSA_gen(768)));
    const std::string hash = digest(DigestType::sha256, "a mail");
    const auto signature = rsaSign(RsaDigest::sha256, hash, keys.privatePem);
    ASSERT_TRUE(signature);
    EXPECT_FALSE(rsaVerify(RsaDigest::sha256, hash, *signature, keys.publicPem));
}

TEST(Signatures, OfEd25519TakeEveryFormOfKey) {
    // The second example of RFC 8032.
    const std::string secret = hexToBytes("4CCD089B28FF96DA9DB6C346EC114E0F5B8A319F35ABA624DA8CF6ED4FB8A6FB");
    const std::string open = hexToBytes("3D4017C3E843895A92B70AA74D1B7EBC9C982CCF2EC4968CC0CD55F12AF4660C");
    const std::string expected =
        base64Encode(hexToBytes("92A009A9F0D4CAB8720E820B5F642540A2B27B5416503F8FB3762223EBDB69DA"
                                "085AC1E43E15996E458F3613D0F11D8C387B2EAEB4302AEEB00D291612BB0C00"));
    const KeyTexts pem = textsOf(KeyPtr(EVP_PKEY_new_raw_private_key(
        EVP_PKEY_ED25519, nullptr, reinterpret_cast<const unsigned char*>(secret.data()), secret.size())));

    for (const std::string& key : {bytesToHex(secret), base64Encode(secret) + "\r\n", pem.privatePem})
        EXPECT_EQ(ed25519Sign("r", key), expected) << key;
    for (const std::string& key : {bytesToHex(open), base64Encode(open), pem.publicPem}) {
        EXPECT_TRUE(ed25519Verify("r", expected, key)) << key;
        EXPECT_FALSE(ed25519Verify("s", expected, key)) << key;
    }
    EXPECT_FALSE(ed25519Sign("r", "4CCD"));
    EXPECT_FALSE(ed25519Sign("r", textsOf(KeyPtr(EVP_RSA_gen(1024))).privatePem));
}

TEST(Digests, GiveTheirPublishedValues) {
    EXPECT_EQ(bytesToHex(digest(DigestType::md5, "abc")), "900150983CD24FB0D6963F7D28E17F72");
    EXPECT_EQ(bytesToHex(digest(DigestType::sha1, "abc")), "A9993E364706816ABA3E25717850C26C9CD0D89D");
    EXPECT_EQ(sha256Base64("abc"), "ungWv48Bz+pBQUDeXa4iI7ADYaOWF3qctBD/YfIAFa0=");
    EXPECT_EQ(bytesToHex(hmac(DigestType::md5, "Jefe", "what do ya want for nothing?")),
              "750C783E6AB0B503EAA86E310A5DB738");
    Digest pieces(DigestType::sha1);
    pieces.add("a");
    pieces.add("bc");
    EXPECT_EQ(pieces.finish(), digest(DigestType::sha1, "abc"));
    EXPECT_TRUE(equalSecrets("ab", "ab"));
    EXPECT_FALSE(equalSecrets("ab", "ac") || equalSecrets("ab", "abc"));
}

}  // namespace
}  // namespace ovx
