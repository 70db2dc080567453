// What a running server cannot be brought to do from outside.
#include <gmock/gmock.h>

#include "platform/clock.h"
#include "service/mail_send_usage.h"
#include "testing/full_disk.h"
#include "testing/test_waiting.h"
#include "testing/webmail/test_web_mail.h"
#include "webmail/visitors/signup_use.h"
namespace ovx {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

struct WebMailTest : testing::Test, TestWebMail {
    std::size_t countIn(const std::string& folder) {
        return get("folder?folder=" + folder).get("data").get("emails").size();
    }
    void allowSignUps() {
        set([](WebMailSettings& s) {
            s.enableAutoSignups = true;
            s.useAntiBotGraphicOnSignup = s.requiredSignupPasswordResetQuestion = false;
            s.signupDomains = {{"example.com", false, ""}};
        });
    }
    void addManyUsers() {  // their file needs more room than any of an account
        for (int i = 0; i < 200; ++i) user("user" + std::to_string(i), "example.com");
        load();
    }
    std::string signUp(const std::string& user) {
        return errorOf("register", "domain=example.com&password=pass&confirmPassword=pass&username=" + user);
    }
};

TEST_F(WebMailTest, MailThatTheSorterRefusesIsNotSent) {
    logIn("ann");
    const std::string form = "to=bob@example.com&usecopyto=1&body=Hello";
    ASSERT_EQ(errorOf("composesavedraft", form), "");
    const auto draft = get("folder?folder=Drafts").get("data").get("emails").at(0).get("uid").asInt();
    ASSERT_FALSE(get("compose?mode=edit&uid=" + std::to_string(draft)).has("errors"));

    sorter.refuses = true;
    EXPECT_EQ(errorOf("composesend", form), "errorSendFailed");
    EXPECT_EQ(countIn("Sent") + countIn("Deleted"), 0u);
    EXPECT_EQ(countIn("Drafts"), 1u);
    EXPECT_FALSE(systems.sendUsage.checkSendingOn("ann@example.com", {.mails = 1}));

    const auto asking = deliver("ann", "Inbox", "Disposition-Notification-To: bob@example.com\r\n\r\n");
    countIn("Inbox");
    const std::string answer = "sendReceipt=true&uid=" + std::to_string(asking);
    EXPECT_EQ(errorOf("emailreadreceipt", answer), "errorSendFailed");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Send Read Receipt]"));

    sorter.refuses = false;
    EXPECT_EQ(errorOf("emailreadreceipt", answer), "");
    EXPECT_EQ(sorter.texts.size(), 1u);
    EXPECT_EQ(errorOf("composesend", form), "");
    EXPECT_EQ(countIn("Sent"), 1u);
    EXPECT_EQ(countIn("Drafts"), 0u);
    EXPECT_TRUE(systems.sendUsage.checkSendingOn("ann@example.com", {.mails = 1}));
}

TEST_F(WebMailTest, ADraftThatStaysIsWrittenAndSentAgain) {
    set([](WebMailSettings& s) { s.useDeleteDraftsAfterSend = false; });
    logIn("ann");
    const std::string form = "to=bob@example.com&body=Hello";
    const auto uid = post("composesavedraft", form).get("data").get("uid").asInt();
    for (const std::size_t sent : {1, 2}) {
        const JsonValue draft = get("compose?folder=Drafts&mode=edit&uid=" + std::to_string(uid)).get("data");
        const std::string numbers =
            "&number=" + std::to_string(draft.get("number").asInt()) + "&sentAs=" + draft.get("sentAs").asText();
        EXPECT_EQ(errorOf("composesend", form + numbers), "");
        EXPECT_EQ(sorter.texts.size(), sent);
    }
}

TEST_F(WebMailTest, AReadReceiptIsAMailLikeOthersThatItsReaderSends) {
    const auto setGroup = [&](bool mayWriteOut, unsigned mails) {
        Group group = registry.groups[0];
        group.allowWebMailSendToExternal = mayWriteOut;
        group.useMaxMailSendsPerDay = true;
        group.maxMailSendsPerDay = mails;
        registry.groups.put(group);
        load();
    };
    setGroup(false, 1);
    std::string first, second;
    for (std::string* uid : {&first, &second})
        *uid = std::to_string(deliver("ann", "Inbox", "Disposition-Notification-To: victim@far.org\r\n\r\n"));
    logIn("ann");
    countIn("Inbox");
    const auto answer = [&](const std::string& uid) {
        return errorOf("emailreadreceipt", "sendReceipt=true&uid=" + uid);
    };
    const auto isAsked = [&](const std::string& uid) {
        return get("email?uid=" + uid).get("data").get("readReceiptRequested").asBool();
    };
    EXPECT_FALSE(isAsked(first));
    EXPECT_EQ(answer(first), "errorSendFailedExternalRelaying");
    EXPECT_EQ(sorter.texts.size(), 0u);

    setGroup(true, 2);
    EXPECT_TRUE(isAsked(second));
    for (int again = 0; again < 3; ++again) EXPECT_EQ(answer(second), "");
    EXPECT_EQ(sorter.texts.size(), 1u) << "a message has one";
    setGroup(true, 1);
    EXPECT_EQ(answer(first), "errorSendFailed");
    EXPECT_EQ(sorter.texts.size(), 1u);
}

TEST_F(WebMailTest, WhoeverMayWriteAnySenderHearsThatOneIsSomebodyElses) {
    domain("other.com");
    Group group = registry.groups[0];
    group.allowFromAddressWebMailEdit = true;
    registry.groups.put(group);
    load();
    logIn("ann");
    const std::string form = "to=bob@example.com&body=Hello&from=";
    EXPECT_EQ(errorOf("composesend", form + "boss@other.com"), "errorSendFailedSender");
    for (const auto* from : {"office@example.com", "ann@far.org"}) {
        EXPECT_EQ(errorOf("composesend", form + from), "");
        EXPECT_THAT(sorter.texts.back(), HasSubstr("From: <" + std::string(from) + ">"));
    }
}

TEST_F(WebMailTest, ALongMailIsQuotedWhole) {
    std::string text = "Subject: Long\r\n\r\n";
    for (int line = 0; line < 30000; ++line) text += std::string(70, 'x') + "\r\n";
    const auto uid = deliver("ann", "Inbox", text + "The end\r\n");
    logIn("ann");
    countIn("Inbox");
    const std::string body = get("compose?mode=reply&uid=" + std::to_string(uid)).get("data").get("body").asText();
    EXPECT_TRUE(body.size() > text.size() && body.ends_with("The end<br></div>"));
}

TEST_F(WebMailTest, SessionsEndWhenIdleAndOutliveANewInitialisation) {
    Neighbours::addRemoteMailbox(*open("ann"), "pop.example.net");
    logIn("ann");
    EXPECT_THAT(neighbours.fetched, testing::ElementsAre("pop.example.net for ann@example.com"));
    service.deinit();
    EXPECT_TRUE(get("folder").get("data").get("canTriggerPop3Retrievals").asBool());
    const platform::ClockShift later(121min);
    EXPECT_EQ(get("folder").get("invalidSessionId").asText(), sessionId);
}

TEST_F(WebMailTest, SignUpsAreCountedByDate) {
    allowSignUps();
    set([](WebMailSettings& s) { s.maxSignupsPerDay = 1; });
    EXPECT_EQ(signUp("one"), "");
    EXPECT_EQ(signUp("two"), "errorSignUpsToday");
    platform::ClockShift later(0h);
    const int day = DateTime::now().dayOfMonth();
    do later.advance(24h);
    while (DateTime::now().dayOfMonth() != day);
    EXPECT_EQ(signUp("two"), "");
}

TEST_F(WebMailTest, WhoLooksForAFreeNameShutsOutNobodyElseBehindAProxy) {
    allowSignUps();
    for (unsigned i = 0; i < SignupUse::mostRefusedNames; ++i) ASSERT_EQ(signUp("ann"), "errorUsernameTaken");
    EXPECT_EQ(signUp("new"), "errorRegister");
    systems.antiHammering.applySettings({.useSafeIPs = true, .safeIPs = IPGate("127.0.0.1")});
    EXPECT_EQ(signUp("new"), "");
}

TEST_F(WebMailTest, ASignUpThatIsNotSavedLeavesNoAccount) {
    allowSignUps();
    addManyUsers();
    for (const bool clones : {false, true}) {
        set([&](WebMailSettings& s) {
            s.useCloneUser = clones;
            s.cloneUser = EmailAddress("ann@example.com");
        });
        {
            const FullDisk full(8000);
            EXPECT_EQ(signUp("new"), "errorRegister");
        }
        EXPECT_FALSE(accounts.userExists("new", "example.com"));
        EXPECT_FALSE(accounts.isEditLockHeld());
        EXPECT_TRUE(platform::folderIsAbsent(file("example.com\\new")));
    }
    EXPECT_EQ(signUp("new"), "");
}

// As when somebody goes on to another folder: that one waits for the session.
TEST_F(WebMailTest, ASearchEndsWhenNobodyWaitsForIt) {
    deliver("ann", "Inbox", "Subject: needle\r\n\r\n");
    logIn("ann");
    ASSERT_EQ(countIn("Inbox"), 1u);
    TCPSocket page;
    ASSERT_TRUE(page.connectTo(IPAddress("127.0.0.1"), std::uint16_t(port())));
    page.setMoreToCome(true);  // so the request arrives together with its end
    ASSERT_TRUE(
        page.send("GET /api/folder?folder=Inbox&searchText=needle&searchMode=searchSubject HTTP/1.1\r\n"
                  "Authorization: " +
                  sessionId + "\r\n\r\n"));
    page.close();
    EXPECT_TRUE(waitUntil([&] { return log().find("searchText=needle") != std::string::npos; }));
    EXPECT_EQ(get("folder").get("data").get("params").get("searchText").asText(), "");
}

TEST_F(WebMailTest, WhatCannotBeReadIsNotSavedOver) {
    struct Page {
        std::string file, name, form, error;
    };
    const Page pages[] = {
        {"delivery.ini", "filters", "useBlockList=true", "errorUpdate"},
        {"delivery.ini", "autoresponse", "subject=Away", "errorUpdate"},
        {"delivery.ini", "accountoptions", "redirectTo=a@example.net", "errorUpdate"},
        {"personal.ini", "personalinformation", "city=Oslo", "errorUpdate"},
        {"signtr.ini", "signatures", "signatureNew=", "errorUpdate"},
        {"pop3retr.ini", "pop3retrieval", "host=a.example", "errorUpdate"},
        {"addrbook.ini", "addressbookcontact", "displayName=A&emailAddress=a@example.net", "errorNewContact"},
    };
    for (const Page& page : pages) {
        logIn("ann");
        const UnreachableFolder unreadable(file("example.com\\ann\\" + page.file));
        get(page.name);
        EXPECT_EQ(errorOf(page.name, page.form), page.error) << page.name;
        EXPECT_TRUE(platform::isLink(file("example.com\\ann\\" + page.file))) << page.name;
    }
}

TEST_F(WebMailTest, ADomainAdministratorHearsWhenTheRegistryIsNotSaved) {
    Domain administered = domain("example.com");
    administered.useDomainAdmins = true;
    administered.domainAdmins.add("ann");
    registry.putDomain(administered);
    addManyUsers();
    logIn("ann");
    const std::string form = "enabled=true&domain=example.com&password=new&confirmPassword=new&username=";
    {
        const FullDisk full(8000);
        EXPECT_EQ(errorOf("user", form + "new"), "errorNew");
        get("user?user=bob@example.com");
        EXPECT_EQ(errorOf("user", form + "bob"), "errorUpdate");
        EXPECT_EQ(errorOf("domainadmindelete", "emailAddresses=bob@example.com"), "errorDelete");
    }
    EXPECT_FALSE(accounts.userExists("new", "example.com"));
    EXPECT_EQ(open("bob")->getPassword(), "secret");
}

}  // namespace
}  // namespace ovx
