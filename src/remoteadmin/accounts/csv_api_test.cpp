#include <thread>

#include "testing/remoteadmin/test_admin_accounts.h"
namespace ovx {
namespace {
using testing::HasSubstr;

bool isTempEmpty() { return countFolderContents("temp", true).files == 0; }

TEST_F(AdminAccountsTest, ContactsGoIntoAFileAndComeBack) {
    const std::string contact =
        R"("city":"Köln","company":"","country":"DE","department":"","description":"a, \"b\"",)"
        R"("displayName":"Zoë","emailAddress":"z@x.org","firstName":"","postcode":"","state":"",)"
        R"("street":"","surname":"","telephone":"")";
    const AdminReply written =
        admin.post("user/addressbookexport",
                   {{"entries", "[{" + contact + R"(},{"displayName":"zoë","emailAddress":"2@x.org"}])"}});
    const Form file{{"path", written["filePath"].asText()}};
    AdminClient other(system);
    other.logIn();
    EXPECT_EQ(other.get("user/addressbookexport", file).status, 404);
    EXPECT_EQ(admin.get("sharedaddressbook/export", file).status, 404);
    EXPECT_EQ(admin.get("user/addressbookexport", {{"path", "config\\mailserver.ini"}}).status, 404);
    const std::string csv = admin.get("user/addressbookexport", file).body;
    EXPECT_EQ(admin.get("user/addressbookexport", file).status, 404);

    const AdminReply parsed = admin.upload("sharedaddressbook/import", {{"file", "C:\\mine\\all.CSV", csv}});
    EXPECT_EQ(
        parsed.text(),
        R"({"data":{"entries":"[]","filename":"all.CSV","format":0,"imported":0,"notImported":0,"stage":3,"total":0}})");
    const AdminReply taken = admin.upload("user/addressbookimport", {{"file", "all.csv", csv}}, {{"phase", "Commit"}});
    EXPECT_EQ(taken["entries"].asText(), writeCompactJson(parseJson("[{" + contact + "}]").value()));
    EXPECT_THAT(log(), HasSubstr("Action=[Import User Address Book], Details=[all.csv (1 entries)]"));

    const AdminReply shared = admin.post(
        "sharedaddressbook/export", {{"name", "book"}, {"entries", R"([{"commonName":"Al","email":"al@x.org"}])"}});
    EXPECT_THAT(admin.get("sharedaddressbook/export", {{"path", shared["filePath"].asText()}}).body,
                HasSubstr("al@x.org"));
    EXPECT_TRUE(isTempEmpty());
}

TEST_F(AdminAccountsTest, ContactsOfAnotherLayoutAreMappedByHand) {
    const auto upload = [&](const std::string& name, const std::string& csv, const Form& query = {}) {
        return admin.upload("sharedaddressbook/import", {{"file", name, csv}}, query);
    };
    const std::string csv = "Nick,Mail\nal,al@x.org\nAL,other@x.org\n";
    const AdminReply choice = upload("a.csv", csv, {{"format", "-1"}});
    EXPECT_EQ(choice["stage"].asInt() * 10 + choice["format"].asInt(), 29);
    EXPECT_EQ(choice["map"].get("displayName").asText(), "Nick");
    EXPECT_EQ(
        writeCompactJson(choice["fields"]),
        R"([{"description":"","key":""},{"description":"Nick","key":"Nick"},{"description":"Mail","key":"Mail"}])");
    const AdminReply taken = upload(
        "a.csv", csv,
        {{"phase", "commit"}, {"format", "9"}, {"mapped", "true"}, {"displayName", "Nick"}, {"emailAddress", "Mail"}});
    EXPECT_THAT(taken.text(), HasSubstr(R"("imported":2,"notImported":0,"stage":4,"total":2)"));

    const Form commit{{"phase", "commit"}};
    EXPECT_EQ(upload("a.csv", csv, commit).error(), "errorImport");
    EXPECT_EQ(upload("a.csv", "", commit).error(), "errorImport");
    EXPECT_EQ(upload("a.csv", std::string("\x89PNG\0\xff\"\n\x1a", 9), commit).error(), "errorImport");
    EXPECT_EQ(upload("a.csv.txt", csv).error(), "errorFile");
    EXPECT_EQ(upload("", csv).error(), "errorFileInvalid");
    EXPECT_TRUE(isTempEmpty());
}

const AdminClient::Form mapping{{"phase", "commit"},   {"userField", "E-Mail Address"},   {"passField", "pass"},
                                {"useDomain", "TRUE"}, {"domainField", "E-Mail Address"}, {"groupSet", "staff"},
                                {"enabledSet", "true"}};
const std::string newUsers =
    "e-mail address,Pass,Enable,Enabled\nann@a.com,x\n,,,\nbob@c.com,y\nno/good@a.com,z\ncal@a.com,a/b\n,,,\n";

TEST_F(AdminAccountsTest, ImportsUsers) {
    const AdminReply proposal = admin.upload("importuserscsv", {{"file", "u.csv", newUsers}});
    EXPECT_EQ(writeCompactJson(proposal["map"]),
              R"({"dirColumn":"","domainColumn":"e-mail address","enabledColumn":"Enabled","groupColumn":"",)"
              R"("passwordColumn":"Pass","userColumn":"e-mail address"})");
    write("bare.csv", "ann,,x\n");
    const AdminReply bare = admin.post("importuserscsv?path=bare.csv");
    EXPECT_TRUE(bare["isIndexes"].asBool());
    EXPECT_EQ(writeCompactJson(bare["columns"].at(2)), R"j({"description":"#2 ()","key":"1"})j");

    EXPECT_EQ(admin.upload("importuserscsv", {{"file", "u.csv", newUsers}}, mapping).text(),
              R"j({"data":{"errors":["Create User (no/good@a.com): Invalid user name.",)j"
              R"j("Create User (cal@a.com): Invalid password. (at most 50 of these: a to z, A to Z, 0 to 9, )j"
              R"j(blanks and !$%^&()+={}~#[]',`@_-.?*)"],"failed":2,)j"
              R"("filename":"u.csv","imported":1,"isIndexes":false,"skipped":1,"stage":4,"total":4}})");
    EXPECT_EQ(users("c.com"), "bob/staff ");
    EXPECT_THAT(read(root + "users.ini"), HasSubstr("user=bob"));

    for (const AdminReply& refused :
         {admin.upload("importuserscsv", {{"file", "u.txt", newUsers}}),
          admin.upload("importuserscsv", {{"file", "u.csv", ""}}, mapping),
          admin.upload("importuserscsv", {{"file", "u.csv", newUsers}}, {{"phase", "commit"}}),
          admin.post("importuserscsv?path=none.csv")})
        EXPECT_EQ(refused.error(), "errorImportUsersCSVFailed");
    const std::string utf16("\xFF\xFEu\0,\0p\0\n\0", 10);
    EXPECT_EQ(admin.upload("importuserscsv", {{"file", "u.csv", utf16}}).error(), "errorImportUsersCSVUtf16");
    EXPECT_TRUE(isTempEmpty());
}

TEST_F(AdminAccountsTest, AnImportWhoseConnectionIsClosedIsTakenBack) {
    std::string many = "E-Mail Address,pass\n";
    for (int i = 0; i < 100000; ++i) many += "user" + intToString(i) + "@c.com,secret\n";
    const Texts before = files();
    const std::jthread closing([&] {
        EXPECT_TRUE(waitUntil([&] { return accounts.getDomainUserCount("c.com") > 2; }));
        admin.closing.set();
    });
    EXPECT_EQ(admin.upload("importuserscsv", {{"file", "u.csv", many}}, mapping).error(), "errorImportUsersCSVFailed");
    EXPECT_FALSE(accounts.domainExists("c.com") || accounts.isEditLockHeld());
    EXPECT_EQ(changedSince(before), "");
}

TEST_F(AdminAccountsTest, ExportsUsersAndServesThatFileAlone) {
    const auto exportTo = [&](const std::string& path) {
        return admin.post("exportuserscsv",
                          {{"path", path}, {"useEmailAddress", "true"}, {"emailAddressField", "Mail"}});
    };
    write("users.csv", "older");
    EXPECT_EQ(admin.get("exportuserscsv", {{"path", "users.csv"}}).status, 404);
    EXPECT_EQ(exportTo("users.csv")["filePath"].asText(), "users.csv");
    for (int i = 0; i < 2; ++i)
        EXPECT_THAT(admin.get("exportuserscsv", {{"path", "users.csv"}}).body, HasSubstr("ann@a.com"));

    const Texts before = files();
    for (const std::string& own : {root + "users.ini", root + "a.com\\ann\\personal.ini", root + "a\nb.csv"}) {
        EXPECT_EQ(exportTo(own).error(), "errorExportUsersCSVFailed");
        EXPECT_EQ(admin.get("exportuserscsv", {{"path", own}}).status, 404);
    }
    EXPECT_EQ(changedSince(before), "");
    EXPECT_EQ(exportTo("temp/users.csv").error(), "");
    for (int i = 0; i < 2; ++i)
        EXPECT_THAT(admin.get("exportuserscsv", {{"path", "temp/users.csv"}}).body, HasSubstr("ann@a.com"));
    admin.get("logout");
    EXPECT_TRUE(waitUntil(isTempEmpty));
    EXPECT_TRUE(platform::fileExists("users.csv"));
}

}  // namespace
}  // namespace ovx
