#include <map>

#include "accounts/edit_session.h"
#include "core/settings/password_mask.h"
#include "records/retrieval/pop3_retr_server_state.h"
#include "testing/remoteadmin/test_admin.h"
namespace ovx {
namespace {
using Form = AdminClient::Form;
using testing::HasSubstr, testing::Not;

constexpr std::string_view saved = R"({"data":{"locked":false,"reinitRequired":true,"warnings":null}})";

std::string ipLine(const JsonValue& entry) {
    const std::map<std::string, std::string> fronts{{"ipOfHost", "h="},  {"reverse", "r="}, {"sender", "s="},
                                                    {"recipient", "d="}, {"host", "n="},    {"localIP", "localip"}};
    const auto front = fronts.find(entry.get("type").asText());
    return front == fronts.end() ? entry.get("display").asText() : front->second + entry.get("host").asText();
}

// As a page posts back what it got.
Form formOf(const JsonValue& data) {
    Form form;
    for (const auto& [key, value] : data.members()) {
        std::string text = value.isText() ? value.asText() : writeCompactJson(value);
        if (value.isList() && (!value.at(0).isObject() || value.at(0).has("ipUpper"))) {
            text.clear();
            for (std::size_t i = 0; i < value.size(); ++i) text += value.at(i).asText(ipLine(value.at(i))) + "\r\n";
        }
        form.emplace_back(key, text);
    }
    return form;
}

std::string compact(std::string_view json) { return writeCompactJson(parseJson(json).value()); }

// Whether `all` has whatever `part` says.
bool holds(const JsonValue& all, const JsonValue& part) {
    if (all.isList() && all.size() != part.size()) return false;
    for (std::size_t i = 0; all.isList() && i < all.size(); ++i)
        if (!holds(all.at(i), part.at(i))) return false;
    for (const auto& [key, member] : part.members())
        if (!holds(all.get(key), member)) return false;
    return part.size() > 0 || all == part;
}

std::string everyCondition() {
    std::string all = R"({"type":"all","openBrackets":2}, {"type":"spam","joiner":"or","not":true},
        {"type":"containsAttachments","closeBrackets":2}, {"type":"size","larger":true,"size":500},
        {"type":"bayesScore","larger":false,"size":60},
        {"type":"accountExists","who":"allRecipients","accountExists":true},
        {"type":"application","application":"/bin/sh","arguments":"%s","returnValue":"1:*","hideWindow":true},
        {"type":"headerLine","headerName":"Subject","match":{"matchType":"endsWith","value":"a\nb","list":true}})";
    for (const char* type : {"smtpSender", "smtpRecipients", "hostname", "ipAddress", "rdns", "customEvent",
                             "attachmentName", "charset", "header", "xHeader", "body", "message"})
        all += R"(,{"type":")" + std::string(type) +
               R"(","match":{"matchType":"contains","value":"é","caseSensitive":true}})";
    return all;
}
const std::string everyAction = R"(
    {"type":"redirectTo","addresses":["a@x.org","b@x.org"]}, {"type":"addRecipients","addresses":["a@x.org"]},
    {"type":"renameRecipients","match":{"value":"a"},"renameTo":"b@x.org"},
    {"type":"removeRecipients","match":{"value":"a"}},
    {"type":"removeAllRecipients"}, {"type":"renameSender","sender":"a@x.org"}, {"type":"markAsSpam"},
    {"type":"unmarkAsSpam"},
    {"type":"addCustomEvent","event":"E"}, {"type":"removeCustomEvent","match":{"value":"E"}},
    {"type":"placeInDirectory","directory":"Junk"}, {"type":"editHeader","headerLine":"Subject","value":"new"},
    {"type":"addSignature","textSignature":"a\r\nb","htmlSignature":"<p>"},
    {"type":"stripAttachments","match":{"value":".exe"},"insertBlockedAttachmentMessage":true},
    {"type":"renameAttachments","match":{"value":".exe"},"renameTo":"x.txt"},
    {"type":"stripAllAttachments","insertBlockedAttachmentMessage":true},
    {"type":"sendMailTo","from":"a@x.org","recipients":["b@x.org","c@x.org"],"subject":"S","body":"B"},
    {"type":"sendMailToRecipients","from":"a@x.org","bodyFile":"/bin/sh","bodyFromFile":true},
    {"type":"sendCopyTo","addresses":["a@x.org"]}, {"type":"replyWith","from":"####ADMINEMAIL####","subject":"S"},
    {"type":"addTextToFile","file":"log.txt","text":"T"}, {"type":"copyAllAttachmentsToDir","directory":"temp"},
    {"type":"executeApplication","application":"/bin/sh","parameters":"-c true","hideWindow":true},
    {"type":"stopFiltering"}, {"type":"deleteMail"}, {"type":"convertToHtml"})";

struct Filled {
    std::string path, file;
    Form form;  // each password in it is "s3cret"
};
const std::vector<Filled>& filledSettings() {
    const std::pair<std::string, std::string> blocked{
        "blockedIPs", "192.0.2.1\r\n10.0.0.1-10.0.0.9\nh=a.org\nr=*.b.org\nlocalip\n::1"};
    static const std::vector<Filled> all{
        {"general",
         "mailserver",
         {{"skeletonPass", "s3cret"},
          {"odbcConnectString", "DSN=a;PWD=s3cret;UID=b"},
          {"insertCopyOfLoopedMailsInto", "a@x.org"},
          {"ipLookupMode", "ip6ip4"},
          {"antiHammerSafeIPs", "::1"}}},
        {"logging",
         "logging",
         {{"services", R"([{"serviceName":"SMTP","depth":"normal-debug"},{"serviceName":"pop3","depth":"none"}])"}}},
        {"remoteadmin", "remoteadmin", {blocked, {"bindMethod", "ips"}, {"bindIPs", "127.0.0.1\n::1"}}},
        {"smtp", "smtp", {blocked, {"authPass", "s3cret"}, {"relaySafeIPs", "10.0.0.1"}}},
        {"pop3", "pop3", {blocked}},
        {"imap4", "imap4", {blocked}},
        {"webmail",
         "webmail",
         {{"domainTemplates", R"([{"domain":"a.org","dir":"pages\\"}])"},
          {"adminAddress", "a@x.org"},
          {"baseMessage", "a\r\nb"},
          {"signupDomains", R"([{"domain":"a.org","useOnlyVisibleOnDomain":true,"onlyVisibleOnDomain":"b.org"}])"}}},
        {"ldap", "ldap", {{"databases", R"([{"enabled":true,"name":"staff","usePassword":true,"password":"s3cret",
            "outputFilePath":"config\\ldap\\staff.ldap","domains":["a.org"],"groups":["G"],
            "sharedAddressBooks":["B"]}])"}}},
        {"outmail",
         "outmail",
         {{"method", "relay"},
          {"relayPass", "s3cret"},
          {"localIPs", R"([{"domain":"a.org","ip":"::1"}])"},
          {"dkims", R"([{"enabled":true,"domain":"a.org","selector":"one"}])"},
          {"staticRoutes", R"([{"enabled":true,"domain":"a.org","useQueueLifeMins":true,"queueLifeMins":7,
            "route":{"method":"relay","relayHost":"h","relayPort":2525,"implicitSSLPort":1,"relayPass":"s3cret"}}])"}}},
        {"pop3retrievals",
         "pop3retr",
         {{"autos", R"([{"connection":{"enabled":true,"host":"h","port":995,"user":"u","password":"s3cret"},
            "addresses":["a@x.org"],"useHeaderAddresses":true,"checkHeaders":"To\nCc",
            "domains":[{"domain":"a.org","useConvertDomain":true,"convertDomain":"b.org"}]}])"}}},
        {"spam",
         "smtp",
         {{"spamBlackList", "s=*@a.org\nd=b@x.org\nn=*.c.org"},
          {"spamTrapAddresses", "a@x.org\nb@x.org"},
          {"spamRBLs",
           R"([{"enabled":true,"name":"One","useIP4":true,"dnsLookupStr":"####REVERSEFROMIP####.a.org"}])"}}},
        {"contentfiltering",
         "contentfiltering",
         {{"rules", R"([{"enabled":true,"name":"All","conditions":[)" + everyCondition() + R"(],"actions":[)" +
                        everyAction + "]}]"}}},
        {"antivirusfiltering",
         "antivirusfiltering",
         {{"scanners", R"([{"enabled":true,"name":"S","application":"/bin/sh","returnValue":"1,3:*",
            "scanOrigin":"outgoing","threadPriority":"higher","actions":[{"type":"copyAllInfectedPartsToDir",
            "directory":"temp"},
            {"type":"stripAllInfectedParts","insertBlockedAttachmentMessage":true},)" +
                           everyAction + "]}]"}}},
    };
    return all;
}

using SettingsApi = RemoteAdminTest;

TEST_F(SettingsApi, ShowsWhatWasPostedButNoPasswordAndTakesItBackUnchanged) {
    ASSERT_TRUE(createFolderPath("pages"));
    for (const auto& [path, file, form] : filledSettings()) {
        SCOPED_TRACE(path);
        ASSERT_EQ(admin.post(path, form).error(), "");
        const std::string before = read("config\\" + file + ".ini");
        const AdminReply shown = admin.get(path);
        EXPECT_THAT(shown.body, Not(HasSubstr("s3cret")));
        for (auto [key, text] : form) {
            replaceAll(text, "s3cret", passwordMask);
            if (!text.starts_with('[') || key == "services") continue;
            EXPECT_TRUE(holds(shown[key], parseJson(text).value())) << writeStyledJson(shown[key]);
        }
        EXPECT_TRUE(admin.post(path, formOf(shown.data()))["reinitRequired"].asBool());
        EXPECT_EQ(read("config\\" + file + ".ini"), before);
    }
    EXPECT_EQ(server.getSettings<MailServerSettings>()->odbcConnectString.str(), "DSN=a;PWD=s3cret;UID=b");
    EXPECT_EQ(server.getSettings<LoggingSettings>()->levelOf("smtp"), LogFile::Level::debug);
    EXPECT_EQ(server.getSettings<SMTPSettings>()->blockedIPs.getEntryCount(), 6u);
    EXPECT_EQ(admin.get("spam").data().size(), 122u);
    EXPECT_THAT(log(), Not(HasSubstr("s3cret")));
}

TEST_F(SettingsApi, EachFlagAndNumberHasAMemberOfItsOwn) {
    for (const Filled& endpoint : filledSettings()) {
        JsonValue expected = admin.get(endpoint.path).data();
        for (const auto& [key, value] : JsonValue::Object(expected.members())) {
            if ((!value.isBool() && !value.isInt()) || key == "isEnabled" || key == "useSPAM") continue;
            const JsonValue other = value.isBool() ? JsonValue(!value.asBool()) : JsonValue(value.asInt() + 1);
            if (!admin.post(endpoint.path, {{key, writeCompactJson(other)}}).error().empty()) continue;
            expected[key] = other;
            const AdminReply shown = admin.get(endpoint.path);
            expected["shown"] = shown["shown"];
            ASSERT_EQ(writeStyledJson(shown.data()), writeStyledJson(expected)) << endpoint.path;
        }
    }
}

TEST_F(SettingsApi, ARefusalHasItsKeyAndChangesNothing) {
    const std::pair<std::string, std::string> on{"isEnabled", "TRUE"};
    const std::tuple<std::string, Form, std::string> cases[] = {
        {"general", {{"threadPoolSize", "49"}}, "errorThreadPoolInvalid"},
        {"general", {{"maxMailSizeKB", "many"}}, "errorMaxMailSizeTooSmall"},
        {"logging", {{"fileSizeKB", "0"}}, "errorLoggingFileSizeTooShort"},
        {"remoteadmin", {on, {"ports", "0"}, {"idleTimeoutSecs", "4"}}, "errorRemoteAdminPort"},
        {"smtp", {on, {"maxHopCount", "1"}}, "errorSmtpMaxHopCountTooShort"},
        {"pop3", {on, {"useSSLExplicit", "true"}}, "errorPop3SslCertInvalid"},
        {"imap4", {on, {"bindMethod", "ips"}}, "errorImap4NoBindIps"},
        {"webmail", {{"domainTemplates", R"([{"domain":"a b","dir":"temp"}])"}}, "errorWebMailInvalidDomain"},
        {"ldap",
         {{"databases", R"([{"name":"one","outputFilePath":"config/smtp.ini"}])"}},
         "errorLdapDatabaseInvalidFilePath"},
        {"outmail", {{"localIPs", R"([{"domain":"a.org","ip":1}])"}}, "errorOutMailLocalIPInvalidIP"},
        {"outmail",
         {{"staticRoutes", R"([{"domain":"a.org"},{"domain":"A.org"}])"}},
         "errorOutMailStaticRouteAlreadyExists"},
        {"outmail", {{"dkims", R"([{"domain":"a.org","enabled":"true"}])"}}, "errorOutMailDKIMInvalidSelector"},
        {"pop3retrievals",
         {{"autos", R"([{"connection":{"enabled":true,"host":"h","port":true}}])"}},
         "errorPop3RetrInvalidPort"},
        {"spam", {{"useSPAM", "true"}, {"useDNS", "true"}, {"dns", "\r\n"}}, "errorSpamNoDNS"},
        {"spam",
         {{"useSPAM", "true"},
          {"useDKIM", "true"},
          {"useDKIMFAILAddCustomEvent", "true"},
          {"dkimFAILAddCustomEvent", ""}},
         "errorSaveFailed"},
        {"contentfiltering", {{"rules", "[null]"}}, "errorContentFilterInvalidName"},
        {"contentfiltering",
         {{"rules", R"([{"name":"Off","conditions":[{"type":"body"}]}])"}},
         "errorContentFilterInvalidString"},
        {"contentfiltering",
         {{"rules", R"([{"name":"A","enabled":true,"conditions":[]}])"}},
         "errorContentFilterRuleNoConditions"},
        {"contentfiltering",
         {{"rules",
           R"([{"name":"A","enabled":true,"conditions":[{"type":"all"}],
           "actions":[]}])"}},
         "errorContentFilterRuleNoActions"},
        {"antivirusfiltering", {{"scanners", R"([{"name":"a"},{"name":"A"}])"}}, "errorAntivirusScannerAlreadyExists"},
        {"wizardstaticroute", {{"domain", "a.org"}, {"method", "relay"}}, "errorWizardStaticRouteNoRelayHost"},
    };
    for (const auto& [path, form, error] : cases) {
        const std::string before = admin.get(path).body;
        EXPECT_EQ(admin.post(path, form).text(), R"({"data":null,"errors":[")" + error + "\"]}");
        EXPECT_EQ(admin.get(path).body, before) << error;
    }
    EXPECT_THAT(log(), HasSubstr("127.0.0.1 -> Failed: Action=[Create Wizard Static Route], Details=[a.org], Error=["));
}

// A list is taken whole or not at all.
TEST_F(SettingsApi, AFaultyEntryRefusesItsListAndIsNamed) {
    admin.post("contentfiltering", {{"rules", R"([{"name":"A"}])"}});
    EXPECT_EQ(admin.post("spam", {{"spamBlackList", "10.0.0.1;10.0.0.1\r\n\n s=*@x.org \n10.0.0.2-10.0.0.9"}}).text(),
              saved);
    const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
        {"spam", "spamBlackList", "10.0.0.1\n300.1.1.1\ns=*@x.org", "300.1.1.1"},
        {"spam", "spamBlackList", "10.0.0.9-10.0.0.1", "10.0.0.9-10.0.0.1"},
        {"spam", "spamRBLs", R"([{"name":"x","enabled":true,"useIP4":true}])", "x"},
        {"smtp", "relaySafeIPs", "192.168.0.x-192.168.0.9", "192.168.0.x-192.168.0.9"},
        {"pop3", "blockedIPs", R"(["10.0.0.1"])", R"(["10.0.0.1"])"},
        {"general", "insertCopyOfLoopedMailsInto", R"(["a@x.org","b"])", "b"},
        {"webmail", "adminAddresses", R"(["a@x.org",7])", "7"},
        {"outmail", "dkims", "[7]", "7"},
        {"contentfiltering", "rules", "{}", "{}"},
        {"contentfiltering", "rules", std::string(5000, '['), std::string(200, '[')},
        {"contentfiltering", "rules", "\xFF", "ÿ"},
    };
    for (const auto& [path, key, text, entry] : cases) {
        const std::string before = admin.get(path).body;
        const auto answer = admin.post(path, {{key, text}});
        EXPECT_EQ(answer.error(), "errorListEntry") << key;
        EXPECT_EQ(answer["field"].asText(), key);
        EXPECT_EQ(answer["entry"].asText(), entry);
        EXPECT_EQ(admin.get(path).body, before) << key;
    }
    // Without one of its conditions a rule would delete more.
    for (const std::string part : {"conditions", "actions"}) {
        const std::string rules = R"([{"name":"A",")" + part + R"(":[{"type":"spam"},{"type":"none"}]}])";
        EXPECT_EQ(admin.post("contentfiltering", {{"rules", rules}})["field"].asText(), part);
    }
}

TEST_F(SettingsApi, ReadsAFileThatWasEditedByHandAndNeverWritesOverOneThatItCannotRead) {
    write("config\\smtp.ini", "maxhopcount=7\n");
    EXPECT_EQ(admin.post("spam", {{"useHost", "true"}}).text(), saved);
    EXPECT_THAT(read("config\\smtp.ini"), HasSubstr("maxhopcount=7"));
    write("config\\logging.ini", "filesizekb=9\n");
    EXPECT_EQ(admin.get("logging")["fileSizeKB"].asInt(), 9);

    const UnreachableFolder unreadable("config\\smtp.ini");
    EXPECT_EQ(admin.post("smtp", {{"maxHopCount", "8"}}).error(), "errorSaveFailed");
    EXPECT_EQ(admin.get("smtp")["maxHopCount"].asInt(), 7);
}

TEST_F(SettingsApi, GeneralSettingsAreLockedWhileAccountsAreEdited) {
    Accounts::Errors errors;
    const EditHandle edit = server.getAccounts().beginEdit(true, errors);
    EXPECT_EQ(admin.post("general", {{"adminUser", "other"}}).text(),
              R"({"data":{"locked":true,"reinitRequired":false}})");
    EXPECT_EQ(admin.get("general")["adminUser"].asText(), "admin");
}

TEST_F(SettingsApi, WhatIsRenamedKeepsItsPassword) {
    for (const auto& [path, file, form] : filledSettings()) admin.post(path, form);
    admin.post("outmail",
               {{"staticRoutes", R"([{"domain":"b.org","originalDomain":"a.org","route":{"relayPass":"**********"}},
                                                {"domain":"c.org","route":{"relayPass":"**********"}}])"}});
    EXPECT_EQ(server.getSettings<OutMailSettings>()->staticRoutes[0].route.relayPass.text, "s3cret");
    EXPECT_EQ(server.getSettings<OutMailSettings>()->staticRoutes[1].route.relayPass.text, "");

    const auto renameDatabase = [&](const std::string& file) {
        return admin.post(
            "ldap",
            {{"databases",
              R"([{"name":"people","usePassword":true,"password":"**********","outputFilePath":")" + file + "\"}]"}});
    };
    EXPECT_EQ(renameDatabase("config/ldap/people.ldap").error(), "errorSaveFailed");
    EXPECT_EQ(renameDatabase("config/ldap/staff.ldap").text(), saved);
    EXPECT_EQ(server.getSettings<LDAPSettings>()->databases.at(0).pass.text, "s3cret");
}

TEST_F(SettingsApi, AFormLeavesAloneWhatOthersChangedAndABodyThatIsNoneIsRefused) {
    AdminClient another(system);
    ASSERT_EQ(another.logIn().error(), "");
    Form form;
    const AdminReply shown = admin.get("smtp");
    for (const auto& [key, value] : shown.data().members())
        if (!value.isList()) form.emplace_back(key, value.isText() ? value.asText() : writeCompactJson(value));
    ASSERT_EQ(another.post("smtp", {{"maxHopCount", "31"}}).text(), saved);
    std::ranges::find(form, "maxRecipientsPerMail", &Form::value_type::first)->second = "77";
    ASSERT_EQ(admin.post("smtp", form).error(), "");
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxHopCount, 31u);
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxRcptPerMail, 77u);

    EXPECT_EQ(admin.send("POST /api/smtp", "application/json", R"({"maxHopCount":5})").error(), "errorSaveFailed");
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxHopCount, 31u);
}

TEST_F(SettingsApi, AFormIsHeldAgainstWhatItShowed) {
    const auto hops = [&] { return server.getSettings<SMTPSettings>()->maxHopCount; };
    ASSERT_EQ(admin.post("smtp", {{"maxHopCount", "31"}}).text(), saved);  // a script says what is to be
    std::string token = admin.get("smtp")["shown"].asText();
    EXPECT_EQ(admin.get("smtp")["shown"].asText(), token);

    // Another tab of the same login.
    ASSERT_EQ(admin.post("smtp", {{"maxHopCount", "33"}}).text(), saved);
    EXPECT_NE(admin.get("smtp")["shown"].asText(), token);

    for (const char* recipients : {"77", "78"}) {  // who goes on editing sends the token of each answer
        const AdminReply reply =
            admin.post("smtp", {{"shown", token}, {"maxHopCount", "31"}, {"maxRecipientsPerMail", recipients}});
        EXPECT_TRUE(reply["reinitRequired"].asBool());
        EXPECT_NE(std::exchange(token, reply["shown"].asText()), reply["shown"].asText());
        EXPECT_EQ(hops(), 33u);
    }
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxRcptPerMail, 78u);

    // A token of other settings, or of another login, is as good as none.
    for (const std::string& other : {admin.get("imap4")["shown"].asText(), std::string("x")}) {
        ASSERT_EQ(admin.post("smtp", {{"maxHopCount", "33"}}).text(), saved);
        EXPECT_EQ(admin.post("smtp", {{"shown", other}, {"maxHopCount", "31"}}).error(), "");
        EXPECT_EQ(hops(), 31u);
    }
}

TEST_F(SettingsApi, DownloadHistoriesFollowTheirRetrievals) {
    const auto retrieval = [](std::string user, std::string_view password, std::string original = {}) {
        return R"({"originalHost":"h","originalUser":")" + original + R"(","connection":{"host":"h","user":")" + user +
               R"(","password":")" + std::string(password) + "\"}}";
    };
    const auto historyOf = [](std::string_view user, std::string_view password) {
        POP3RetrConnection connection;
        std::tie(connection.host, connection.user, connection.password) = std::tuple("h", user, password);
        return POP3RetrServerState::statePath("config\\pop3retr\\", connection);
    };
    const std::pair<std::string, std::string> accounts[] = {
        {"ann", "1"}, {"ann", "2"}, {"bob", "3"}, {"cid", "4"}, {"dan", "5"}};
    std::string all;
    for (const auto& [user, password] : accounts) {
        all += (all.empty() ? "[" : ",") + retrieval(user, password);
        ASSERT_TRUE(createFilePath(historyOf(user, password)));
        write(historyOf(user, password), password);
    }
    ASSERT_EQ(admin.post("pop3retrievals", {{"autos", all + "]"}}).text(), saved);

    // Both of Ann's stay, Bob gets another password, Cid goes, and Dan is posted as if he were new.
    const std::string changed = "[" + retrieval("ann", passwordMask, "ann") + "," +
                                retrieval("ann", passwordMask, "ann") + "," + retrieval("bob", "6", "bob") + "," +
                                retrieval("dan", "5") + "]";
    ASSERT_EQ(admin.post("pop3retrievals", {{"autos", changed}}).text(), saved);
    EXPECT_EQ(server.getSettings<POP3RetrSettings>()->retrievals.at(1).connection.password.str(), "2");
    EXPECT_EQ(read(historyOf("ann", "1")) + read(historyOf("ann", "2")) + read(historyOf("bob", "6")) +
                  read(historyOf("dan", "5")),
              "1235");
    EXPECT_TRUE(platform::fileIsAbsent(historyOf("bob", "3")) && platform::fileIsAbsent(historyOf("cid", "4")));

    const AdminReply warned =
        admin.post("pop3retrievals", {{"isEnabled", "true"}, {"useSpamBayesianForAutos", "true"}});
    EXPECT_EQ(writeCompactJson(warned["warnings"]), R"(["warningPop3RetrBayesNotAvailable"])");
}

TEST_F(SettingsApi, TextsGetTheLineEndsOfMail) {
    ASSERT_EQ(admin.post("webmail", {{"baseMessage", "a\nb"}}).text(), saved);
    ASSERT_EQ(admin
                  .post("contentfiltering", {{"rules", R"([{"name":"Sign","enabled":true,"conditions":[{"type":"all"}],
                        "actions":[{"type":"addSignature","textSignature":"a\nb","htmlSignature":"a<br>\nb"}]}])"}})
                  .text(),
              saved);
    EXPECT_EQ(server.getSettings<WebMailSettings>()->baseMessage.text, "a\r\nb");
    const JsonValue action = admin.get("contentfiltering")["rules"].at(0).get("actions").at(0);
    EXPECT_EQ(action.get("textSignature").asText(), "a\r\nb");
}

TEST_F(SettingsApi, AVanishedProgramStandsInTheWayOnlyOfChangesToItsOwnFilter) {
    write("tool", "");
    admin.post("contentfiltering", {{"rules", R"([{"name":"Run","enabled":true,"conditions":[{"type":"all"}],
                                                   "actions":[{"type":"executeApplication",
                "application":"tool"}]}])"}});
    admin.post("antivirusfiltering",
               {{"scanners", R"([{"name":"Run","enabled":true,"application":"tool","returnValue":"1",
                                                        "actions":[{"type":"deleteMail"}]}])"}});
    ASSERT_TRUE(platform::removeFile("tool"));
    for (const auto& [path, key, error] :
         {std::tuple("contentfiltering", "rules", "errorContentFilterFileNotExist"),
          std::tuple("antivirusfiltering", "scanners", "errorAntivirusApplicationNoExist")}) {
        JsonValue list = admin.get(path)[key];
        ASSERT_EQ(list.size(), 1u);
        list.append(JsonValue::Object{{"name", "New"}});
        std::string text = writeCompactJson(list);
        EXPECT_EQ(admin.post(path, {{key, text}}).text(), saved);
        replaceAll(text, R"("name":"Run")", R"("name":"Other")");
        EXPECT_EQ(admin.post(path, {{key, text}}).error(), error);

        // Without its lists it keeps them, and can be switched off.
        EXPECT_EQ(admin.post(path, {{key, R"([{"name":"Off","originalName":"Run"}])"}}).text(), saved);
        EXPECT_EQ(admin.get(path)[key].at(0).get("actions").size(), 1u);
    }
}

TEST_F(SettingsApi, ChangesTheTextsThatItKnows) {
    const AdminReply reply = admin.post(
        "messages", {{"messages", R"([{"id":"signatureDefault","text":"a\r\nb"},{"id":"APPNAME","text":"x"},3])"}});
    EXPECT_EQ(reply.text(), R"({"data":{"reinitRequired":true}})");
    const JsonValue messages = admin.get("messages")["messages"];
    ASSERT_EQ(messages.size(), 30u);
    EXPECT_EQ(messages.at(22).get("text").asText(), "a\r\nb");
    EXPECT_NE(messages.at(22).get("default").asText(), "a\r\nb");
    admin.post("messages", {{"messages", writeCompactJson(messages)}});
    EXPECT_EQ(platform::listNames("config\\messages")->size(), 1u);

    const std::string token = admin.get("messages")["shown"].asText();
    admin.post("messages", {{"messages", R"([{"id":"signatureDefault","text":"theirs"}])"}});
    admin.post("messages", {{"messages", writeCompactJson(messages)}, {"shown", token}});
    EXPECT_EQ(admin.get("messages")["messages"].at(22).get("text").asText(), "theirs");
}

TEST_F(SettingsApi, TheWizardSavesServiceAfterServiceUntilOneFails) {
    admin.post("ldap", {{"ports", ""}});
    const Form form{{"usePOP3", "true"}, {"useSMTPAuth", "false"}, {"useLDAP", "true"}, {"useOutMail", "true"}};
    EXPECT_EQ(admin.post("wizardservices", form).error(), "errorSaveFailed");
    EXPECT_THAT(log(), HasSubstr("Action=[Update Wizard Services], Details=[LDAP]"));
    EXPECT_EQ(writeCompactJson(admin.get("wizardservices").data()),
              compact(R"({"useSMTP":false,"useSMTPAuth":false,"usePOP3":true,"useIMAP4":false,
        "useWebMail":false,"useLDAP":false,"useRemoteAdmin":false,"useOutMail":false})"));

    EXPECT_EQ(admin.post("wizardstaticroute", {{"domain", "a.org"}, {"relayPass", "**********"}}).text(), saved);
    StaticRoute expected;
    expected.domain = "a.org";
    expected.route.relayPass.text = passwordMask;
    EXPECT_EQ(server.getSettings<OutMailSettings>()->staticRoutes[0], expected);
}

TEST_F(SettingsApi, WhatTheCataloguesOfferCanBeSaved) {
    const JsonValue rules = admin.get("contentfiltering/catalog")["presets"];
    ASSERT_EQ(rules.size(), 9u);
    EXPECT_EQ(rules.at(1).get("ruleNotify").get("actions").size(), 4u);
    EXPECT_EQ(writeCompactJson(rules.at(3).get("rule").get("actions")), "[]");
    const JsonValue::List complete{rules.at(0).get("rule"), rules.at(1).get("ruleNotify"), rules.at(8).get("rule")};
    EXPECT_EQ(admin.post("contentfiltering", {{"rules", writeCompactJson(complete)}}).text(), saved);

    const JsonValue presets = admin.get("spam/rblpresets")["presets"];
    JsonValue lists;
    for (std::size_t i = 0; i < presets.size(); ++i) lists.append(presets.at(i).get("rbl"));
    admin.post("spam", {{"spamRBLs", writeCompactJson(lists)}});
    EXPECT_EQ(admin.get("spam")["spamRBLs"].size(), 10u);

    const AdminReply scanners = admin.get("antivirusfiltering/catalog");
    EXPECT_EQ(scanners["presets"].at(0).get("actionsNotify").size(), 3u);
    EXPECT_EQ(scanners["approvedScanners"].at(12).get("config").get("application").asText(), "avp.exe");
    EXPECT_EQ(writeCompactJson(scanners["appPriorities"].at(2)), R"({"key":"higher","label":"High"})");
    EXPECT_EQ(admin.get("countries")["countries"].at(241).get("code").asText(), "ZM");
    EXPECT_EQ(admin.get("languages")["languages"].at(132).get("name").asText(), "Zulu");
}

TEST_F(SettingsApi, TriesAScannerThatIsNotSaved) {
    const auto test = [&](std::string program) {
        return admin
            .post("antivirusfiltering/testscanner",
                  {{"application", program}, {"arguments", "-q EICAR %s"}, {"returnValue", "0"}})
            .text();
    };
    EXPECT_EQ(test("/bin/grep"), R"({"data":{"error":"","success":true}})");
    EXPECT_EQ(test("/bin/true"), R"({"data":{"error":"errorAntivirusScannerNoDetect","success":false}})");
}

}  // namespace
}  // namespace ovx
