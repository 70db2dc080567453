/*
 * Tests what RegistryFiles makes of files with a spoilt value. The fixture fills one domain,
 * group, user and mailing list; start writes them to four files in a test folder, spoils one value
 * and loads the lot into a fresh registry. The tests then judge by whether ann and news can still
 * be reached, by the log and by what save writes back. save needs a start before it, because that
 * is what creates files.
 */
#include <gtest/gtest.h>

#include "accounts/registry/registry_files.h"
#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "testing/test_folder.h"

// What a start makes of registry files in which something is missing or impossible.
namespace ovx {
namespace {

class RegistryStart : public ::testing::Test {
protected:
    RegistryStart() {
        settings.accountPath = FolderPath(folder.path());
        logFile.setPath(folder / "log.txt");

        // The options are on and the values they need are set below, so that spoiling either side
        // makes a difference.
        domain.enabled = domain.useMaxUsers = domain.useMaxMailingLists = domain.useCatchAllUser = true;
        domain.useDomainAdmins = domain.useDomainAdminPutInGroup = domain.useMultiDomainAdmin = true;
        domain.name = "a.com";
        domain.setDirs(ExtensionList(folder / "a.com"));
        domain.maxUsers = domain.maxMailingLists = 5;
        domain.catchAllUser = "ann";
        domain.domainAdmins.add("ann");
        domain.multiDomainAdmin.add("b.com");
        group.name = "staff";
        group.useOnlyWebMailDomain = true;
        group.onlyWebMailDomain = "a.com";
        user.enabled = list.enabled = true;
        user.name = "ann";
        user.password = "secret";
        user.group = "staff";
        user.setDir(folder / "a.com\\ann");
        list.name = "news";
        list.file = folder / "a.com\\news.ini";
        list.allowAutoAdd = list.allowAutoRemove = list.useTriggeredFrom = list.useTriggeredReplyTo = true;
        list.useNotifyAddress = true;
        list.triggeredFrom = list.triggeredReplyTo = EmailAddress("news@a.com");
        list.notifyAddresses.items = {EmailAddress("ann@a.com")};
        // Folders and member file are really there, so that a failure can only come from the
        // spoilt value.
        EXPECT_TRUE(platform::makeFolder(folder / "a.com") && platform::makeFolder(folder / "a.com\\ann"));
        EXPECT_TRUE(platform::replaceFile(list.file.str(), "{ members\n}\n"));
    }

    // Writes all files, with one value of one of them as somebody spoilt it, and starts with them.
    void start(std::string_view file = {}, std::string_view key = {}, std::string_view value = {}) {
        const auto write = [&](std::string_view name, const auto& record, std::string_view ofDomain = {}) {
            // Writes the file to be spoilt, the one spoilt last time, which has to become whole
            // again, and those that do not exist yet. A record changed between two starts
            // therefore reaches the disk only if its file is among these.
            if (name != file && name != spoiltBefore && platform::fileExists(folder / name)) return;
            SettingsFileIni tree;
            SettingsFileIni& section = *tree.addSection("-");
            // Users and mailing lists have files of their own, so the section itself has to say
            // which domain they belong to.
            if (!ofDomain.empty()) section.setValue("domain", ofDomain);
            writeFields(section, record, {});
            // Because of the || a value is replaced in the chosen file alone. A key that is not
            // there fails the test instead of leaving it to pass with nothing spoilt.
            EXPECT_TRUE(file != name || section.replaceValue(key, value)) << key;
            EXPECT_TRUE(tree.save(folder / name));
        };
        (void)platform::removeFile(folder / "log.txt");
        write("domains.ini", domain);
        write("groups.ini", group);
        write("users.ini", user, "a.com");
        write("mailinglists.ini", list, "a.com");
        // Set after the writing, which still needs the name from the time before.
        spoiltBefore = file;
        startAgain();
    }
    void startAgain() {
        // Starts from an empty registry, so that nothing of the last load can hide a loss.
        registry = Registry();
        files.emplace(Logging(logFile, texts));
        std::vector<MessageId> errors;
        // Loading has to succeed whatever was spoilt. The collected errors are not looked at; the
        // log is what the tests read.
        EXPECT_TRUE(files->load(registry, settings, errors));
    }
    void save() {
        std::vector<MessageId> errors;
        EXPECT_TRUE(files->save(registry, settings.encryptPasswords, errors));
    }
    bool doAllWork() const {
        // Being found is not enough: the user needs his folder and the list its member file, or
        // mail could not be delivered.
        const auto ann = registry.resolveRecipient("ann", "a.com"), news = registry.resolveRecipient("news", "a.com");
        return ann.localUser && !ann.localUser->dir.empty() && news.mailingList && !news.mailingList->file.empty();
    }
    std::string log() const { return platform::readFile(folder / "log.txt").value_or(""); }

    // Members are destroyed in reverse order, so files goes before logFile and texts, from which
    // its Logging was made, and the folder that holds everything on disk goes last.
    TestFolder folder;
    MailServerSettings settings;
    MessageStore texts;
    LogFile logFile;
    std::string spoiltBefore;
    std::optional<RegistryFiles> files;
    Registry registry;
    Domain domain;
    Group group;
    User user;
    MailingListSettings list;
};

TEST_F(RegistryStart, OneSpoiltValueTakesNothingElseAway) {
    const auto spoilEach = [&](std::string_view file, const auto& record, std::string_view name) {
        std::vector<std::string> keys;
        // The keys come from the record itself, so a field added to eachField is tested without a
        // change here.
        record.eachField(record, [&](std::string_view key, const auto&, auto&&...) { keys.emplace_back(key); });
        for (const std::string& key : keys)
            for (const std::string_view value : {"", "no such thing"}) {
                // Without its name the record could not be the one that doAllWork looks for. In
                // the file of mailing lists that key is "user".
                if (key == name) continue;
                start(file, key, value);
                EXPECT_TRUE(doAllWork()) << file << ": " << key << "=" << value << "\n" << log();
            }
    };
    spoilEach("domains.ini", domain, "domain");
    spoilEach("groups.ini", group, "group");
    spoilEach("users.ini", user, "user");
    spoilEach("mailinglists.ini", list, "user");
}

TEST_F(RegistryStart, TheLogNamesWhatCannotBeUsed) {
    // The first three are what start takes. told is looked for as a part of the log, so it holds
    // just as much as tells the case from others.
    const struct {
        std::string_view file, key, value, told;
    } cases[] = {
        {"domains.ini", "domainadmins", ";",
         "[a.com: \"domainadmins\" cannot be used: \"usedomainadmins\" is off.], Error=[Invalid domain admin user.]"},
        {"domains.ini", "catchalluser", "", "\"usecatchcalluser\" is off.]"},
        {"domains.ini", "dir", "", "[a.com: \"dir\" cannot be used.], Error=[No domain directory specified.]"},
        {"domains.ini", "enabled", "", "[a.com: \"enabled\" cannot be used: it counts as \"1\".]"},
        {"groups.ini", "maxmailsizekb", "many", "[staff: \"maxmailsizekb\" cannot be used: it counts as \"1024\".]"},
        {"users.ini", "pass", "a\"b", "[ann@a.com: \"pass\" cannot be used.], Error=[Invalid password.]"},
        {"users.ini", "dir", "", "[ann@a.com: Found at \""},
        {"mailinglists.ini", "maxtriggersperday", "0", "\"maxtriggersperday\" cannot be used: it counts as \"100\".]"},
        {"mailinglists.ini", "triggeredfrom", "news", "\"usetriggeredfrom\" is off.]"},
    };
    for (const auto& c : cases) {
        // start removes the log first, so a message of an earlier case cannot count for this one.
        start(c.file, c.key, c.value);
        EXPECT_TRUE(containsText(log(), c.told)) << c.key << "\n" << log();
    }
}

TEST_F(RegistryStart, AFileKeepsWhatIsSpoiltUntilItsRecordChanges) {
    // Loading turns the option off in the registry because its user is missing.
    start("domains.ini", "catchalluser", "");
    save();
    startAgain();
    // The file still has the option on: saving an unchanged record must not write the makeshift
    // value over what somebody set.
    EXPECT_TRUE(containsText(*platform::readFile(folder / "domains.ini"), "usecatchcalluser=1"));
    // Now the record really changes, so what is written must contain the new administrator, spoilt
    // value or not.
    Domain changed = *registry.findDomain("a.com")->settings;
    changed.domainAdmins.add("bob");
    registry.putDomain(changed);
    save();
    startAgain();
    EXPECT_TRUE(registry.findDomain("a.com")->settings->domainAdmins.contains("bob"));
}

TEST_F(RegistryStart, WhoIsInADomainCanBeUnknown) {
    // Set before the first start, so that it gets into the file.
    domain.useBackupAllowUsers = true;
    for (const std::string_view mode : {"1", "2"}) {
        start("domains.ini", "mode", mode);
        // x is not found, yet the domain has to say that it may have recipients it does not know,
        // so that this is not taken for a final no.
        EXPECT_FALSE(registry.resolveRecipient("x", "a.com"));
        EXPECT_TRUE(registry.findDomain("a.com")->hasUnknownRecipients());
    }
}

}  // namespace
}  // namespace ovx
