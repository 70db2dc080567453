#include "accounts/registry/registry_files.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "accounts/odbc/odbc_access.h"
#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "testing/accounts/test_database.h"
#include "testing/test_folder.h"

namespace ovx {
namespace {

constexpr std::string_view mark = "\xEF\xBB\xBF";

class RegistryFilesTest : public ::testing::Test {
protected:
    RegistryFilesTest() {
        settings.accountPath = FolderPath(folder.path());
        settings.encryptPasswords = false;
        logFile.setPath(folder / "log.txt");
    }
    // Each line of `text` on its own line as the system writes them.
    void write(std::string_view name, std::string text) {
        replaceAll(text, "\n", "\r\n");
        ASSERT_TRUE(platform::replaceFile(folder / name, std::string(mark) + text));
    }
    std::string read(std::string_view name) const {
        std::string text = platform::readFile(folder / name).value_or("(no file)");
        replaceAll(text, "\r\n", "\n");
        return text.substr(std::min(text.size(), mark.size()));
    }
    std::vector<MessageId> load() {
        std::vector<MessageId> errors;
        const bool loaded = files.load(registry, settings, errors);
        EXPECT_EQ(loaded, errors.empty());
        return errors;
    }
    std::vector<MessageId> save() {
        std::vector<MessageId> errors;
        const bool saved = files.save(registry, settings.encryptPasswords, errors);
        EXPECT_EQ(saved, errors.empty());
        return errors;
    }
    std::string users() const {
        std::string all;
        for (const RegistryDomain& domain : registry.domains)
            for (const User& user : domain.users)
                all += user.name.str() + "@" + domain->name.str() + (user.enabled ? " " : " (disabled) ");
        return all;
    }
    bool logHas(std::string_view text) const { return containsText(read("log.txt"), text); }

    TestFolder folder;
    MailServerSettings settings;
    MessageStore texts;
    LogFile logFile;
    RegistryFiles files{Logging(logFile, texts)};
    Registry registry;
};

std::string domainSection(std::string_view name, std::string_view mode = "0", std::string_view folder = "C:\\mail\\") {
    return "{ -\n enabled=1\n domain=" + std::string(name) + "\n mode=" + std::string(mode) +
           "\n dir=" + std::string(folder) +
           "\n usemaxusers=0\n maxusers=0\n usemaxmailinglists=0\n maxmailinglists=0\n usecatchcalluser=0\n "
           "catchalluser=\n"
           " relaymails=0\n useconvertdomain=1\n convertdomain=\n convertaddress=\n usedomainadmins=1\n"
           " domainadmins=ann;bob\n usemaxaliasesperuser=0\n maxaliasesperuser=0\n usedomainadminputingroup=0\n"
           " domainadminputingroup=<Default>\n usemultidomainadmin=0\n multidomainadmin=\n usebackupallowusers=0\n"
           " backupallowusersfile=\n}\n";
}
std::string userSection(std::string_view domain, std::string_view name, std::string_view password = "secret",
                        std::string_view group = "<Default>") {
    const std::string user(name);
    return "{ -\n domain=" + std::string(domain) + "\n enabled=1\n user=" + user + "\n pass=" + std::string(password) +
           "\n ingroup=" + std::string(group) + "\n dir=C:\\mail\\" + user + "\\\n}\n";
}
std::string aliasSection(std::string_view address, std::string_view user, std::string_view domain) {
    return "{ -\n address=" + std::string(address) + "\n foruser=" + std::string(user) +
           "\n fordomain=" + std::string(domain) + "\n}\n";
}

TEST_F(RegistryFilesTest, SavesBackWhatItReadByteForByte) {
    const std::string domains = domainSection("a.com") + domainSection("B.com", "2", "");
    // What cannot be taken over stays as it is, in its place: a password that nobody may have, a name that is none, an
    // alias of nobody.
    const std::string people = userSection("a.com", "a nn") + userSection("a.com", "ann") +
                               userSection("a.com", "bob", "") + userSection("B.com", "Carl");
    const std::string aliases = aliasSection("info@a.com", "ann", "a.com") +
                                aliasSection("lost@a.com", "nobody", "a.com") +
                                aliasSection("Sales@z.com", "ann", "A.com");
    write("domains.ini", domains);
    write("users.ini", people);
    write("aliases.ini", aliases);
    EXPECT_EQ(load(), std::vector<MessageId>());
    EXPECT_EQ(users(), "ann@a.com bob@a.com Carl@B.com ");
    EXPECT_TRUE(logHas("Action=[Update User], Details=[bob@a.com: \"pass\" cannot be used.]"));
    EXPECT_TRUE(logHas("Failed: Action=[Update Alias], Details=[lost@a.com]"));

    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(save(), std::vector<MessageId>());
        EXPECT_EQ(read("domains.ini"), domains);
        EXPECT_EQ(read("users.ini"), people);
        EXPECT_EQ(read("aliases.ini"), aliases);
        EXPECT_EQ(load(), std::vector<MessageId>());
    }
    EXPECT_TRUE(read("groups.ini").starts_with("{ -\n enableusers=1\n group=<Default>\n usemaxmailsizekb=0\n"));

    // Whoever is deleted takes all that belongs to the name along.
    registry.remove(RecordKind::users, {"a nn", "nobody"}, "a.com");
    registry.remove(RecordKind::domains, {"b.com"});
    EXPECT_EQ(save(), std::vector<MessageId>());
    EXPECT_EQ(read("users.ini"), userSection("a.com", "ann") + userSection("a.com", "bob", ""));
    EXPECT_EQ(read("aliases.ini"),
              aliasSection("info@a.com", "ann", "a.com") + aliasSection("Sales@z.com", "ann", "A.com"));
}

TEST_F(RegistryFilesTest, AMendedRecordLeavesNothingUnderItsOldName) {
    write("domains.ini", domainSection("a.com", "1"));
    load();
    Domain domain = *registry.findDomain("a.com")->settings;
    domain.mode = DomainMode::standard;
    domain.name = "b.com";
    domain.setDirs(ExtensionList("C:\\mail"));
    ASSERT_TRUE(registry.validateDomain("a.com", domain));
    save();
    EXPECT_FALSE(containsText(read("domains.ini"), "domain=a.com"));
}

TEST_F(RegistryFilesTest, UsersBringTheirDomainAndFallBackToTheDefaultGroup) {
    write("users.ini", userSection("new.com", "ann", "secret", "gone") + userSection("", "bob"));
    write("mailinglists.ini",
          "{ -\n domain=new.com\n enabled=1\n user=ann\n file=C:\\l.ini\n}\n"
          "{ -\n domain=new.com\n enabled=1\n user=news\n file=C:\\l.ini\n}\n");
    EXPECT_EQ(load(), std::vector<MessageId>());
    EXPECT_EQ(users(), "ann@new.com ");
    EXPECT_EQ(registry.findDomain("new.com")->settings->dirs.join(), folder / "new.com\\");
    EXPECT_EQ(registry.findUser("ann", "new.com")->group.str(), "<Default>");
    EXPECT_TRUE(logHas("Details=[ann@new.com: Group does not exist, moved to default.]"));
    EXPECT_TRUE(logHas("Failed: Action=[Update User], Details=[bob@]"));
    EXPECT_EQ(registry.countMailingLists(), 1u);  // a user's name is no list's
}

TEST_F(RegistryFilesTest, WhatCannotBeReadKeepsItsLastStateAndIsNeverWritten) {
    write("domains.ini", domainSection("a.com"));
    write("users.ini", userSection("a.com", "ann"));
    {
        const platform::File held(folder / "users.ini", platform::File::Open::write);
        EXPECT_EQ(load(), std::vector<MessageId>{MessageId::usersNotLoaded});
        EXPECT_FALSE(registry.isKnown(RecordKind::users));
        EXPECT_EQ(save(), std::vector<MessageId>());
    }
    EXPECT_EQ(read("users.ini"), userSection("a.com", "ann"));
    EXPECT_EQ(load(), std::vector<MessageId>());
    EXPECT_EQ(users(), "ann@a.com ");

    // The domains change while the users cannot be read.
    write("domains.ini", domainSection("a.com") + domainSection("b.com"));
    {
        const platform::File held(folder / "users.ini", platform::File::Open::write);
        EXPECT_EQ(load(), std::vector<MessageId>{MessageId::usersNotLoaded});
    }
    EXPECT_EQ(users(), "ann@a.com ");
    EXPECT_EQ(registry.domains.size(), 2u);

    // A start without the domains knows nobody, and takes nothing away.
    Registry first;
    std::swap(registry, first);
    {
        const platform::File held(folder / "domains.ini", platform::File::Open::write);
        EXPECT_EQ(load(), std::vector<MessageId>{MessageId::domainsNotLoaded});
        EXPECT_FALSE(registry.isKnown(RecordKind::users));
        EXPECT_EQ(save(), std::vector<MessageId>());
    }
    EXPECT_EQ(load(), std::vector<MessageId>());
    EXPECT_EQ(users(), "ann@a.com ");
}

TEST_F(RegistryFilesTest, FilesThatAreMovedAwayTakeNobodyWithThem) {
    const std::string ann = userSection("a.com", "ann");
    write("users.ini", ann);
    load();
    save();
    const User before = *registry.findUser("ann", "a.com");
    EXPECT_TRUE(files.waiting().keep("a.com", before, before));
    for (const bool hasNewPassword : {false, true}) {
        for (std::size_t kind = 0; kind < recordKinds; ++kind)
            ASSERT_TRUE(platform::removeFile(folder / textsOf(RecordKind(kind)).file));
        EXPECT_EQ(load(), std::vector<MessageId>());
        EXPECT_EQ(users(), "ann@a.com ");
        std::vector<MessageId> errors;
        EXPECT_TRUE(!hasNewPassword || files.savePasswords(registry, false, errors));
        save();
        EXPECT_EQ(read("users.ini"), ann);
    }
    write("users.ini", userSection("a.com", "bob"));
    load();
    EXPECT_EQ(users(), "bob@a.com ");
}

TEST_F(RegistryFilesTest, FilesOfOneChangeAreWrittenTogetherOrNotAtAll) {
    write("domains.ini", domainSection("a.com"));
    write("users.ini", userSection("a.com", "ann"));
    write("aliases.ini", aliasSection("info@a.com", "ann", "a.com"));
    load();
    save();
    const std::string before = read("users.ini");
    registry.rename({RecordKind::users, "a.com", "ann", "a.com", "anna"});
    ASSERT_TRUE(platform::removeFile(folder / "aliases.ini"));
    ASSERT_TRUE(platform::makeFolder(folder / "aliases.ini"));  // which no file replaces
    EXPECT_EQ(save(), (std::vector<MessageId>{MessageId::aliasesNotSaved, MessageId::domainsNotSaved,
                                              MessageId::usersNotSaved}));
    EXPECT_EQ(read("users.ini"), before);
    ASSERT_TRUE(platform::removeFolder(folder / "aliases.ini"));
    EXPECT_EQ(save(), std::vector<MessageId>());
    EXPECT_TRUE(containsText(read("users.ini"), "user=anna\n"));
    EXPECT_EQ(read("aliases.ini"), aliasSection("info@a.com", "anna", "a.com"));
}

TEST_F(RegistryFilesTest, ADatabaseThatIsDownTakesNobodyAway) {
    const TestDatabase database;
    database.describeIn(settings);
    settings.useODBC = true;
    const std::string aliases = aliasSection("info@a.com", "ann", "a.com");
    write("domains.ini", domainSection("a.com"));
    write("aliases.ini", aliases);
    EXPECT_EQ(load(), std::vector<MessageId>{MessageId::odbcTableNotOpened});  // there is none yet
    EXPECT_FALSE(registry.isKnown(RecordKind::users));
    EXPECT_EQ(save(), std::vector<MessageId>());
    EXPECT_EQ(read("aliases.ini"), aliases);

    ASSERT_EQ(createODBCUserTable(settings), "");
    ODBCAccess table(settings);
    ASSERT_EQ(table.open(), "");
    ASSERT_EQ(table.openTable(false), "");
    ASSERT_EQ(table.writeUser({true, "a.com", "ann", "secret", "staff", "C:/mail/ann"}), "");
    ASSERT_EQ(table.writeUser({true, "", "nobody", "secret", "", "C:/mail"}), "");
    table.close();
    EXPECT_EQ(load(), std::vector<MessageId>());
    EXPECT_EQ(users(), "ann@a.com ");
    EXPECT_TRUE(registry.aliases.lookup("info", "a.com"));
    EXPECT_TRUE(logHas("Details=[Load users. Successfully read 1 records, 1 bad records found.]"));

    // Something else was missing: the users are not read once more.
    ASSERT_EQ(table.open(), "");
    ASSERT_EQ(table.openTable(false), "");
    ASSERT_EQ(table.writeUser({true, "a.com", "bob", "secret", "staff", "C:/mail/bob"}), "");
    table.close();
    std::vector<MessageId> errors;
    EXPECT_TRUE(files.load(registry, settings, errors, RegistryLoad::missing));
    EXPECT_EQ(users(), "ann@a.com ");

    settings.odbcUserField = "nosuchfield";
    write("domains.ini", domainSection("a.com") + domainSection("b.com"));
    EXPECT_EQ(load(), std::vector<MessageId>{MessageId::odbcTableNotOpened});
    EXPECT_EQ(users(), "ann@a.com ");
    EXPECT_TRUE(registry.aliases.lookup("info", "a.com"));
    EXPECT_FALSE(platform::fileExists(folder / "users.ini"));
}

// As it is while a nightly script empties it and enters everybody anew.
TEST_F(RegistryFilesTest, ATableThatIsBeingFilledTakesNobodyAway) {
    const TestDatabase database;
    database.describeIn(settings);
    settings.useODBC = true;
    write("domains.ini", domainSection("a.com"));
    ASSERT_EQ(createODBCUserTable(settings), "");
    const auto change = [&](auto&& work) {
        ODBCAccess table(settings);
        ASSERT_EQ(table.open(), "");
        ASSERT_EQ(table.openTable(false), "");
        EXPECT_EQ(work(table), "");
    };
    const auto enter = [&](const std::string& user) {
        change([&](ODBCAccess& t) { return t.writeUser({true, "a.com", user, "secret", "", "C:/mail/" + user}); });
    };
    const auto empty = [&] { change([](ODBCAccess& table) { return table.deleteDomainUsers("a.com"); }); };
    platform::ClockShift clock(std::chrono::minutes(0));
    const auto usersAfter = [&](int minutes) {
        clock.advance(std::chrono::minutes(minutes));
        EXPECT_EQ(load(), std::vector<MessageId>());
        return users() + (registry.lacksUsers ? "and looks again" : "");
    };
    EXPECT_EQ(usersAfter(0), "");  // a new one may be empty
    for (const auto* user : {"ann", "bob", "cid"}) enter(user);
    EXPECT_EQ(usersAfter(0), "ann@a.com bob@a.com cid@a.com ");

    empty();
    EXPECT_EQ(usersAfter(0), "ann@a.com bob@a.com cid@a.com and looks again");
    RegistryFiles restarted{Logging(logFile, texts)};  // which cannot know who is missing
    Registry unknown;
    std::vector<MessageId> errors;
    EXPECT_FALSE(restarted.load(unknown, settings, errors));
    EXPECT_FALSE(unknown.isKnown(RecordKind::users));
    enter("ann");
    EXPECT_EQ(usersAfter(9), "ann@a.com bob@a.com cid@a.com and looks again");
    enter("bob");  // it takes long
    EXPECT_EQ(usersAfter(9), "ann@a.com bob@a.com cid@a.com and looks again");
    EXPECT_EQ(usersAfter(9), "ann@a.com bob@a.com cid@a.com and looks again");
    EXPECT_EQ(usersAfter(1), "ann@a.com bob@a.com ");  // he was deleted there

    registry.remove(RecordKind::users, {"ann"}, "a.com");  // whom an administrator deletes is gone at once
    empty();
    EXPECT_EQ(usersAfter(0), "bob@a.com and looks again");
    EXPECT_EQ(usersAfter(10), "");
    enter("bob");
    EXPECT_EQ(usersAfter(0), "bob@a.com ");
}

TEST_F(RegistryFilesTest, ChangedPasswordsSurviveAReloadAndGoToTheirPlace) {
    write("domains.ini", domainSection("a.com"));
    write("users.ini", userSection("a.com", "ann") + userSection("a.com", "bob"));
    load();
    const User before = *registry.findUser("ann", "a.com");
    for (const char* password : {"first", "second"}) {
        User changed = before;
        changed.password = password;
        EXPECT_TRUE(files.waiting().keep("A.com", before, changed));
    }
    write("users.ini", userSection("a.com", "ann") + userSection("a.com", "bob") + userSection("a.com", "carl"));
    load();
    EXPECT_TRUE(registry.findUser("ann", "a.com")->checkPassword("second"));
    settings.odbcTable = "OTHERS";  // of a database that is not in use
    load();
    EXPECT_EQ(files.waiting().all().size(), 1u);

    // Somebody edits the file by hand before they are saved: both changes stay.
    write("users.ini", userSection("a.com", "ann") + userSection("a.com", "dora"));
    std::vector<MessageId> errors;
    EXPECT_TRUE(files.savePasswords(registry, false, errors));
    EXPECT_EQ(read("users.ini"), userSection("a.com", "ann", "second") + userSection("a.com", "dora"));
    load();
    EXPECT_EQ(users(), "ann@a.com dora@a.com ");
}

// Each state holds a renamed user, whose aliases are in another file.
TEST_F(RegistryFilesTest, AKillDuringASaveLosesNobodyAndNoAlias) {
    write("domains.ini", domainSection("a.com"));
    load();
    constexpr int count = 300;
    for (int i = 0; i < count; ++i) {
        User user;
        user.enabled = true;
        user.name = "user" + std::to_string(i);
        user.password = "secret";
        user.setDir("C:\\mail\\" + user.name.str());
        registry.putUser("a.com", user);
    }
    ASSERT_TRUE(registry.aliases.add({"info", "a.com", "user0", "a.com"}));
    EXPECT_EQ(save(), std::vector<MessageId>());
    for (int round = 0; round < 24; ++round) {
        const pid_t child = fork();
        if (child == 0) {
            std::vector<MessageId> errors;
            NameChange renaming{RecordKind::users, "a.com", "user0", "a.com", "renamed"};
            do {
                registry.rename(renaming);
                renaming = renaming.reversed();
            } while (files.save(registry, false, errors));
            _exit(1);
        }
        usleep(useconds_t(3000 + 1700 * round));
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status));
        Registry found;
        std::vector<MessageId> errors;
        ASSERT_TRUE(RegistryFiles(Logging(logFile, texts)).load(found, settings, errors));
        ASSERT_EQ(found.countUsers(), std::size_t(count));
        ASSERT_TRUE(found.aliases.lookup("info", "a.com"));
    }
}

}  // namespace
}  // namespace ovx
