#include "records/accounts/account_records.h"

#include <gtest/gtest.h>

#include "core/settings/settings_store.h"
#include "records/accounts/mailing_list_settings.h"

namespace ovx {
namespace {

template <class Record>
Record read(std::string_view text) {
    SettingsFileIni section;
    section.parse(text);
    return SettingsStoreIni<Record>::read(section);
}

TEST(AccountRecords, ReadWhatPeopleWroteIntoTheirFiles) {
    const auto domain = read<Domain>("mode=3\ndir=C:/mail;D:\\x\\;;c:\\MAIL\\\nmaxusers=-5\n");
    EXPECT_EQ(domain.mode, DomainMode::standard);
    EXPECT_EQ(domain.dirs.join(), "C:\\mail\\;D:\\x\\");
    EXPECT_EQ(domain.maxUsers, 0u);
    EXPECT_TRUE(domain.useConvertDomain);
    EXPECT_EQ(read<Domain>("mode=2\n").mode, DomainMode::backup);

    const auto user = read<User>("user=ann@a.com\npass=" + std::string(60, 'x') + "\ndir=C:/mail/ann\n");
    EXPECT_EQ(user.name.str(), "ann-a.com");
    EXPECT_EQ(user.password.str(), std::string(50, 'x'));
    EXPECT_EQ(user.group.str(), "<Default>");
    EXPECT_EQ(user.dir, "C:\\mail\\ann\\");

    EXPECT_EQ(read<Group>("group=x\n").defaultDirs.join(), "Archive;Sent;Deleted;Drafts;Junk E-mail");
    EXPECT_TRUE(read<Group>("defaultdirs=\n").defaultDirs.empty());
}

TEST(AccountRecords, PasswordsAreScrambledAndNeverEmpty) {
    User user;
    EXPECT_FALSE(user.checkPassword(""));
    EXPECT_FALSE(user.checkPassword("x"));
    user.password = "Secret";
    EXPECT_TRUE(user.checkPassword("Secret"));
    EXPECT_FALSE(user.checkPassword("secret"));

    SettingsFileIni section;
    writeFields(section, user, {.encryptPasswords = true});
    EXPECT_NE(section.getValue("pass"), "Secret");
    EXPECT_EQ(SettingsStoreIni<User>::read(section), user);
    User marked = user;
    marked.password = "[[ovx]]abcd";  // plain, it would be taken for a scrambled one
    section.clear();
    writeFields(section, marked, {.encryptPasswords = false});
    EXPECT_EQ(SettingsStoreIni<User>::read(section), marked);

    section.clear();
    writeFields(section, user, {.encryptPasswords = true});
    ODBCUserRow row;
    user.toOdbcRow(row, true);
    EXPECT_EQ(row.password, section.getValue("pass"));
    EXPECT_EQ(User::fromOdbcRow(row), user);
    User().toOdbcRow(row, true);
    EXPECT_EQ(row.password, "");
}

TEST(AccountRecords, UsersNeedANameAPasswordAndAFolder) {
    const struct {
        std::string_view name, password, dir;
        int error;
    } cases[] = {
        {"ann", "a b'@?*", "C:\\my mail\\ann\\", 0},
        {"a.n.n.", "x", "\\mail\\", 0},
        {"a..n", "x", "\\mail\\", 228},
        {"", "x", "\\mail\\", 228},
        {"ann", "", "\\mail\\", 229},
        {"ann", "a\"b", "\\mail\\", 229},
        {"ann", "a\\b", "\\mail\\", 229},
        {"ann", "\xC3\xA4", "\\mail\\", 229},
        {"ann", "x", "", 230},
        {"ann", "x", "\\", 230},
        {"ann", "x", "C:\\mail \\ann\\", 230},
        {"ann", "x", "C:\\ mail\\", 230},
    };
    for (const auto& c : cases) {
        User user;
        user.name = c.name;
        user.password = c.password;
        user.dir = c.dir;
        const Status valid = user.validate();
        EXPECT_EQ(valid ? 0 : int(valid.error()), c.error) << c.name << " " << c.password << " " << c.dir;
    }
}

TEST(AccountRecords, DomainsAndGroupsCheckWhatTheyUse) {
    Domain domain;
    domain.name = "a.com";
    EXPECT_EQ(domain.validate().error(), MessageId::noDomainDirectory);
    domain.setDirs(ExtensionList("C:\\mail"));
    domain.useCatchAllUser = true;
    EXPECT_TRUE(domain.validate());  // while it is disabled
    domain.enabled = true;
    EXPECT_EQ(domain.validate().error(), MessageId::invalidCatchAllUser);
    domain.mode = DomainMode::alias;
    EXPECT_EQ(domain.validate().error(), MessageId::invalidConversionDomain);
    domain.useConvertDomain = false;
    EXPECT_EQ(domain.validate().error(), MessageId::invalidConversionAddress);
    domain.mode = DomainMode::backup;
    domain.useBackupAllowUsers = true;
    EXPECT_EQ(domain.validate().error(), MessageId::invalidBackupUserListFile);

    for (const std::string_view name : {"<DEFAULT>", "staff.1@x"}) {
        Group group;
        group.name = name;
        EXPECT_TRUE(group.validate()) << name;
    }
    for (const std::string_view name : {"", "<Staff>", "a b"}) {
        Group group;
        group.name = name;
        EXPECT_FALSE(group.validate()) << name;
    }
}

TEST(AccountRecords, MailingListsCheckWhatTheyUse) {
    auto list = read<MailingListSettings>(
        "user=ne@ws\nfile=C:\\l.ini\nallowautoadd=1\ntriggertext=\n"
        "notifyaddress=;;ann@a.com;####ADMINEMAIL####;no address\nmaxaddresses=1\n");
    EXPECT_EQ(list.name.str(), "ne-ws");
    EXPECT_EQ(list.notifyAddresses.items.size(), 2u);
    EXPECT_TRUE(list.notifyBody.str().size() == 467);
    EXPECT_TRUE(list.validate());
    list.enabled = true;
    EXPECT_EQ(list.validate().error(), MessageId::noTriggerText);

    SettingsFileIni section;
    writeFields(section, list, {});
    EXPECT_EQ(SettingsStoreIni<MailingListSettings>::read(section), list);
}

}  // namespace
}  // namespace ovx
