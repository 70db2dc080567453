#include "records/ldap/ldap_settings.h"

#include <gmock/gmock.h>

#include "testing/test_folder.h"
#include "testing/test_records.h"
namespace ovx {
namespace {
using ::testing::ElementsAre;
using ::testing::HasSubstr;

std::vector<std::string> namesOf(const LDAPSettings& settings) {
    std::vector<std::string> names;
    for (const auto& database : settings.databases) names.push_back(database.name);
    return names;
}

TEST(LDAPSettings, FindsEveryDatabaseOfAFileThatIsOutOfOrder) {
    const auto settings = recordFrom<LDAPSettings>(
        "enabled=1\ndatabasespath=config/ldap\nusedefault=1\ndefault=ABC\n{ dbs\n"
        "{ -\nname=xyz\nfilepath=x\n}\n{ -\nname=mno\nfilepath=m\n}\n"
        "{ -\nname=abc\nusepass=1\npass=secret\ndomains=a.org;;b.org\nfilepath=a\n}\n}\n");
    EXPECT_EQ(settings.databasesPath, "config\\ldap\\");
    EXPECT_THAT(namesOf(settings), ElementsAre("xyz", "mno", "abc"));
    EXPECT_TRUE(settings.validate());
    EXPECT_THAT(textOf(settings), HasSubstr("  domains=a.org;b.org\n  groups=\n  sharedaddressbooks=\n  filepath=a\n"));
}

TEST(LDAPSettings, StoresDatabasesByName) {
    TestFolder folder;
    LDAPSettings settings;
    settings.setDatabasesPath(folder.path());
    ASSERT_TRUE(platform::replaceFile(folder / "staff.ldap", "") && platform::replaceFile(folder / "Staff_1.ldap", ""));
    EXPECT_EQ(settings.makeNewDatabase("Staff").filePath, folder / "Staff_2.ldap");

    for (const char* name : {"staff", "Sales", "Zoo"})
        EXPECT_TRUE(settings.addDatabase(settings.makeNewDatabase(name)));
    EXPECT_EQ(settings.addDatabase(settings.makeNewDatabase("ab")).error(), MessageId::invalidDatabaseName);
    EXPECT_EQ(settings.storeDatabase("Sales", settings.makeNewDatabase("Staff")).error(),
              MessageId::databaseAlreadyExists);
    EXPECT_TRUE(settings.storeDatabase("Sales", settings.makeNewDatabase("sales")));
    EXPECT_TRUE(settings.storeDatabase("ZOO", settings.makeNewDatabase("Animals")));
    EXPECT_THAT(namesOf(settings), ElementsAre("Animals", "sales", "staff"));
}

TEST(LDAPSettings, NamesTheFirstFault) {
    LDAPSettings settings;
    settings.databasesPath.clear();
    settings.useDefault = settings.useAutoCompile = true;
    settings.autoCompileIntervalMins = 0;
    EXPECT_TRUE(settings.validate());
    settings.databases.emplace_back().name = "staff";
    EXPECT_EQ(settings.validate().error(), MessageId::invalidDatabaseFile);
    settings.databases[0].filePath = "staff.ldap";
    settings.enabled = true;
    EXPECT_EQ(settings.validate().error(), MessageId::noLdapDirectory);
    settings.setDatabasesPath("here");
    EXPECT_EQ(settings.validate().error(), MessageId::invalidDefaultDatabase);
    settings.defaultDatabase = "STAFF";
    EXPECT_EQ(settings.validate().error(), MessageId::autoCompileIntervalIsZero);
}

}  // namespace
}  // namespace ovx
