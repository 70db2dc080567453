#include "message/dkim/dkim_processor.h"

#include <gtest/gtest.h>

#include "core/crypto/certificates.h"
#include "core/crypto/signatures.h"
#include "core/text/strings.h"
#include "testing/message/test_emails.h"
#include "testing/net/dns_test_server.h"
namespace ovx {
namespace {

class DKIMProcessorTest : public testing::Test {
protected:
    DKIMProcessorTest() {
        EXPECT_TRUE(platform::makeFolder("config") && platform::makeFolder("config\\dkim"));
        EXPECT_EQ(SSLCertificateControl::generateRsaKey("example.org", "config\\dkim\\", ".pem", 1024), "");
        std::string error;
        publicKey_ = getRsaPublicKeyText(getDKIMKeyFilePath("example.org"), error).value();
        privateKey_ = platform::readFile(getDKIMKeyFilePath("example.org")).value();
    }
    // The message with a signature by the key of this selector.
    std::string sign(const std::string& text, std::string_view selector, std::string_view headerList = "from:subject") {
        write(text);
        return DKIMProcessor::createSignatureHeader(
                   path_,
                   {.selector = selector, .domain = "example.org", .privateKey = privateKey_, .headerList = headerList})
                   .value() +
               "\r\n" + text;
    }
    void publish(const std::string& selector, const std::string& tags) {
        names_.addTXT(selector + "._domainkey.example.org", tags + "p=" + publicKey_);
    }
    DKIMResult verify(const std::string& text) {
        write(text);
        return DKIMProcessor(resolver_, true, ExtensionList(names_.address())).verifyEmail(path_);
    }
    void write(const std::string& text) { ASSERT_TRUE(platform::replaceFile(path_, text)); }

    const std::string text_ = "From: a@example.org\r\nSubject : s\r\nSUBJECT: t\r\n\r\nbody\r\n";
    TestEmails emails_;
    const std::string path_ = emails_.folder() / "mail";
    std::string publicKey_, privateKey_;
    DNSTestServer names_;
    DNSResolver resolver_;
};

TEST_F(DKIMProcessorTest, JudgesAKeyRecord) {
    const struct {
        std::string tags;
        int code;
    } cases[] = {
        {"", DKIMResult::valid},
        {"v=DKIM1; k=rsa; h=sha1 : sha256; s=email; t=s; ", DKIMResult::valid},
        {"t=s:y;", DKIMResult::valid},
        {"v=DKIM2;", DKIMResult::noKeyRecord},
        {"h=sha1;", DKIMResult::tagsDoNotFit},
        {"h=md5;", DKIMResult::invalidKeyRecord},
        {"k=dsa;", DKIMResult::invalidKeyRecord},
        {"s=tlsrpt;", DKIMResult::invalidKeyRecord},
        {"k=ed25519;", DKIMResult::wrongSignature},
        {"t=y; k=ed25519;", DKIMResult::testing},
        {"x=", DKIMResult::invalidKeyRecord},  // takes the key for its own
    };
    int count = 0;
    for (const auto& [tags, code] : cases) {
        const std::string selector = "s" + std::to_string(++count);
        publish(selector, tags);
        const DKIMResult result = verify(sign(text_, selector));
        EXPECT_EQ(result, (DKIMResult{code, selector, "example.org"})) << tags;
    }
    names_.addTXT("revoked._domainkey.example.org", "p=");
    EXPECT_EQ(verify(sign(text_, "revoked")).code, DKIMResult::wrongSignature);
}

TEST_F(DKIMProcessorTest, JudgesASignature) {
    publish("key", "");
    const std::string mail = sign(text_, "key");
    const auto changed = [&](std::string_view from, std::string_view to) {
        std::string text = mail;
        EXPECT_GT(replaceAll(text, from, to), 0) << from;
        return text;
    };
    const struct {
        std::string text;
        int code;
    } cases[] = {
        {text_, DKIMResult::noSignature},
        {mail, DKIMResult::valid},
        {changed("From: a", "FROM:\r\n\t a"), DKIMResult::valid},
        {changed("body", "other"), DKIMResult::wrongBodyHash},
        {changed("SUBJECT: t", "SUBJECT: u"), DKIMResult::wrongSignature},
        {changed("Subject : s", "Subject : u"), DKIMResult::valid},  // only the lowest one was named
        {changed("v=1", "v=2"), DKIMResult::invalidSignatureField},
        {changed(" a=rsa-sha256", " A=rsa-sha256"), DKIMResult::invalidSignatureField},
        {changed("; t=", "; x=1; t="), DKIMResult::invalidSignatureField},
        {changed("; t=", "; l=a; t="), DKIMResult::invalidSignatureField},
        {sign(text_, "key", "subject:date"), DKIMResult::invalidSignatureField},
        {sign(text_, "key", "FROM:subject:Subject:to"), DKIMResult::valid},
        {sign(text_, "missing"), DKIMResult::noKeyRecord},
        {sign(sign(text_, "key"), "missing"), DKIMResult::valid},
        {sign(sign(text_, "key"), "key", "from:dkim-signature:dkim-signature"), DKIMResult::valid},
    };
    for (const auto& [text, code] : cases) EXPECT_EQ(verify(text).code, code) << text;

    std::string many;
    for (int i = 0; i < 10; ++i) many += "DKIM-Signature: v=1\r\n";
    EXPECT_EQ(verify(many + mail).code, DKIMResult::invalidSignatureField);  // the good one is the eleventh
    EXPECT_EQ(verify(many.substr(0, many.size() / 2) + mail).code, DKIMResult::valid);
}

TEST_F(DKIMProcessorTest, TellsSilenceFromAMissingKey) {
    const std::string mail = sign(text_, "key");
    EXPECT_EQ(DKIMProcessor(resolver_, true, {}).verifyEmail(path_).code, DKIMResult::noSignature);
    write(mail);
    EXPECT_EQ(DKIMProcessor(resolver_, true, {}).verifyEmail(path_).code, DKIMResult::noDNSServer);
    names_.setCode("key._domainkey.example.org", 2);
    EXPECT_EQ(verify(mail).code, DKIMResult::noDNSServer);
    EXPECT_EQ(DKIMProcessor(resolver_, true, {}).verifyEmail(path_ + "x").code, DKIMResult::fileNotOpened);
}

TEST_F(DKIMProcessorTest, SignsAMessageOnItsWay) {
    const EmailPtr mail = TestEmails::make("From: a@example.org\nSubject: s\n\nlone\rCR");
    std::string field;
    EXPECT_EQ(DKIMProcessor::signEmail(*mail, "key", "example.com", field), "Failed to load DKIM private key file");
    ASSERT_TRUE(platform::replaceFile(getDKIMKeyFilePath("example.net"), "no key"));
    EXPECT_NE(DKIMProcessor::signEmail(*mail, "key", "example.net", field), "");
    EXPECT_EQ(field, "");

    EXPECT_EQ(DKIMProcessor::signEmail(*mail, "key", "Example.ORG", field), "");
    ASSERT_EQ(DKIMProcessor::signEmail(*mail, "key", "example.org", field), "");
    EXPECT_TRUE(field.starts_with("DKIM-Signature: v=1; a=rsa-sha256; c=relaxed/relaxed; d=example.org; s=key; t="));
    publish("key", "");
    const std::string asItLeaves = "From: a@example.org\r\nSubject: s\r\n\r\nlone CR\r\n";
    EXPECT_EQ(verify(field + "\r\n" + asItLeaves).code, DKIMResult::valid);
}

}  // namespace
}  // namespace ovx
