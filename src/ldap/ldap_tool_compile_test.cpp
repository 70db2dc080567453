#include "ldap/ldap_tool_compile.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>

#include "core/files/folders.h"
#include "records/store/address_book.h"
#include "testing/accounts/test_accounts.h"
#include "testing/ldap/test_ldap.h"
#include "testing/test_waiting.h"
namespace ovx {
namespace {
using testing::ElementsAre;

class LDAPToolCompileTest : public testing::Test, protected TestAccounts {
protected:
    LDAPToolCompileTest() {
        domain("example.org");
        for (const std::string name : {"ann", "bob", "cardless"}) user(name, "example.org");
        SharedAddressBook shared{"Partners"};
        for (const char* name : {"ANN", "pat"}) (void)shared.book.addEntry(testCard(name, name));
        registry.sharedAddressBooks.put(shared);
        load();
        for (const std::string name : {"ann", "bob"})
            (void)createFilePath(file("example.org\\" + name + "\\personal.ini"));

        settings.setDatabasesPath(emails.folder().path());
        settings.databases = {settings.makeNewDatabase("All"), settings.makeNewDatabase("Empty")};
        LDAPDatabaseSettings& all = settings.databases[0];
        all.enabled = false;
        all.groups.add(defaultGroupName);
        all.domains = ExtensionList("example.org;unknown.org");
        all.sharedAddressBooks.add("partners");
    }
    std::vector<std::string> results() {
        EXPECT_TRUE(waitUntil([&] { return !job->isRunning(); }));
        const auto progress = job->progress();
        EXPECT_EQ(progress.statusText, "Completed.");
        std::vector<std::string> texts;
        for (const CompileResult& result : progress.results) texts.push_back(job->resultText(result, true));
        return texts;
    }

    LDAPSettings settings;
    PoolJob<LDAPToolCompile> job = makePoolJob<LDAPToolCompile>(systems, Logging(log, systems.messages));
};

TEST_F(LDAPToolCompileTest, TellsWhatBecameOfEachDatabase) {
    ASSERT_TRUE(job->startAll(settings));
    EXPECT_THAT(results(), ElementsAre("All: 3 accepted and 3 conflicted out of 6 records.",
                                       "Empty: 0 accepted and 0 conflicted out of 0 records."));
    settings.databases[1].filePath = emails.folder() / "none\\x.ldap";
    ASSERT_TRUE(job->start(settings, {"gone", "EMPTY"}));
    EXPECT_THAT(results(), ElementsAre("gone: Error - The database does not exist.", "Empty: Error - Access failed."));
}

TEST_F(LDAPToolCompileTest, ListsNobodyUnderANameThatHisGroupDoesNotLetHimChoose) {
    Group visitors;
    visitors.name = "Visitors";
    visitors.allowOwnName = false;
    registry.groups.put(visitors);
    user("ann", "example.org", "secret", "Visitors");
    load();
    std::vector<std::string> names;
    for (const std::string name : {"ann", "bob"}) write("example.org\\" + name + "\\personal.ini", "surname=Boss\n");
    accounts.addDomainUsersToDirectory("example.org", [&](const AddressBookEntry& card) {
        names.push_back(card.commonName.str() + " " + card.surname.str());
    });
    EXPECT_THAT(names, ElementsAre("ann ", "bob Boss"));
}

TEST_F(LDAPToolCompileTest, AStopLeavesTheOldFile) {
    ASSERT_TRUE(platform::replaceFile(settings.databases[0].filePath, "old"));
    settings.databases[0].groups.clear();
    const std::string card = platform::nativePath(file("example.org\\bob\\personal.ini"));
    ASSERT_TRUE(platform::removeFile(card) && ::mkfifo(card.c_str(), 0600) == 0);  // the job waits here
    ASSERT_TRUE(job->startAll(settings));
    {
        const std::ofstream reached(card);
        const auto progress = job->progress();
        EXPECT_EQ(progress.statusText, "Building records from domain 'example.org'...");
        EXPECT_EQ(progress.estimatedCount, 5u);
        job->requestStop();
    }
    EXPECT_THAT(results(), ElementsAre("All: Error - Compiling forcefully stopped."));
    EXPECT_EQ(platform::readFile(settings.databases[0].filePath), "old");
}

}  // namespace
}  // namespace ovx
