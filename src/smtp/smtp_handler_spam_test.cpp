#include <gmock/gmock.h>

#include "core/crypto/signatures.h"
#include "core/text/base64.h"
#include "message/dkim/dkim_processor.h"
#include "platform/clock.h"
#include "smtp/antispam/black_list_queries.h"
#include "testing/net/dns_test_server.h"
#include "testing/smtp/test_smtp.h"

using namespace ovx;
using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

namespace {

constexpr std::string_view client = "127.0.0.2";  // the server is at 127.0.0.1

class SMTPSpamTest : public ::testing::Test, protected TestSMTP {
protected:
    SMTPSpamTest() {
        set([](SMTPSettings& s) { s.spam.useSpam = true; });
    }
    template <class Change>
    void setSpam(Change&& change) {
        set([&](SMTPSettings& s) { change(s.spam); });
    }
    std::unique_ptr<SMTPDialogue> connect(std::string_view hello = "EHLO sender.example") {
        if (!smtp.isInitialised()) (void)smtp.init();
        auto dialogue = std::make_unique<SMTPDialogue>(port(), client);
        dialogue->hear();
        (void)dialogue->socket->send(std::string(hello) + "\r\n");
        while (dialogue->hear().starts_with("250-")) {
        }
        return dialogue;
    }
    void expect(std::string_view script) { EXPECT_EQ(connect()->follow(script), script); }
    // The answer to a mail in a conversation that goes on.
    std::string send(SMTPDialogue& dialogue, std::string_view data = "\r\n",
                     std::string_view sender = "eve@other.org") {
        dialogue.follow("> MAIL FROM:<" + std::string(sender) + ">\n<\n> RCPT TO:<ann@example.com>\n<\n> DATA\n<");
        (void)dialogue.socket->send(std::string(data) + ".\r\n");
        return dialogue.hear();
    }
    EmailPtr takeOne() {
        auto taken = mails.take();
        return taken.size() == 1 ? std::move(taken[0].mail) : nullptr;
    }

    static constexpr std::string_view accepted = "250 Email accepted and queued for delivery.";
    DNSTestServer names;
    NameServerInstead all{names.address()};
};

struct Listing {
    std::string_view name, entry;
};
class SMTPListTest : public SMTPSpamTest, public ::testing::WithParamInterface<Listing> {};
TEST_P(SMTPListTest, IsRefusedOrMarkedWhenBlackAndOnlyMarkedWhenWhite) {
    setSpam([](SPAMSettings& s) {
        s.useSpamBlackList = true;
        s.spamBlackList = IPGate(GetParam().entry);
        s.spamBlackListActions.event.add = s.spamWhiteListEvent.add = true;
    });
    expect(
        "> MAIL FROM:<eve@other.org>\n< 250 Email address accepted. <eve@other.org>\n"
        "> RCPT TO:<ann@example.com>\n< 530 Recipient refused. This mail was Black Listed.\n");
    EXPECT_THAT(log(), HasSubstr("Action=[SPAM Detection Triggered], Details=[" + std::string(GetParam().name)));

    setSpam([](SPAMSettings& s) { s.spamBlackListActions.refuse = false; });
    EXPECT_EQ(send(*connect()), accepted);
    auto mail = takeOne();
    ASSERT_TRUE(mail);
    EXPECT_TRUE(mail->isSpamFlagged());
    EXPECT_THAT(mail->getCustomEvents(), ElementsAre("ORIGIN-SMTP", "SPAM-BLACK"));

    setSpam([](SPAMSettings& s) {
        s.useSpamWhiteList = true;
        s.spamWhiteList = s.spamBlackList;
        s.spamBlackListActions.refuse = true;
    });
    EXPECT_EQ(send(*connect()), accepted);
    mail = takeOne();
    ASSERT_TRUE(mail);
    EXPECT_FALSE(mail->isSpamFlagged());
    EXPECT_THAT(mail->getCustomEvents(), ElementsAre("ORIGIN-SMTP", "SPAM-WHITE"));
}
INSTANTIATE_TEST_SUITE_P(Each, SMTPListTest,
                         ::testing::Values(Listing{"IP", "127.0.0.2"}, Listing{"Host", "n=sender.*"},
                                           Listing{"Sender", "s=*@other.org"}, Listing{"Recipient", "d=ann@*"}),
                         [](const auto& info) { return std::string(info.param.name); });

// What the lists say of one sender or recipient is nothing to the others on the same connection.
TEST_F(SMTPSpamTest, JudgesEachSenderAndRecipientAlone) {
    setSpam([](SPAMSettings& s) {
        s.useSpamBlackList = s.useSpamWhiteList = s.useSenderDomainCheck = true;
        s.spamBlackList = IPGate("s=black@*;d=bob@*");
        s.spamWhiteList = IPGate("s=white@*");
    });
    const std::string black = "> RCPT TO:<ann@example.com>\n< 530 Recipient refused. This mail was Black Listed.\n",
                      forged =
                          "> MAIL FROM:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n"
                          "> RCPT TO:<ann@example.com>\n< 530 Recipient refused. The sender's domain requires "
                          "authentication or is not a valid user.\n",
                      taken = "> RCPT TO:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n";
    const auto from = [](const std::string& sender) {
        return "> MAIL FROM:<" + sender + ">\n< 250 Email address accepted. <" + sender + ">\n";
    };
    const std::string reset = "> RSET\n< 250 Reset transaction states.\n";
    expect(from("black@far.org") + black + from("eve@far.org") +
           "> RCPT TO:<bob@example.com>\n< 530 Recipient refused. This mail was Black Listed.\n" + taken + reset +
           from("white@far.org") + taken + reset + forged + from("white@far.org") + taken + from("black@far.org") +
           "> DATA\n< 554 Delivery failed: This mail was Black Listed.\n" + reset + taken);
}

// He gets what would be refused to others; whoever is named beside him changes nothing for them.
TEST_F(SMTPSpamTest, AWhiteListedRecipientIsAPassForHimselfAlone) {
    setSpam([](SPAMSettings& s) {
        s.useSpamWhiteList = s.spamWhiteListEvent.add = s.useDKIM = s.dkimNoneEvent.add = true;
        s.spamWhiteList = IPGate("d=bob@*");
    });
    const auto dialogue = connect();
    const auto eventsFor = [&](std::string_view recipients) {
        dialogue->follow(recipients);
        dialogue->follow("> DATA\n<\n> .\n<");
        const auto mail = takeOne();
        return mail ? mail->getCustomEvents() : std::vector<std::string>();
    };
    EXPECT_THAT(eventsFor("> RCPT TO:<bob@example.com>\n<\n> RCPT TO:<ann@example.com>\n<"),
                ElementsAre("SPAM-DKIM-NONE", "ORIGIN-SMTP"));
    EXPECT_THAT(eventsFor("> RCPT TO:<bob@example.com>\n<"), ElementsAre("ORIGIN-SMTP", "SPAM-WHITE"));
}

TEST_F(SMTPSpamTest, BlocksClientsByTheirName) {
    setSpam([](SPAMSettings& s) { s.useHost = true; });
    const auto other = connect();
    SMTPDialogue bad(port(), client);
    bad.hear();
    constexpr std::string_view script = "> HELO YLMF-PC\n< 421 Connection refused, host blocked.\n< (gone)\n";
    EXPECT_EQ(bad.follow(script), script);
    EXPECT_EQ(other->hear(), "421 Connection closing due to timeout or forced shutdown.");
    EXPECT_EQ(SMTPDialogue(port(), client).hear(), "421 Connection refused, your IP is blocked.");
    EXPECT_THAT(SMTPDialogue(port()).hear(), HasSubstr("220 "));
}

TEST_F(SMTPSpamTest, ProtectsItsOwnDomainsAsSenders) {
    setSpam([](SPAMSettings& s) { s.useSenderDomainCheck = true; });
    constexpr std::string_view refusal =
        "< 530 Recipient refused. The sender's domain requires authentication or is not a valid user.\n";
    expect(
        "> MAIL FROM:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n"
        "> RCPT TO:<bob@example.com>\n" +
        std::string(refusal) +
        "> MAIL FROM:<eve@other.org>\n< 250 Email address accepted. <eve@other.org>\n"
        "> RCPT TO:<bob@example.com>\n< 250 Email address accepted. <bob@example.com>\n");
    setSpam([](SPAMSettings& s) { s.senderDomainCheckAuthReq = false; });
    expect(
        "> MAIL FROM:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n"
        "> RCPT TO:<bob@example.com>\n< 250 Email address accepted. <bob@example.com>\n"
        "> MAIL FROM:<no@example.com>\n< 250 Email address accepted. <no@example.com>\n"
        "> RCPT TO:<bob@example.com>\n" +
        std::string(refusal));
}

// Also where those who may relay are exempt from all checks.
TEST_F(SMTPSpamTest, ALoginIsAStrangerUnderAnotherDomainsName) {
    domain("other.com");
    load();
    setSpam([](SPAMSettings& s) { s.useSenderDomainCheck = true; });
    const std::string credentials = std::string(1, '\0') + "ann@example.com" + std::string(1, '\0') + "secret",
                      login = "> AUTH PLAIN " + base64Encode(credentials) + "\n< 235 Authentication success.\n";
    expect(login +
           "> MAIL FROM:<boss@other.com>\n< 250 Email address accepted. <boss@other.com>\n"
           "> RCPT TO:<x@far.org>\n"
           "< 530 Recipient refused. The sender's domain requires authentication or is not a valid user.\n"
           "> MAIL FROM:<bob@example.com>\n< 250 Email address accepted. <bob@example.com>\n"
           "> RCPT TO:<x@far.org>\n< 250 Email address accepted. <x@far.org>\n");

    setSpam([](SPAMSettings& s) { s.useSenderDomainCheck = false; });
    const auto dialogue = connect();
    dialogue->follow(login);
    for (const auto& [sender, from, maySign] : {std::tuple("ann@example.com", "Bob <bob@example.com>", true),
                                                {"ann@example.com", "boss@other.com", false},
                                                {"boss@other.com", "ann@example.com", false},
                                                {"", "bob@example.com, boss@other.com", false}}) {
        EXPECT_EQ(send(*dialogue, "From: " + std::string(from) + "\r\n\r\n", sender), accepted);
        const EmailPtr mail = takeOne();
        ASSERT_TRUE(mail);
        EXPECT_EQ(mail->mayBeSigned(), maySign) << sender << " " << from;
    }
}

TEST_F(SMTPSpamTest, FollowsThePolicyOfTheSendersDomain) {
    names.addTXT("good.org", "v=spf1 ip4:127.0.0.2 -all");
    names.addTXT("bad.org", "v=spf1 -all exp=why.bad.org");
    names.addTXT("why.bad.org", "%{i} is\nnot ours");
    setSpam([](SPAMSettings& s) { s.useSPF = s.spfPassEvent.add = true; });
    const auto dialogue = connect();
    EXPECT_EQ(send(*dialogue, "\r\n", "eve@good.org"), accepted);
    const auto mail = takeOne();
    ASSERT_TRUE(mail);
    EXPECT_EQ(mail->getSPFResult(), SPFResult::pass);
    EXPECT_THAT(mail->getCustomEvents(), ElementsAre("SPAM-SPF-PASS", "ORIGIN-SMTP"));

    constexpr std::string_view forged =
        "> MAIL FROM:<eve@bad.org>\n< 250 Email address accepted. <eve@bad.org>\n"
        "> RCPT TO:<ann@example.com>\n"
        "< 550 Recipient refused. SPF failed: Not Permitted. Your domain said: 127.0.0.2 is not ours\n";
    EXPECT_EQ(dialogue->follow(forged), forged);
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[SPF], Details=[Domain=bad.org, Result=FAIL]"));
    EXPECT_EQ(send(*dialogue, "\r\n", "eve@good.org"), accepted);
}

TEST_F(SMTPSpamTest, GreyListsUntilTheSenderTriesAgain) {
    setSpam([](SPAMSettings& s) { s.useGreyList = true; });
    constexpr std::string_view later = "Temporary email refusal, please try again shortly.";
    const std::string script =
        "> MAIL FROM:<eve@other.org>\n< 250 Email address accepted. <eve@other.org>\n"
        "> RCPT TO:<ann@example.com>\n";
    expect(script + "< 451 Recipient refused. " + std::string(later) + "\n");
    // Without a sender it is put off only after the whole mail.
    EXPECT_EQ(send(*connect(), "\r\n", ""), "451 Delivery failed: " + std::string(later));

    platform::ClockShift clock(2min);
    expect(script + "< 250 Email address accepted. <ann@example.com>\n");
    EXPECT_EQ(send(*connect(), "\r\n", ""), accepted);
}

TEST_F(SMTPSpamTest, RemembersWhoWroteToASpamTrap) {
    setSpam([](SPAMSettings& s) {
        s.useSpamTrap = true;
        s.spamTrapAddresses.add("trap*@example.com");
    });
    // Somebody else has sent in its name, and this server returns that.
    EXPECT_THAT(connect()->follow("> MAIL FROM:<>\n<\n> RCPT TO:<trap1@example.com>\n<\n"),
                Not(HasSubstr("SPAM Trap")));
    expect("> RCPT TO:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n");

    constexpr std::string_view refused = "< 451 Recipient refused. Your IP has triggered the SPAM Trap.\n";
    expect(
        "> MAIL FROM:<eve@other.org>\n< 250 Email address accepted. <eve@other.org>\n"
        "> RCPT TO:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n"
        "> RCPT TO:<trap1@example.com>\n" +
        std::string(refused) + "> DATA\n< 451 Delivery failed: Your IP has triggered the SPAM Trap.\n");
    expect("> RCPT TO:<ann@example.com>\n" + std::string(refused));
}

TEST_F(SMTPSpamTest, TarpitsWhoGuessesRecipients) {
    setSpam([](SPAMSettings& s) {
        s.useTarpitting = true;
        s.tarpittingTriggerCount = 3;
    });
    std::string guesses;
    for (int i = 0; i < 3; ++i)
        guesses += "> RCPT TO:<x@example.com>\n< 530 Account is not local, relaying disallowed. <x@example.com>\n";
    expect(guesses + "> RCPT TO:<ann@example.com>\n< 451 Recipient refused. Tarpitting triggered.\n");
}

// --- Real-time black lists

SPAMRBL makeRBL(std::string_view name) {
    SPAMRBL list(name);
    list.dnsLookupStr = "####REVERSEFROMIP####." + std::string(name) + ".test";
    list.event.add = true;
    return list;
}
constexpr std::string_view annAccepted =
    "> RCPT TO:<ann@example.com>\n< 250 Email address accepted. <ann@example.com>\n";

TEST_F(SMTPSpamTest, AsksAndCountsEachBlackListOnce) {
    setSpam([](SPAMSettings& s) {
        s.useSpamRBL = true;
        s.spamRBLTriggerCount = 2;
        for (const auto* name : {"dead", "refusing", "listing", "off"}) s.spamRBLs.push_back(makeRBL(name));
        s.spamRBLs[3].enabled = false;
    });
    names.addAddress("2.0.0.127.dead.test", "192.0.2.1");            // whoever owns the domain now
    names.addAddress("2.0.0.127.refusing.test", "127.255.255.254");  // "you ask too often"
    names.addAddress("2.0.0.127.listing.test", "127.0.0.4");
    names.addAddress("2.0.0.127.off.test", "127.0.0.4");
    expect(std::string(annAccepted) + std::string(annAccepted));
    EXPECT_EQ(names.getQueryCount(), 4u);  // and the domain's own servers

    names.addAddress("2.0.0.127.dead.test", "127.0.0.4");
    expect("> RCPT TO:<ann@example.com>\n< 530 Recipient refused. Your IP is listed in one of our RBL servers.\n");

    setSpam([](SPAMSettings& s) { s.spamRBLs[0].refuseEmails = s.spamRBLs[2].refuseEmails = false; });
    EXPECT_EQ(send(*connect()), accepted);
    const auto mail = takeOne();
    ASSERT_TRUE(mail);
    EXPECT_TRUE(mail->isSpamFlagged());
    EXPECT_THAT(mail->getCustomEvents(), ElementsAre("ORIGIN-SMTP", "SPAM-RBL-dead", "SPAM-RBL-listing"));

    setSpam([](SPAMSettings& s) { s.useSpamRBLBlock = true; });
    expect("> RCPT TO:<ann@example.com>\n< 421 Connection refused, IP blocked due to RBL listing.\n< (gone)\n");
    EXPECT_EQ(SMTPDialogue(port(), client).hear(), "421 Connection refused, your IP is blocked.");
}

// A backup server brings what strangers have sent, and cannot help whom that is for.
TEST_F(SMTPSpamTest, HoldsNothingAgainstTheOtherServersOfItsDomains) {
    setSpam([](SPAMSettings& s) {
        s.useSpamRBL = s.useSPF = s.useGreyList = s.useTarpitting = s.useSpamTrap = s.useSpamBlackList = true;
        s.spamRBLs.push_back(makeRBL("list"));
        s.spamTrapAddresses.add("trap@example.com");
        s.spamBlackList = IPGate("127.0.0.2;s=black@*");
        s.tarpittingTriggerCount = 1;
    });
    set([](SMTPSettings& s) {
        s.useMaxMailsPerIPPerDay = true;
        s.maxMailsPerIPPerDay = 1;
    });
    names.addAddress("2.0.0.127.list.test", "127.0.0.4");
    names.addTXT("other.org", "v=spf1 -all");
    names.addMX("example.com", 10, "127.0.0.1");
    names.addMX("example.com", 20, "backup.example.com");
    names.addAddress("backup.example.com", client);
    const auto backup = connect();
    backup->follow("> RCPT TO:<nobody@example.com>\n<\n> RCPT TO:<trap@example.com>\n<\n");
    EXPECT_EQ(send(*backup), accepted);
    const auto mail = takeOne();
    ASSERT_TRUE(mail);
    EXPECT_FALSE(mail->isSpamFlagged());
    EXPECT_THAT(mail->getCustomEvents(), ElementsAre("ORIGIN-SMTP"));
    EXPECT_EQ(send(*backup), accepted);
    // It could have refused this one itself.
    constexpr std::string_view refused =
        "> RCPT TO:<ann@example.com>\n< 530 Recipient refused. This mail was Black Listed.\n";
    backup->follow("> MAIL FROM:<black@other.org>\n<\n");
    EXPECT_EQ(backup->follow(refused), refused);
    SMTPDialogue stranger(port(), "127.0.0.3");
    stranger.follow("<\n> HELO x\n<\n> MAIL FROM:<eve@other.org>\n<\n");
    EXPECT_THAT(stranger.follow("> RCPT TO:<ann@example.com>\n<\n"), HasSubstr("451 Recipient refused."));
}

TEST_F(SMTPSpamTest, WhoeverMayBeAnotherServerIsToTryAgain) {
    setSpam([](SPAMSettings& s) { s.useSPF = true; });
    names.addTXT("other.org", "v=spf1 -all");
    names.setCode("example.com", 2);  // nobody can say
    EXPECT_THAT(connect()->follow("> MAIL FROM:<eve@other.org>\n<\n> RCPT TO:<ann@example.com>\n<"),
                HasSubstr("451 Recipient refused."));
}

// Whoever owns a domain writes what he likes into its records.
TEST_F(SMTPSpamTest, AServerOfOneDomainIsAStrangerToTheOthers) {
    domain("owned.org");
    user("eve", "owned.org");
    load();
    setSpam([](SPAMSettings& s) { s.useSPF = true; });
    names.addTXT("other.org", "v=spf1 -all");
    names.addMX("owned.org", 10, client);
    names.addMX("example.com", 10, "127.0.0.1");
    constexpr std::string_view own = "> MAIL FROM:<ann@other.org>\n<\n> RCPT TO:<eve@owned.org>\n<";
    const auto dialogue = connect();
    EXPECT_THAT(dialogue->follow(own), HasSubstr("250 Email address accepted. <eve@owned.org>"));
    EXPECT_THAT(dialogue->follow("> RCPT TO:<ann@example.com>\n<"), HasSubstr("550 Recipient refused."));
    dialogue->follow(own);
    EXPECT_THAT(dialogue->follow("> MAIL FROM:<ann@other.org>\n<\n> RCPT TO:<ann@example.com>\n<"),
                HasSubstr("550 Recipient refused."));
}

TEST_F(SMTPSpamTest, ABackupServerTakesNothingFromOneThatStandsBesideIt) {
    domain("backed.org", DomainMode::backup);
    load();
    for (const std::string_view server : {"127.0.0.1", "127.0.0.2", "127.0.0.4"}) names.addMX("backed.org", 10, server);
    constexpr std::string_view script = "> MAIL FROM:<eve@other.org>\n<\n> RCPT TO:<ann@backed.org>\n<";
    EXPECT_THAT(connect()->follow(script), HasSubstr("421 This is a backup server, too."));
    SMTPDialogue stranger(port(), "127.0.0.3");
    stranger.follow("<\n> HELO x\n<");
    EXPECT_THAT(stranger.follow(script), HasSubstr("250 Email address accepted. <ann@backed.org>"));
}

TEST(BlackListQueries, NameTheClientAsTheListWantsIt) {
    SPAMRBL list("x");
    list.dnsLookupStr = "####REVERSEFROMIP####.a.#1#-#4#.####FROMIP####";
    list.ip6DNSLookupStr = "####REVERSEFROMIP####.a.#1##32#";
    EXPECT_EQ(BlackListQueries::queryName(list, IPAddress("192.0.2.1")), "1.2.0.192.a.192-1.192.0.2.1.");
    EXPECT_EQ(BlackListQueries::queryName(list, IPAddress("2001:db8::f")),
              "F.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.8.B.D.0.1.0.0.2.a.2F.");
    list.useIP6 = false;
    EXPECT_EQ(BlackListQueries::queryName(list, IPAddress("2001:db8::f")), "");
}

// --- The message itself

TEST_F(SMTPSpamTest, ChecksSignatures) {
    const std::string keyFile = emails.folder() / "certs\\key.key";
    SSLCertificateControl::Subject subject;
    subject.commonName = "key";
    ASSERT_EQ(SSLCertificateControl::createKeyAndCertificate("key", emails.folder() / "certs\\", subject, 30, 2048),
              "");
    std::string error;
    names.addTXT("s._domainkey.other.org", "v=DKIM1; p=" + getRsaPublicKeyText(keyFile, error).value());
    const std::string key = platform::readFile(keyFile).value();
    const std::string text = "From: eve@other.org\r\nSubject: Hi\r\n\r\nText\r\n", path = emails.folder() / "signed";
    ASSERT_TRUE(platform::replaceFile(path, text));
    const auto field =
        DKIMProcessor::createSignatureHeader(path, {.selector = "s", .domain = "other.org", .privateKey = key});
    ASSERT_TRUE(field);

    setSpam([](SPAMSettings& s) { s.useDKIM = s.dkimPassEvent.add = s.dkimNoneEvent.add = true; });
    const auto dialogue = connect();
    EXPECT_EQ(send(*dialogue, text), accepted);
    EXPECT_THAT(takeOne()->getCustomEvents(), ElementsAre("SPAM-DKIM-NONE", "ORIGIN-SMTP"));
    EXPECT_EQ(send(*dialogue, *field + "\r\n" + text), accepted);
    EXPECT_THAT(takeOne()->getCustomEvents(), ElementsAre("SPAM-DKIM-PASS", "ORIGIN-SMTP"));
    // A mailing list's footer. Whoever wants to may mark or refuse it, but nothing of which the server broke the
    // signature.
    const std::string withFooter = *field + "\r\n" + text + "more\r\n";
    setSpam([](SPAMSettings& s) { s.applyLevelMinimal(), s.useSpamRBL = s.useSPF = false; });
    EXPECT_EQ(send(*connect(), withFooter), accepted);
    EXPECT_FALSE(takeOne()->isSpamFlagged());
    setSpam([](SPAMSettings& s) { s.dkimFail.setSpamFlag = true; });
    EXPECT_EQ(send(*connect(), withFooter), accepted);
    EXPECT_TRUE(takeOne()->isSpamFlagged());
    setSpam([](SPAMSettings& s) { s.dkimFail.refuse = true; });
    const auto strict = connect();
    EXPECT_THAT(send(*strict, withFooter), HasSubstr("554 Delivery failed: DKIM failed: "));
    EXPECT_THAT(log(), HasSubstr("Action=[DKIM], Details=[Result=FAIL, Detail="));
    EXPECT_THAT(mails.take(), IsEmpty());
    EXPECT_EQ(send(*strict, withFooter + std::string(999, 'x') + "\r\n"), accepted);
    EXPECT_THAT(takeOne()->getCustomEvents(), ElementsAre("SPAM-DKIM-NONE", "ORIGIN-SMTP"));
}

TEST_F(SMTPSpamTest, ScoresEachMailForItself) {
    setSpam([](SPAMSettings& s) {
        s.useBayes = true;
        s.bayesSpamDetectedActions.event.add = true;
    });
    const auto dialogue = connect();
    const std::string spam = "Subject: pills\r\n\r\ncheap watches casino lottery winner\r\n";
    const std::string good = "Subject: plan\r\n\r\nmeeting agenda for the garden project\r\n";
    send(*dialogue, spam);
    EXPECT_THAT(log(), HasSubstr("The database requires more learning."));
    std::uint64_t id = 0;
    for (unsigned i = 0; i < BayesianFilter::minimumLearned; ++i) {
        for (const bool isSpam : {true, false}) {
            ASSERT_TRUE(platform::replaceFile(emails.folder() / "mail", isSpam ? spam : good));
            ASSERT_TRUE(smtp.shared().stores.bayes.learnFile(isSpam, emails.folder() / "mail", {++id, {}}));
        }
    }
    mails.take();
    send(*dialogue, spam);
    EXPECT_THAT(takeOne()->getCustomEvents(), ElementsAre("ORIGIN-SMTP", "SPAM-BAYES"));
    send(*dialogue, good);
    EXPECT_THAT(takeOne()->getCustomEvents(), ElementsAre("ORIGIN-SMTP"));
    setSpam([](SPAMSettings& s) { s.bayesSpamDetectedActions.refuse = true; });
    EXPECT_EQ(send(*connect(), spam), "554 Delivery failed: The email scored a high SPAM probability.");
}

}  // namespace
