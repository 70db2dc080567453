#include "store/account_data.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {

TEST(StoreNames, AreMadeFitForTheDiskOrRefused) {
    const struct {
        const char* given;
        std::optional<std::string> clean;
    } cases[] = {
        {"Work", "Work"},
        {" Work. . ", "Work"},
        {"A.B", "A.B"},
        {".", ""},
        {"A/B", {}},
        {"A\\B", {}},
        {"x..y", {}},
        {"@@@LOGS", {}},
        {"@@@FileStore", {}},
        {"@@@pop3retr", {}},
        {"a\nb", {}},
        {"a\x7F", {}},
        {"@@@other", "@@@other"},
    };
    for (const auto& c : cases) EXPECT_EQ(cleanStoreName(c.given), c.clean) << c.given;
    for (const char* bad : {"..", "../x", "..\\x", "/etc", "C:\\x"}) {
        const auto clean = cleanStoreName(bad);
        EXPECT_TRUE(!clean || clean->find_first_of("./\\") == clean->npos) << bad;
    }
    EXPECT_EQ(cleanStoreName(std::string(300, 'x'))->size(), 256u);
}

TEST(AccountData, ReadsWhatItWroteInTheSameOrder) {
    Group group;
    group.defaultDirs = ExtensionList("Archive;Sent");
    group.permanentDirs = ExtensionList("Sent;Deleted;a/b");
    AccountData data = AccountData::forNewAccount(group);
    data.counters.nextMailUid = 77;
    data.counters.lastLoginTime = "20260102030405";
    data.addDir("Work.2026");
    SettingsFileIni file;
    data.write(file);
    const std::string text = file.text();
    EXPECT_NE(text.find("lastlogintime=20260102030405\r\nlastautodeletetime=20000101000001\r\nnextmailuid=77\r\n"
                        "nextdiruid=6\r\nmailuidsreserved=0\r\ndiskrun=\r\nlastdeliveredmailid=\r\nlogstart="
                        "0\r\nredirectioncycleindex=0\r\nsenton=\r\nnoroomtoldtime=\r\nnoroomtoldkb=0\r\n{ "
                        "options\r\n"),
              text.npos);
    EXPECT_NE(text.find("{ subscribeddirs\r\n -=Inbox\r\n -=Archive\r\n -=Sent\r\n -=Deleted\r\n}\r\n"
                        "{ diruids\r\n { -\r\n  dir=Inbox\r\n  uid=1\r\n }\r\n"),
              text.npos);
    SettingsFileIni again;
    AccountData::read(file, group).write(again);
    EXPECT_EQ(again.text(), text);
}

TEST(AccountData, MendsWhatAFileLacks) {
    Group group;
    group.permanentDirs = ExtensionList("Sent;Deleted");
    SettingsFileIni file;
    file.parse(
        "{ diruids\r\n{ -\r\ndir=INBOX\r\nuid=9\r\n}\r\n{ -\r\ndir=sent\r\nuid=12\r\n}\r\n{ -\r\ndir=x\r\n}\r\n}\r\n");
    const AccountData data = AccountData::read(file, group);
    EXPECT_EQ(data.choices.dirs, (std::vector<DirListEntry>{{"Inbox", 1}, {"sent", 12}, {"Deleted", 13}}));
    EXPECT_EQ(data.counters.nextDirUid, 14u);
}

}  // namespace
}  // namespace ovx
