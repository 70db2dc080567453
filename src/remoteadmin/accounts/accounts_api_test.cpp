#include "accounts/edit_session.h"
#include "accounts/lists/mailing_list.h"
#include "accounts/odbc/odbc_access.h"
#include "accounts/user_edit.h"
#include "core/files/lock_file.h"
#include "records/store/signatures.h"
#include "store/account_control.h"
#include "testing/accounts/test_database.h"
#include "testing/remoteadmin/test_admin_accounts.h"
namespace ovx {
namespace {
using testing::HasSubstr, testing::Not;

std::string compact(std::string_view json) { return writeCompactJson(parseJson(json).value()); }
// The texts that the objects of a list have for some keys: "a/1 b/2 ".
std::string column(const std::string& list, std::initializer_list<std::string_view> keys) {
    std::string all;
    const PostedValue rows(list);
    for (const JsonValue* row : rows.items()) {
        for (const std::string_view key : keys) all += row->get(key).asText(writeCompactJson(row->get(key))) + "/";
        all.back() = ' ';
    }
    return all;
}
const std::string details = R"("firstName":"1","surname":"2","company":"3","department":"4","street":"5","city":"6",
    "state":"7","postcode":"8","country":"DE","telephone":"9","description":"é")";

TEST_F(AdminAccountsTest, EveryKeyIsStoredAndPostingItBackChangesNoFile) {
    struct Record {
        std::string path;
        std::size_t keys;
        Form query;
        Texts original, given;  // all other keys get a value that is their own
    };
    write("answer.txt", "Away");
    // clang-format off
    const Record records[] = {
        {"domain", 25, {{"domain", "c.com"}}, {{"originalDomain", "c.com"}},
         {{"domain", "c.com"}, {"mode", "backup"}, {"domainDir", "one\\;two\\"}, {"domainAdmins", R"(["b","a"])"},
          {"multiDomainAdmin", R"(["a.com"])"}}},
        {"group", 49, {{"group", "all"}}, {{"originalGroup", "all"}},
         {{"group", "all"}, {"isDefault", "false"}, {"defaultDirs", "B\nA"}, {"sharedAddressBooks", R"(["x"])"}}},
        {"sharedaddressbook", 4, {{"name", "book"}}, {{"originalName", "book"}},
         {{"name", "book"}, {"entries", compact(R"([{"commonName":"Zoë","email":"z@x.org",)" + details + "}]")},
          {"groups", compact(R"([{"commonName":"G","description":"d","members":["nobody","Zoë"]}])")}}},
        {"mailinglist", 46, {{"domain", "a.com"}, {"mailinglist", "news"}}, {{"originalUser", "news"}, {"originalDomain", "A.com"}},
         {{"user", "news"}, {"domain", "a.com"}, {"addresses", R"(["a@x.org","B@x.org"])"}, {"groups", R"(["staff"])"},
          {"domains", R"(["b.com"])"}, {"notifyAddresses", R"(["n@x.org","####ADMINEMAIL####"])"},
          {"notifyBody", "one\r\ntwo"}, {"filePath", root + "its.ini"}}},
        {"user", 73, {{"domain", "a.com"}, {"user", "bob"}}, {{"originalUser", "bob"}, {"originalDomain", "a.com"}},
         {{"user", "bob"}, {"domain", "a.com"}, {"inGroup", "staff"}, {"userDirectory", root + "his\\"}, {"language", "de"},
          {"isEnabled", "true"}, {"personalEmail", "bob@a.com"}, {"sendReadReceiptMode", "2"}, {"maxCustomFilters", "20"},
          {"sendReadReceiptModes", R"(["sendReadReceiptModeAsk","sendReadReceiptModeNever","sendReadReceiptModeAlways"])"},
          {"blockListAddresses", "[]"}, {"pop3Retrievals", "[]"}, {"autoResponseMessageFile", "answer.txt"},
          {"aliasAddresses", R"(["me@a.com"])"}, {"webMailDefaultFrom", "me@a.com"}, {"newEmailSignature", "--\r\nBob"},
          {"redirectionAddresses", R"(["r@x.org"])"}, {"signupOptions", R"([{"name":"age","value":"7"}])"},
          {"customFilters", R"([{"fromAddress":"f","ifSubjectContains":false,"intoDir":"D","subjectContains":"s","useIntoDir":true}])"},
          {"addressBookEntries", compact(R"([{"displayName":"Zoë","emailAddress":"z@x.org",)" + details + "}]")},
          {"addressBookGroups", compact(R"([{"description":"d","displayName":"G","names":["Zoë"]}])")}}},
    };
    // clang-format on
    for (const auto& [path, keys, query, original, given] : records) {
        Texts form = given;
        const AdminReply fresh = admin.get(path);
        EXPECT_EQ(fresh.data().size(), keys) << path;
        for (const auto& [key, value] : fresh.data().members())
            form.emplace(key, key.starts_with("original") ? ""
                              : value.isBool()            ? (value.asBool() ? "false" : "true")
                              : value.isNumber()          ? uintToString(form.size() + 3)
                                                          : key + "@x.org");
        ASSERT_EQ(told(admin.post(path, {form.begin(), form.end()})), "saved") << path;
        ASSERT_TRUE(admin.post("reinitialise")["success"].asBool());
        if (form.contains("password")) form["password"] = "**********";
        Texts stored = textsOf(admin.get(path, query));
        EXPECT_EQ(stored.erase("shown"), 1u) << path;
        for (const auto& [key, text] : stored) EXPECT_EQ(text, form[key]) << path << " " << key;

        const Texts before = files();
        EXPECT_EQ(change(path, query, original), "saved") << path;
        EXPECT_EQ(changedSince(before), "") << path;
    }
    EXPECT_TRUE(accounts.logIn("TEST", "bob@a.com", "password@x.org", true));
}

TEST_F(AdminAccountsTest, AFormLeavesAloneWhatOthersChangedSinceItWasFilled) {
    ASSERT_EQ(change("mailinglist", {{"domain", "a.com"}},
                     {{"user", "news"}, {"addresses", R"(["old@x.org","stays@x.org"])"}}),
              "saved");
    const Form ofList{{"domain", "a.com"}, {"mailinglist", "news"}}, ofUser{{"domain", "a.com"}, {"user", "ann"}};
    Texts list = textsOf(admin.get("mailinglist", ofList)), ann = textsOf(admin.get("user", ofUser));

    // Meanwhile one unsubscribes and another subscribes, by mail; and Ann writes a signature and a contact in WebMail.
    MailingList members = *accounts.getMailingList("news", "a.com");
    ASSERT_TRUE(members.removeAddress(EmailAddress("old@x.org")) && members.addAddress(EmailAddress("new@x.org")) &&
                members.saveState());
    const auto account = *accounts.openAccount("TEST", "ann", "a.com", false);
    Signatures signatures = *account->load<Signatures>();
    signatures.signature = "Ann";
    ASSERT_TRUE(account->save(signatures));
    ASSERT_TRUE(account->change<AddressBook>([](AddressBook& book) {
        AddressBookEntry entry;
        entry.commonName = "Zoe";
        entry.setEmailAddress(EmailAddress("z@x.org"));
        return book.addEntry(entry);
    }));

    list["originalUser"] = "news", list["originalDomain"] = "a.com";
    list["addresses"] = R"(["old@x.org","stays@x.org","mine@x.org"])";
    EXPECT_EQ(told(admin.post("mailinglist", {list.begin(), list.end()})), "saved");
    EXPECT_EQ(textsOf(admin.get("mailinglist", ofList))["addresses"], R"(["mine@x.org","new@x.org","stays@x.org"])");

    ann["originalUser"] = "ann", ann["originalDomain"] = "a.com";
    ann["townCity"] = "Leeds";
    EXPECT_EQ(told(admin.post("user", {ann.begin(), ann.end()})), "saved");
    EXPECT_EQ(user("ann")["townCity"], "Leeds");
    EXPECT_EQ(account->load<Signatures>()->signature.str(), "Ann");
    EXPECT_TRUE(account->load<AddressBook>()->findEntry("Zoe"));
}

// It was open over a restart, or a login: nobody knows what its lists were.
TEST_F(AdminAccountsTest, AFormThatTheSessionDoesNotKnowReplacesNoList) {
    const Form ofAnn{{"domain", "a.com"}, {"user", "ann"}};
    const Texts ann = textsOf(admin.get("user", ofAnn));
    ASSERT_EQ(changeUser("ann", {{"aliasAddresses", R"(["others@a.com"])"}}), "saved");
    const auto post = [&](Texts changes) {
        changes["originalUser"] = changes["user"] = "ann";
        changes["originalDomain"] = changes["domain"] = "a.com";
        return told(admin.post("user", {changes.begin(), changes.end()}));
    };
    EXPECT_EQ(post({{"shown", "unknown"}, {"aliasAddresses", R"(["mine@a.com"])"}}), "errorListOutdated");
    EXPECT_EQ(user("ann")["aliasAddresses"], R"(["others@a.com"])");
    EXPECT_EQ(post({{"shown", "unknown"}, {"townCity", "Leeds"}}), "saved");
    EXPECT_EQ(user("ann")["aliasAddresses"], R"(["others@a.com"])");
    Texts whole = ann;  // as a script does that sends no token
    whole.erase("shown");
    whole["aliasAddresses"] = R"(["mine@a.com"])";
    EXPECT_EQ(post(whole), "saved");
    EXPECT_EQ(user("ann")["aliasAddresses"], R"(["mine@a.com"])");
}

TEST_F(AdminAccountsTest, FormsOfSeveralTabsLeaveAloneWhatOthersChanged) {
    const Form ofAnn{{"domain", "a.com"}, {"user", "ann"}}, ofBob{{"domain", "a.com"}, {"user", "bob"}};
    Texts ann = textsOf(admin.get("user", ofAnn));
    admin.get("user", ofBob);  // in another tab
    const auto account = *accounts.openAccount("TEST", "ann", "a.com", false);
    Signatures signatures = *account->load<Signatures>();
    signatures.signature = "Ann";
    ASSERT_TRUE(account->save(signatures));

    ann["originalUser"] = "ann", ann["originalDomain"] = "a.com";
    for (const char* town : {"Leeds", "York"}) {  // and saved twice
        ann["townCity"] = town;
        EXPECT_EQ(told(admin.post("user", {ann.begin(), ann.end()})), "saved");
        EXPECT_EQ(account->load<Signatures>()->signature.str(), "Ann");
    }
    EXPECT_EQ(user("ann")["townCity"], "York");
}

TEST_F(AdminAccountsTest, WhatIsNoLongerAllowedStaysAndStandsInNobodysWay) {
    ASSERT_EQ(changeUser("ann", {{"aliasAddresses", R"(["one@a.com","two@a.com"])"},
                                 {"useWebMailDefaultFrom", "true"},
                                 {"webMailDefaultFrom", "two@a.com"}}),
              "saved");
    ASSERT_EQ(change("domain", {{"domain", "a.com"}},
                     {{"originalDomain", "a.com"},
                      {"useMaxAliasesPerUser", "true"},
                      {"maxAliasesPerUser", "1"},
                      {"domainAdmins", R"(["ann@A.com"])"}}),  // by whole addresses, too
              "saved");
    EXPECT_EQ(changeUser("ann", {{"isEnabled", "false"}, {"password", "fresh"}}), "saved");
    EXPECT_EQ(changeUser("ann", {{"aliasAddresses", R"(["one@a.com","two@a.com","three@a.com"])"}}),
              "errorUserMaxAliasesReached");

    // An administrator's name is nobody's right once he has another one, or is gone.
    EXPECT_EQ(changeUser("ann", {{"user", "anna"}}), "saved");
    EXPECT_EQ(accounts.getDomain("a.com")->domainAdmins.join(), "anna");
    EXPECT_EQ(told(admin.post("users", {{"domain", "a.com"}, {"names", "anna"}})), "");
    EXPECT_EQ(accounts.getDomain("a.com")->domainAdmins.join(), "");
}

TEST_F(AdminAccountsTest, ANewRecordGetsThePlaceOfItsName) {
    EXPECT_EQ(admin.get("domain")["domainDir"].asText() + admin.get("domain")["backupAllowUsersFile"].asText(), "");
    EXPECT_EQ(user("")["userDirectory"], "");
    EXPECT_EQ(admin.get("mailinglist", {{"domain", "a.com"}})["filePath"].asText(), "");

    EXPECT_EQ(accounts.getDomain("b.com")->backupAllowUsersFile, root + "b.com\\backupuserlist.txt");
    EXPECT_EQ(told(admin.post("user", {{"user", "bob"}, {"domain", "a.com"}, {"password", "p"}, {"inGroup", "staff"}})),
              "saved");
    EXPECT_EQ(user("bob")["userDirectory"], root + "a.com\\bob\\");
    EXPECT_EQ(change("mailinglist", {{"domain", "a.com"}}, {{"user", "news"}}), "saved");
    EXPECT_TRUE(files().contains("a.com\\news.ini"));
    ASSERT_EQ(told(admin.post("mailinglist", {{"user", "more"}, {"domain", "a.com"}})), "saved");
    EXPECT_TRUE(accounts.getMailingList("more", "a.com")->settings.useSMTPSender);

    EXPECT_EQ(
        told(admin.post("domain", {{"originalDomain", "B.com"}, {"domainDir", "x/y; X\\Y\\;;z"}, {"mode", "Alias"}})),
        "saved");
    EXPECT_EQ(accounts.getDomain("b.com")->dirs.join(), "x\\y\\;z\\");
    EXPECT_TRUE(accounts.getDomain("b.com")->enabled && accounts.getDomain("b.com")->isStandard());
}

TEST_F(AdminAccountsTest, ARefusalHasItsKeyAndChangesNothing) {
    ASSERT_EQ(addUser("bob", {{"aliasAddresses", R"(["info@a.com"])"}}), "saved");
    for (const char* domain : {"a.com", "b.com"})
        ASSERT_EQ(change("mailinglist", {{"domain", domain}}, {{"user", "news"}}), "saved");
    ASSERT_EQ(change("mailinglist", {{"domain", "a.com"}}, {{"user", "first"}}), "saved");
    ASSERT_EQ(addUser("bob", {{"domain", "b.com"}, {"password", "other"}}), "saved");
    ASSERT_EQ(told(admin.post("sharedaddressbook", {{"name", "book"}})), "saved");
    ASSERT_EQ(told(admin.post("domain", {{"domain", "backup.com"}, {"mode", "backup"}})), "saved");
    EXPECT_EQ(admin.get("accounts/domains")["domains"].size(), 3u);
    EXPECT_EQ(admin.get("accounts/domains", {{"forAccounts", "true"}})["domains"].size(), 2u);
    const Texts before = files();
    const auto post = [&](std::string_view path, const Form& form) { return told(admin.post(path, form)); };
    const auto list = [&](const Texts& changes) { return change("mailinglist", {{"domain", "a.com"}}, changes); };
    const auto news = [&](Texts changes) {
        changes.merge(Texts{{"originalUser", "news"}, {"originalDomain", "a.com"}});
        return change("mailinglist", {{"domain", "a.com"}, {"mailinglist", "news"}}, changes);
    };
    const std::string tooLong(51, 'p');
    // clang-format off
    const std::pair<std::string, std::string> cases[] = {
        {post("domain", {{"domain", "A.COM"}}),                                      "errorDomainAlreadyExists"},
        {post("domain", {{"domain", "../up"}}),                                      "errorDomainInvalidName"},
        {post("domain", {{"domain", ".."}}),                                         "errorDomainInvalidName"},
        {post("domain", {{"originalDomain", "a.com"}, {"domainDir", ""}}),           "errorDomainNoDir"},
        {post("domain", {{"domain", "c.com"}, {"useDomainAdmins", "true"}, {"domainAdmins", "[]"}}), "errorDomainInvalidDomainAdmins"},
        {post("domain", {{"domain", "c.com"}, {"domainDir", root + "c\n"}}),         "errorDomainNoDir"},
        {post("domain", {{"originalDomain", "c.com"}}),                              "errorLoadFailed"},
        {post("domain", {{"originalDomain", "a.com"}, {"mode", "backup"}}),          "errorDomainHasAccounts"},
        {post("group", {{"originalGroup", "<default>"}, {"group", "all"}}),          "errorGroupCannotRenameDefault"},
        {post("group", {{"group", "a\r\nb"}}),                                       "errorGroupInvalidName"},
        {post("groups", {{"names", R"(["staff"])"}, {"moveUsersToGroup", "STAFF"}}), "errorSaveFailed"},
        {post("groups", {{"names", R"(["staff"])"}, {"moveUsersToGroup", "none"}}),  "errorLoadFailed"},
        {post("groups/delete", {{"names", R"(["none"])"}}),                          "errorLoadFailed"},
        {post("users/delete", {{"domain", "a.com"}, {"names", "none"}}),             "errorLoadFailed"},
        {addUser("ANN"),                                                             "errorUserAlreadyExists"},
        {addUser("info"),                                                            "errorUserAlreadyExistsAsAlias"},
        {addUser("a/b"),                                                             "errorUserInvalidName"},
        {addUser(".."),                                                              "errorUserInvalidName"},
        {addUser("eve", {{"password", tooLong}}),                                    "errorUserInvalidPass"},
        {addUser("eve", {{"password", "**********"}}),                               "errorUserInvalidPass"},
        {addUser("eve", {{"domain", "backup.com"}}),                                 "errorUserNoneExistsDomain"},
        {addUser("eve", {{"inGroup", ""}}),                                          "errorUserNoneExistsGroup"},
        {addUser("eve", {{"userDirectory", root + "e\tve"}}),                        "errorUserInvalidDir"},
        {changeUser("ann", {{"userDirectory", ""}}),                                 "errorUserInvalidDir"},
        {changeUser("ann", {{"userDirectory", root + "a.com"}}),                     "errorUserInvalidDir"},
        {changeUser("ann", {{"userDirectory", "config/accounts/a.com/bob"}}),        "errorUserInvalidDir"},
        {changeUser("ann", {{"aliasAddresses", R"(["news@a.com"])"}}),               "errorUserAliasAlreadyExistsAsMailingList"},
        {changeUser("ann", {{"redirectionAddresses", R"(["a@x.org", "none"])"}}),    "errorListEntry"},
        {changeUser("ann", {{"originalDomain", ""}}),                                "errorLoadFailed"},
        {post("wizarduser", {{"domain", "a.com"}, {"user", "eve"}, {"password", tooLong}}), "errorWizardUserInvalidPass"},
        {post("wizarduser", {{"domain", "c.com"}, {"user", "eve"}, {"password", "p"}}),     "errorWizardUserDomainNotExist"},
        {post("users/move", {{"names", "ann,bob"}, {"domain", "a.com"}, {"targetDomain", "b.com"}}),  "errorUserAlreadyExists"},
        {post("users/move", {{"names", "ann, bob"}, {"domain", "a.com"}, {"targetDomain", "b.com"}}), "errorLoadFailed"},
        {post("user/clone", {{"sourceUser", "ann"}, {"sourceDomain", "a.com"}, {"user", "bob"}, {"domain", "a.com"}}), "errorUserAlreadyExists"},
        {list({{"user", "..\\up"}}),                                                 "errorMailingListInvalidName"},
        {list({{"user", "news"}}),                                                   "errorMailingListAlreadyExists"},
        {list({{"user", "x"}, {"domain", "c.com"}}),                                 "errorMailingListNoneExistsDomain"},
        {list({{"user", "x"}, {"filePath", "config/mailserver.ini"}}),               "errorMailingListInvalidFile"},
        {news({{"filePath", root + "a.com\\ann\\personal.ini"}}),                    "errorMailingListInvalidFile"},
        {news({{"filePath", root + "news\r.ini"}}),                                  "errorMailingListInvalidFile"},
        {news({{"filePath", ""}}),                                                   "errorMailingListInvalidFile"},
        {news({{"domain", "b.com"}}),                                                "errorLoadFailed"},
        {post("mailinglists/move", {{"names", "first,news"}, {"domain", "a.com"}, {"targetDomain", "b.com"}}), "errorSaveFailed"},
        {post("sharedaddressbook", {{"name", "BOOK"}}),                              "errorSharedAddressBookAlreadyExists"},
    };
    // clang-format on
    for (std::size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(cases[i].first, cases[i].second) << "case " << i;
    EXPECT_EQ(changedSince(before), "a.com\\ann\\config.ini ");  // it counts saves: she was moved, and moved back
    EXPECT_EQ(users() + users("b.com"), "ann/<Default> bob/<Default> bob/<Default> ");
    EXPECT_TRUE(accounts.mailingListExists("first", "a.com"));
    EXPECT_FALSE(accounts.isEditLockHeld());
}

TEST_F(AdminAccountsTest, SaysWhenAnotherProcessEdits) {
    LockFileGateway other(root + "editsync");
    ASSERT_TRUE(other.acquire({}));
    EXPECT_EQ(told(admin.post("domains/delete", {{"names", R"(["a.com"])"}})), "locked");
    EXPECT_EQ(told(admin.post("users/delete", {{"domain", "a.com"}, {"names", "ann"}})), "errorSaveFailed");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Delete Users], Details=[a.com], Error=[Unable to lock"));
    EXPECT_EQ(users(), "ann/<Default> ");
}

TEST_F(AdminAccountsTest, MovesClonesAndDeletes) {
    const auto post = [&](std::string_view path, const Form& form) { return told(admin.post(path, form)); };
    EXPECT_EQ(
        post("wizarduser",
             {{"domain", "a.com"}, {"user", "bob"}, {"password", "p"}, {"inGroup", "staff"}, {"townCity", "Bonn"}}),
        "saved");
    write(root + "a.com\\bob\\Inbox\\1_0_a.txt", "Subject: His\r\n\r\nText\r\n");
    EXPECT_EQ(
        post("user/clone", {{"sourceUser", "bob"}, {"sourceDomain", "a.com"}, {"user", "eve"}, {"domain", "a.com"}}),
        "saved");
    EXPECT_EQ(user("eve")["townCity"], "Bonn");
    EXPECT_TRUE(files().contains("a.com\\eve\\Inbox\\1_0_a.txt"));
    EXPECT_EQ(users(), "ann/<Default> bob/staff eve/<Default> ");
    EXPECT_EQ(admin.get("users", {{"domain", "a.com"}, {"group", "STAFF"}})["users"].size(), 1u);

    EXPECT_EQ(post("users/move",
                   {{"names", ",ann,,bob"}, {"domain", "a.com"}, {"targetDomain", "b.com"}, {"targetGroup", "staff"}}),
              "saved");
    EXPECT_THAT(log(), HasSubstr("Success: Action=[Move Users], Details=[a.com/ -> b.com/staff (2 moved)]"));
    EXPECT_EQ(post("groups/delete", {{"names", R"(["<DEFAULT>", "staff", "none"])"}}), "saved");
    EXPECT_EQ(users("b.com"), "ann/<Default> bob/<Default> ");

    EXPECT_EQ(post("users", {{"domain", "b.com"}, {"names", "ann,none,"}, {"deleteFiles", "1"}}), "");
    EXPECT_THAT(log(), HasSubstr("Details=[b.com (2 deleted)]"));
    EXPECT_TRUE(platform::folderExists(root + "a.com\\ann"));

    EXPECT_EQ(change("mailinglist", {{"domain", "a.com"}}, {{"user", "news"}, {"addresses", R"(["a@x.org"])"}}),
              "saved");
    EXPECT_EQ(post("mailinglists/move", {{"names", "news"}, {"domain", "a.com"}, {"targetDomain", "b.com"}}), "saved");
    EXPECT_EQ(admin.get("mailinglist", {{"domain", "b.com"}, {"mailinglist", "news"}})["addresses"].asText(),
              R"(["a@x.org"])");
    EXPECT_EQ(post("mailinglists/delete", {{"domain", "b.com"}, {"names", "news"}, {"deleteFiles", "true"}}), "");
    EXPECT_FALSE(files().contains("a.com\\news.ini"));

    EXPECT_EQ(post("domains", {{"names", R"(["a.com", "b.com"])"}, {"deleteFiles", "TRUE"}}), "saved");
    EXPECT_FALSE(platform::folderExists(root + "a.com\\bob") || platform::folderExists(root + "a.com\\eve"));
    EXPECT_EQ(admin.get("domains").text(), R"({"data":{"domains":[]}})");
    EXPECT_THAT(read(root + "users.ini"), Not(HasSubstr("user=")));
}

TEST_F(AdminAccountsTest, OffersAUsersFolders) {
    const auto folders = [&](const std::string& name) {
        return writeCompactJson(admin.get("user/directories", {{"domain", "a.com"}, {"user", name}})["directories"]);
    };
    EXPECT_EQ(folders("ann"), R"(["Archive","Deleted","Drafts","Inbox","Junk E-mail","Sent"])");
    EXPECT_EQ(folders("none"), R"(["Inbox","Archive","Sent","Deleted","Drafts","Junk E-mail"])");
    admin.post("group", {{"originalGroup", "<Default>"}, {"defaultDirs", "B\r\ninbox\r\n"}, {"permanentDirs", "A\nb"}});
    EXPECT_EQ(folders(""), R"(["Inbox","B","A"])");
}

TEST_F(AdminAccountsTest, LimitsAreThePostedGroupsAndRefuseOnlyAdditions) {
    const auto setLimits = [&](const std::string& most) {
        admin.post("group", {{"originalGroup", "staff"},
                             {"maxAddressBookEntries", most},
                             {"maxCustomFilters", most},
                             {"maxRedirectionEntries", most}});
    };
    const auto post = [&](int first, int last) {
        JsonValue contacts, filters, addresses;
        for (int i = first; i <= last; ++i) {
            const std::string address = intToString(i, 3) + "@x.org";
            contacts.append(JsonValue::Object{{"displayName", address}, {"emailAddress", address}});
            filters.append(JsonValue::Object{{"subjectContains", address}});
            addresses.append(address);
        }
        return changeUser("ann", {{"inGroup", "staff"},
                                  {"addressBookEntries", writeCompactJson(contacts)},
                                  {"customFilters", writeCompactJson(filters)},
                                  {"redirectionAddresses", writeCompactJson(addresses)}});
    };
    setLimits("250");
    EXPECT_EQ(post(10, 260), "errorListFull");
    EXPECT_EQ(post(10, 259), "saved");
    Texts stored = user("ann");
    for (const char* key : {"addressBookEntries", "customFilters", "redirectionAddresses"})
        EXPECT_EQ(PostedValue(stored[key]).items().size(), 250u) << key;

    setLimits("5");
    stored["maxCustomFilters"] = "5";
    EXPECT_EQ(post(10, 259), "saved");
    for (const auto& [key, one] : Texts{{"addressBookEntries", R"({"displayName":"n","emailAddress":"n@x.org"})"},
                                        {"customFilters", R"({"subjectContains":"n"})"},
                                        {"redirectionAddresses", R"("n@x.org")"}}) {
        std::string more = stored[key];
        more.insert(1, one + ",");
        EXPECT_EQ(changeUser("ann", {{key, more}}), "errorListFull") << key;
    }
    EXPECT_EQ(user("ann"), stored);

    ASSERT_EQ(change("mailinglist", {{"domain", "a.com"}}, {{"user", "news"}}), "saved");
    const auto notify = [&](const std::string& most, const std::string& addresses) {
        return change("mailinglist", {{"domain", "a.com"}, {"mailinglist", "news"}},
                      {{"originalUser", "news"},
                       {"originalDomain", "a.com"},
                       {"maxAddresses", most},
                       {"notifyAddresses", addresses}});
    };
    EXPECT_EQ(notify("2", R"(["a@x.org","b@x.org"])"), "saved");
    EXPECT_EQ(notify("1", R"(["a@x.org","b@x.org"])"), "saved");
    EXPECT_EQ(notify("1", R"(["a@x.org","b@x.org","c@x.org"])"), "errorListFull");
}

TEST_F(AdminAccountsTest, WhatAFormDoesNotShowStays) {
    write(root + "a.com\\ann\\delivery.ini", "{ filter\r\n{ blocklist\r\n-=*@spam.org\r\n}\r\n}\r\n");
    EXPECT_EQ(
        changeUser("ann", {{"spamFilterEnabled", "true"}, {"blockListAddresses", "[]"}, {"sendReadReceiptMode", "1"}}),
        "saved");
    EXPECT_EQ(changeUser("ann", {{"sendReadReceiptMode", "7"}, {"autoResponseMessageText", "a\nb\r\r\nc\r"}}), "saved");
    const AccountSettings settings = accounts.getUser("ann", "a.com")->settings;
    EXPECT_TRUE(settings.filter.blockList.contains("*@spam.org"));
    EXPECT_EQ(settings.options.sendReadReceiptMode.value, 1u);
    EXPECT_EQ(settings.autoResponses.body.str(), "a\r\nb\r\nc");
}

TEST_F(AdminAccountsTest, MergesContactsByTheirNames) {
    write(root + "addressbooks.ini",
          "{ -\r\nname=book\r\n{ book\r\n"
          "{ -\r\ncommonname=Zo\xEB\r\nuserid=z\r\ndomaincomponent=x.org\r\n}\r\n"
          "{ -\r\ncommonname=Al\r\nuserid=al\r\ndomaincomponent=x.org\r\n}\r\n"
          "{ -\r\ncommonname=Gone\r\nuserid=gone\r\ndomaincomponent=x.org\r\n}\r\n"
          "{ -\r\nisgroup=1\r\ncommonname=All\r\n{ entries\r\n-=Gone\r\n-=Zo\xEB\r\n}\r\n}\r\n}\r\n}\r\n");
    const auto after = [&](Form form) {
        form.insert(form.end(), {{"originalName", "book"}, {"name", "book"}});
        EXPECT_EQ(told(admin.post("sharedaddressbook", form)), "saved");
        Texts book = textsOf(admin.get("sharedaddressbook", {{"name", "book"}}));
        return column(book["entries"], {"commonName", "email"}) + column(book["groups"], {"commonName", "members"});
    };
    EXPECT_EQ(after({{"entries", R"([{"commonName":"zoë","email":"new@x.org"}, {"commonName":"al","email":"al@x.org"},
                                     {"commonName":"Bo","email":"1@x.org"}, {"commonName":" BO","email":"2@x.org"},
                                     {"commonName":"all","email":"3@x.org"}])"}}),
              R"(al/al@x.org BO/2@x.org zoë/new@x.org All/["zo\u00eb"] )");
    EXPECT_EQ(
        after({{"groups", R"([{"commonName":"al"}, {"commonName":"New","members":["x","X"]}])"}, {"entries", "[]"}}),
        R"(al/[] New/["x"] )");
    // What cannot be taken whole changes nothing.
    const std::string before = admin.get("sharedaddressbook", {{"name", "book"}})["groups"].asText();
    for (const auto& [key, text] : Texts{{"entries", R"([{"commonName":"x","email":"none"}])"}, {"groups", "{}"}})
        EXPECT_EQ(told(admin.post("sharedaddressbook", {{"originalName", "book"}, {"name", "book"}, {key, text}})),
                  "errorListEntry");
    EXPECT_EQ(admin.get("sharedaddressbook", {{"name", "book"}})["groups"].asText(), before);
    EXPECT_EQ(told(admin.post("sharedaddressbooks/delete", {{"names", "BOOK"}})), "errorListEntry");
    EXPECT_EQ(told(admin.post("sharedaddressbooks/delete", {{"names", R"(["BOOK"])"}})), "saved");
    EXPECT_EQ(admin.get("sharedaddressbook", {{"name", "book"}}).error(), "errorLoadFailed");
}

TEST_F(AdminAccountsTest, ProposesUsersAsContacts) {
    addUser("bob", {{"inGroup", "staff"}, {"firstName", "Robert"}, {"townCity", "Bonn"}});
    addUser("eve", {{"domain", "b.com"}, {"commonName", "Eva"}});
    const auto proposed = [&](const Form& form) {
        return column(admin.post("sharedaddressbook/addusers", form)["entries"].asText(),
                      {"commonName", "email", "city"});
    };
    EXPECT_EQ(proposed({}), "ann/ann@a.com/ bob/bob@a.com/ Eva/eve@b.com/ ");
    EXPECT_THAT(log(), HasSubstr("Details=[all domains/all groups (3 candidates)]"));
    EXPECT_EQ(proposed({{"noCommonNameAction", "SKIP"}}), "Eva/eve@b.com/ ");
    EXPECT_EQ(proposed({{"domain", "a.com"}, {"noCommonNameAction", "givenname"}, {"useAllDetails", "true"}}),
              "Robert/bob@a.com/Bonn ");
    EXPECT_EQ(proposed({{"group", "staff"}}), "bob/bob@a.com/ ");
}

TEST_F(AdminAccountsTest, AnAccountThatCannotBeWrittenIsAnError) {
    ASSERT_TRUE(createFolderPath("blocked\\personal.ini"));
    EXPECT_EQ(addUser("bob", {{"userDirectory", "blocked"}}), "errorSaveFailed");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Create User], Details=[bob@a.com (minor update failure: Account"));
    EXPECT_EQ(users(), "ann/<Default> ");

    const UnreachableFolder unreadable(root + "a.com\\ann\\Inbox");
    EXPECT_EQ(
        told(admin.post("user/clone",
                        {{"sourceUser", "ann"}, {"sourceDomain", "a.com"}, {"user", "eve"}, {"domain", "a.com"}})),
        "errorSaveFailed");
    EXPECT_EQ(users(), "ann/<Default> ");
    EXPECT_FALSE(platform::folderExists(root + "a.com\\eve"));
}

TEST_F(AdminAccountsTest, ARegistryThatCannotBeSavedIsAnError) {
    Accounts::Errors errors;
    const EditHandle reading = accounts.beginEdit(true, errors);  // no request reads the files anew
    ASSERT_TRUE(platform::removeFile(root + "aliases.ini") && createFolderPath(root + "aliases.ini"));
    const Texts before = files();
    EXPECT_EQ(addUser("bob", {{"aliasAddresses", R"(["info@a.com"])"}}), "errorSaveFailed");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Save User], Details=[bob@a.com], Error=["));
    EXPECT_EQ(told(admin.post("users/delete", {{"domain", "a.com"}, {"names", "ann"}, {"deleteFiles", "true"}})),
              "errorSaveFailed");
    EXPECT_EQ(users(), "ann/<Default> ");
    EXPECT_EQ(changedSince(before), "");
}

TEST_F(AdminAccountsTest, WorksWithUsersInADatabaseAndTellsWhenThatRefuses) {
    const TestDatabase database;
    MailServerSettings settings = *server.getSettings<MailServerSettings>();
    database.describeIn(settings);
    settings.useODBC = true;
    ASSERT_EQ(createODBCUserTable(settings), "");
    ASSERT_TRUE(server.updateSettings(settings));
    const auto post = [&](std::string_view path, const Form& form) { return told(admin.post(path, form)); };
    const auto stored = [&] {
        Accounts::Errors errors;
        EXPECT_TRUE(accounts.load(errors));
        return users() + "| " + users("b.com");
    };
    for (const char* name : {"bob", "eve", "sam", "tom"})
        EXPECT_EQ(addUser(name, {{"inGroup", "staff"}, {"aliasAddresses", "[\"" + std::string(name) + "@x.org\"]"}}),
                  "saved");
    EXPECT_EQ(post("users/move", {{"names", "eve"}, {"domain", "a.com"}, {"targetDomain", "b.com"}}), "saved");
    EXPECT_EQ(post("users/delete", {{"names", "sam,tom"}, {"domain", "a.com"}, {"deleteFiles", "true"}}), "");
    EXPECT_EQ(stored(), "bob/staff | eve/<Default> ");

    // An open edit keeps the users that were read; the table is gone for all that follows.
    Accounts::Errors errors;
    EditHandle reading = accounts.beginEdit(true, errors);
    MailServerSettings refusing = settings;
    refusing.odbcTable = "NOSUCH";
    server.getContext().general.set(refusing);
    const std::string registry = read(root + "aliases.ini") + read(root + "domains.ini") + read(root + "groups.ini");
    const std::string refusals[] = {
        addUser("new"),
        changeUser("bob", {{"user", "rob"}, {"townCity", "Bonn"}}),
        changeUser("bob", {{"userDirectory", "elsewhere"}}),
        post("users/move", {{"names", "bob"}, {"domain", "a.com"}, {"targetDomain", "b.com"}}),
        post("user/clone", {{"sourceUser", "bob"}, {"sourceDomain", "a.com"}, {"user", "new"}, {"domain", "a.com"}}),
        post("users/delete", {{"names", "bob"}, {"domain", "a.com"}, {"deleteFiles", "true"}}),
        post("domain", {{"originalDomain", "a.com"}, {"domain", "c.com"}}),
        post("domains/delete", {{"names", R"(["a.com"])"}, {"deleteFiles", "true"}}),
        post("group", {{"originalGroup", "staff"}, {"group", "crew"}}),
        post("groups/delete", {{"names", R"(["staff"])"}})};
    EXPECT_THAT(refusals, testing::Each("errorSaveFailed"));
    refusing.odbcConnectString = "Driver=SQLite3;Database=/nowhere/users.db";
    server.getContext().general.set(refusing);
    EXPECT_EQ(addUser("new"), "errorDatabaseSilent");
    EXPECT_EQ(users() + "| " + users("b.com"), "bob/staff | eve/<Default> ");
    EXPECT_EQ(user("bob")["aliasAddresses"] + user("bob")["townCity"], R"(["bob@x.org"])");
    EXPECT_EQ(read(root + "aliases.ini") + read(root + "domains.ini") + read(root + "groups.ini"), registry);
    EXPECT_TRUE(platform::folderExists(root + "a.com\\bob"));
    EXPECT_FALSE(platform::folderExists(root + "a.com\\new") || platform::folderExists("elsewhere"));
}

}  // namespace
}  // namespace ovx
