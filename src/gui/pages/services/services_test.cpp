#include <filesystem>

#include "core/crypto/signatures.h"
#include "records/delivery/out_mail_settings.h"
#include "records/retrieval/pop3_retr_server_state.h"
#include "records/webmail/web_mail_settings.h"
#include "testing/gui/test_settings_sheet.h"
namespace ovx {
namespace {
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

using ServicePages = SettingsSheetTest;

TEST_F(ServicePages, AMistypedAddressComesBackToBeMended) {
    const std::string list = "Enable blocked IP addresses";
    configure("smtp", "enabled=1\nuseblockedips=1\n");
    goTo("SMTP", "IP restrictions");
    person.press("Blocked IP addresses/Add");
    person.press("IP address range");
    person.type("Upper IP address", "192.168.0.9");
    const std::pair<const char*, const char*> refusals[] = {{"192.168.0.x", "Invalid IP."},
                                                            {"", "Invalid IP."},
                                                            {"::", "Both IPs must be of same type."},
                                                            {"192.168.0.10", "Lower IP is greater than higher IP."}};
    for (const auto& [lower, refusal] : refusals) {
        person.type("Lower IP address", lower);
        person.press("OK");
        EXPECT_EQ(person.answer("Add blocked IP", "OK"), refusal);
        EXPECT_EQ(person.title(), "<New Blocked IP>");
        EXPECT_EQ(person.value("Lower IP address"), lower);
    }
    person.screenshot("IP address entry");
    person.type("Lower IP address", "0.0.0.0");
    person.press("OK");
    person.press("Block all");
    person.press("Block all");

    person.select(list, {0});
    person.press("Blocked IP addresses/Edit");
    person.type("Upper IP address", "255.255.255.255");
    person.press("OK");
    EXPECT_EQ(person.answer("Edit blocked IP", "OK"), "Entry already exists.");
    person.press("Reverse IP address lookup matches");
    person.type("Host / domain (*s allowed)", "*.example");
    person.press("OK");
    EXPECT_THAT(person.rows(list), ElementsAre("Reverse Lookup=*.example", "0.0.0.0-255.255.255.255",
                                               "::-FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF"));
}

TEST_F(ServicePages, WhatIsGoneIsEmptiedBySaveAlone) {
    const struct {
        const char *node, *file, *settings, *refusal;
    } cases[] = {{"POP3", "pop3", "usesslexplicit=1\nsslcertificate=gone\n", "The POP3 SSL certificate is invalid."},
                 {"Webmail", "webmail",
                  "enableautosignups=1\nplaceingroup=gone\n{ signupdomains\n{ -\ndomain=example.org\n"
                  "useonlyvisibleondomain=0\nonlyvisibleondomain=\n}\n}\n",
                  "Place in group option is invalid."},
                 {"LDAP", "ldap", "usedefault=1\ndefault=gone\n", nullptr}};  // which is off since the start
    for (const auto& c : cases) {
        configure(c.file, std::string("enabled=1\n") + c.settings);
        goTo(c.node);
        person.type("Maximum connections", "3");
        if (c.refusal) {
            EXPECT_EQ(refusedSave(), c.refusal);
        }
        person.press("Enable service");
        save();
        EXPECT_THAT(read(std::string("config\\") + c.file + ".ini"), testing::Not(HasSubstr("gone")));
    }
}

TEST_F(ServicePages, SMTPLeavesTheAntiSpamOptionsAloneAndWarnsAfterSaving) {
    configure("smtp", "enabled=1\nusesmtpauth=0\nusesmtpauthlogin=0\n");
    goTo("SMTP", "Relaying access");
    SMTPSettings elsewhere = inForce<SMTPSettings>();  // as Remote Admin saves it meanwhile
    elsewhere.spam.useBayes = !elsewhere.spam.useBayes;
    elsewhere.maxHopCount = 31;
    ASSERT_TRUE(server.updateSettings(elsewhere));
    person.press("Enable SMTP authentication");
    person.press("Save");
    EXPECT_EQ(person.answer("Warning", "OK"),
              "SMTP authentication has been enabled but no authentication method is enabled.");
    EXPECT_FALSE(person.isEnabled("Save"));
    EXPECT_TRUE(inForce<SMTPSettings>().useSmtpAuth);
    EXPECT_EQ(inForce<SMTPSettings>().spam, elsewhere.spam);
    EXPECT_EQ(inForce<SMTPSettings>().maxHopCount, 31u);
}

TEST_F(ServicePages, SignUpsPickAmongTheAccounts) {
    configure("webmail", "enabled=1\nusecloneuser=1\n");
    goTo("Webmail", "Automatic sign-ups");
    person.press("Enable automatic sign-ups");
    person.press("Select");
    person.select("User", {0});
    person.press("OK");
    person.press("Allowed sign-up domains/Add");
    person.type("Domain", "example.org");
    person.press("Only allow sign-up via domain");
    person.screenshot("Sign-up domain");
    person.press("OK");
    EXPECT_EQ(person.answer("Add sign-up domain", "OK"), "Only visible to domain option is invalid.");
    person.type("Only allow sign-up via domain", "mail.example.org");
    person.press("OK");
    EXPECT_THAT(person.rows("Allowed sign-up domains"), ElementsAre("example.org|mail.example.org"));
    save();
    EXPECT_EQ(inForce<WebMailSettings>().cloneUser.getAddress(), "ann@example.org");
}

TEST_F(ServicePages, ADatabaseIsCompiledBeforeItIsSavedButNeverOverTheServersFiles) {
    configure("ldap", "enabled=1\n{ dbs\n{ -\nname=broken\nfilepath=config\\ldap.ini\\no.ldap\n}\n}\n");
    goTo("LDAP", "LDAP databases");
    person.press("Add");
    person.type("Name", "BROKEN");
    person.press("OK");
    person.answer("LDAP database already exists", "OK");

    person.press("Add");
    person.type("Name", "staff");
    person.press("OK");
    const std::string proposed = person.value("Output file path");
    person.press("Compile records from: domains/Add");
    person.select("Domain", {0});
    person.press("OK");
    person.press("Compile records from: domains/Add");
    EXPECT_EQ(person.answer("Add domains", "OK"), "All available domains have already been added.");
    person.type("Output file path", "config/accounts/USERS.ini");
    person.press("OK");
    EXPECT_EQ(person.answer("Add database", "OK"), "The database has an invalid file path.");
    person.type("Output file path", proposed);
    person.press("OK");
    person.answer("Compile LDAP database", "Yes");
    person.answer("Compile LDAP databases", "Yes");
    person.awaitEnabled("OK");
    EXPECT_EQ(person.answer("LDAP database compiler", "OK"), "Compile completed.");
    EXPECT_THAT(person.rows("Summary"), ElementsAre("staff|1 accepted and 0 conflicted out of 1 records."));
    EXPECT_TRUE(platform::fileExists("config\\ldap\\staff.ldap"));
    person.press("Close");

    person.press("Compile all");
    person.answer("Compile all LDAP databases", "Yes");
    person.awaitEnabled("OK");
    EXPECT_EQ(person.answer("LDAP database compiler", "OK"), "Completed with 1 failure.");
    person.screenshot("LDAP database compiler");
    EXPECT_THAT(person.rows("Summary"), ElementsAre(StartsWith("broken|Error - "), StartsWith("staff|1")));
}

TEST_F(ServicePages, ADKIMKeyIsNeverReplacedUnasked) {
    const std::string generating = "Generate DKIM key", file = "config\\dkim\\example.org.pem";
    configure("outmail", "enabled=1\ndkimdefaultdomain=EXAMPLE.org\n");
    goTo("Outgoing email", "DKIM");
    person.press("Add");
    person.type("Domain", "../example.org");
    person.press(generating);
    EXPECT_EQ(person.answer(generating, "OK"), "The DKIM domain is invalid.");
    person.type("Domain", "example.org");
    person.type("Selector", "mail");
    EXPECT_EQ(person.value("DNS TXT record name"), "");
    person.press("OK");
    EXPECT_THAT(person.answer(generating, "Yes"), HasSubstr("you have not generated"));
    EXPECT_THAT(person.answer(generating, "OK"), StartsWith("DKIM key generated successfully."));
    const std::string key = read(file);

    person.type("Domain", "Example.ORG");
    person.type("Selector", "");
    person.press(generating);
    EXPECT_THAT(person.answer(generating, "No"), HasSubstr("will overwrite"));
    EXPECT_EQ(read(file), key);
    person.type("Selector", "mail");
    person.screenshot("DKIM domain");
    std::string error;
    EXPECT_EQ(person.value("DNS TXT record name"), "mail._domainkey.Example.ORG");
    EXPECT_EQ(person.value("DNS TXT record value"), "v=DKIM1; k=rsa; p=" + getRsaPublicKeyText(file, error).value());
    person.press("OK");
    EXPECT_THAT(person.rows("DKIM domains"), ElementsAre("Example.ORG|mail|Yes"));

    person.select("DKIM domains", {0});
    person.press("Delete");
    person.answer("Delete DKIM domains", "Yes");
    EXPECT_FALSE(person.isEnabled("Save"));  // the default outlives its entry
}

TEST_F(ServicePages, ACancelledRouteLeavesTheListAsItWas) {
    configure("outmail", "enabled=1\n{ staticroutes\n{ -\ndomain=a.example\n}\n{ -\ndomain=b.example\n}\n}\n");
    goTo("Outgoing email", "Static routes");
    person.select("Static routes", {1});
    person.press("Edit");
    person.type("Domain", "A.example");
    person.press("OK");
    EXPECT_EQ(person.answer("Edit static route", "OK"), "A static route for that domain already exists.");
    person.press("Enable static route");
    person.screenshot("Static route - grey");
    EXPECT_FALSE(person.isEnabled("Test outgoing route"));
    person.press("Cancel");
    EXPECT_FALSE(person.isEnabled("Save"));
}

TEST_F(ServicePages, ClearingTheQueueSavesNothing) {
    configure("outmail", "enabled=1\n");
    for (const char* file : {"1.ini", "1.txt", "2.ini", "2.txt"}) write(std::string("config\\outmail\\") + file, "x");
    goTo("Outgoing email", "Advanced");
    person.type("Maximum queue size", "9");
    person.press("Clear queue");
    person.answer("Clear outgoing email queue", "Yes");
    EXPECT_EQ(person.answer("Clear outgoing email queue", "OK"),
              "The Outgoing Email Queue has been cleared.\n\n2 emails were deleted.");
    EXPECT_TRUE(std::filesystem::is_empty("config/outmail"));
    EXPECT_TRUE(person.isEnabled("Save"));
}

TEST_F(ServicePages, ARetrievalKeepsItsHistoryThroughARefusedSave) {
    const auto history = [this] {
        return POP3RetrServerState::statePath("config\\pop3retr\\",
                                              inForce<POP3RetrSettings>().retrievals.at(0).connection);
    };
    goTo("POP3 retrievals");
    person.press("Enable POP3 retrievals");
    person.showTab("Automatic POP3 retrievals");
    person.press("Add");
    person.press("OK");
    EXPECT_EQ(person.answer("Add POP3 retrieval", "OK"), "No host address provided.");
    person.type("Host", "pop.example.net");
    person.type("User", "all");
    person.press("Enable email header delivery");
    person.press("Deliver to email addresses in email header (to, cc and bcc)/Add");
    person.type("Domain", "example.net");
    person.press("Convert email addresses to domain");
    person.type("Convert email addresses to domain", "example.org");
    person.screenshot("Delivery domain");
    person.press("OK");
    EXPECT_THAT(person.rows("Only deliver to email addresses for domains"), ElementsAre("example.net -> example.org"));
    person.press("OK");
    EXPECT_THAT(person.rows("POP3 retrievals"), ElementsAre("1 - all@pop.example.net"));

    person.press("Download all now");
    person.answer("Unsaved changes", "Discard");
    EXPECT_EQ(person.answer("Download all now", "OK"), "POP3 retrievals are currently disabled.");
    save();
    write(history(), "seen");

    person.select("POP3 retrievals", {0});
    person.press("Edit");
    person.type("Password", "changed");
    person.press("OK");
    person.type("Poll frequency (minutes)", "");
    EXPECT_EQ(refusedSave(), "The polling frequency is too short.");
    person.type("Poll frequency (minutes)", "5");
    save();
    EXPECT_EQ(read(history()), "seen");
}

}  // namespace
}  // namespace ovx
