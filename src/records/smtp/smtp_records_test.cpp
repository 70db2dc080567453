#include <gmock/gmock.h>

#include "core/settings/settings_store.h"
#include "records/smtp/smtp_settings.h"

using namespace ovx;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::Field;
using ::testing::IsSupersetOf;

namespace {

SMTPSettings usable() {
    SMTPSettings s;
    s.enabled = s.spam.useSpam = true;
    return s;
}
SPAMRBL listNamed(std::string_view name, std::string_view zone = "rbl.example") {
    SPAMRBL entry(name);
    entry.dnsLookupStr = entry.ip6DNSLookupStr = "####REVERSEFROMIP####." + std::string(zone);
    return entry;
}
std::vector<std::string> names(const SPAMSettings& s) {
    std::vector<std::string> all;
    for (const SPAMRBL& e : s.spamRBLs) all.push_back(e.name);
    return all;
}

TEST(SMTPSettings, KeepsEverythingInOneFile) {
    SMTPSettings s = usable();
    s.smtpAuthLoginPass.text = "secret word";
    s.relaySafeIPs = IPGate("10.0.0.0-10.0.0.9;localip");
    s.spam.applyLevelMaximum();
    s.spam.spfFail.event.add = true;
    s.spam.hostNames.clear();
    s.spam.spamTrapAddresses.add("trap@*");
    SettingsFileIni file(true);
    writeFields(file, s, {});
    EXPECT_EQ(file.text().find("secret word"), std::string::npos);
    SettingsFileIni again(true);
    again.parse(file.text());
    EXPECT_EQ(SettingsStoreIni<SMTPSettings>::read(again), s);
    // The keys as other tools know them.
    std::vector<std::string> keys;
    for (std::size_t i = 0; i < again.getValueCount(); ++i) keys.push_back(again.getKeyAt(i));
    EXPECT_THAT(keys, IsSupersetOf({"maxrcptpermail", "usespamblacklistrefusemail", "spamblacklistrefusemailmsg",
                                    "spamblacklistsetflagspam", "usespamblacklistaddcustomevent",
                                    "spamblacklistaddcustomevent", "dkimnoneaddcustomevent",
                                    "usespfneutralonlyaddcustomevent", "bayesspamdetectedsetflagspam"}));
}

TEST(SMTPSettings, NamesTheFirstFault) {
    const std::string longText(153, 'x');
    EXPECT_TRUE(usable().validate());
    const std::pair<MessageId, std::function<void(SMTPSettings&)>> cases[] = {
        {MessageId::invalidSmtpPort, [](auto& s) { s.ports.clear(), s.maxHopCount = 0; }},
        {MessageId::invalidSmtpAuthUser,
         [](auto& s) {
             s.useSmtpAuthLoginDetails = true, s.smtpAuthLoginUser = "a b", s.smtpAuthLoginPass.text = "x";
         }},
        {MessageId::invalidSmtpAuthPassword,
         [](auto& s) { s.useSmtpAuthLoginDetails = true, s.smtpAuthLoginUser = "ann"; }},
        {MessageId::popBeforeSmtpTimeIsZero,
         [](auto& s) { s.useSmtpAuthPopBefore = true, s.smtpAuthPopBeforeTimeMins = 0; }},
        {MessageId::maxHopCountTooLow, [](auto& s) { s.maxHopCount = 1, s.spam.useDNS = true; }},
        {MessageId::noSmtpDNS, [](auto& s) { s.spam.useDNS = true; }},
        {MessageId::invalidRblIP4Lookup,
         [](auto& s) { s.spam.useSpamRBL = true, s.spam.spamRBLs.emplace_back("example"); }},
        {MessageId::invalidDkimFailRefuseMessage,
         [&](auto& s) { s.spam.useDKIM = s.spam.dkimFail.refuse = true, s.spam.dkimFail.refuseText = longText; }},
        {MessageId::invalidSpfNeutralEvent,
         [](auto& s) {
             s.spam.useSPF = true, s.spam.spfNeutralEvent = {true, ""};
         }},
        {MessageId::invalidGreyListFailTime,
         [](auto& s) { s.spam.useGreyList = true, s.spam.greyListTempFailTimeMins = 241; }},
        {MessageId::greyListAllowTimeTooShort,
         [](auto& s) { s.spam.useGreyList = true, s.spam.greyListTempAllowTimeMins = 29; }},
        {MessageId::rcptToDelayTooLong,
         [](auto& s) { s.spam.useTransactionDelays = true, s.spam.transactionDelaySecsRCPT = 31; }},
        {MessageId::noSpamTrapAddresses, [](auto& s) { s.spam.useSpamTrap = true; }},
        {MessageId::invalidBayesianMaxTokens, [](auto& s) { s.spam.useBayes = true, s.spam.bayesMaxTokens = 1500001; }},
        {MessageId::invalidBayesianPollTime,
         [](auto& s) { s.spam.useBayes = s.spam.useBayesLearnByUsers = true, s.spam.bayesPollTimeHHMM = "2:30"; }},
        {MessageId::noBayesianLearnUsers, [](auto& s) { s.spam.useBayes = s.spam.useBayesLearnByUsers = true; }},
    };
    for (const auto& [error, spoil] : cases) {
        SMTPSettings s = usable();
        spoil(s);
        Status status = s.validate();
        ASSERT_FALSE(status) << int(error);
        EXPECT_EQ(int(status.error()), int(error));
        s.enabled = false;
        EXPECT_TRUE(s.validate()) << int(error);
    }
}

TEST(SPAMSettings, ReadsFilesOfEarlierVersions) {
    SettingsFileIni file(true);
    file.parse(
        "useneverspamwhenrelaying=0\r\nusespfdns=1\r\nspfdns=10.0.0.1;10.0.0.2\r\n"
        "usespfnoneaddcustomevent=1\r\nspfneutralonlyaddcustomevent=own\r\nhostnames=\r\n");
    file.setBool("usespamrblsetflagspam", false);
    file.setBool("usespamrblsetflagrbl", true);
    file.setBool("usespamrblrefusemails", false);
    SettingsFileIni& lists = *file.addSection("spamrbls");
    const std::pair<std::string_view, std::string_view> stored[] = {
        {"One", "#4#.#3#.#2#.#1#.one.example"},
        {"one", "####REVERSEFROMIP####.twice.example"},
        {"Bad", "not a name"},
        {"Gone", "####REVERSEFROMIP####.relays.ORDB.org"},
    };
    for (const auto& [name, lookup] : stored) {
        SettingsFileIni& entry = *lists.addSection("-");
        entry.setValue("name", name);
        entry.setValue("dnslookupstr", lookup);
    }
    const SPAMSettings s = SettingsStoreIni<SMTPSettings>::read(file).spam;
    EXPECT_TRUE(s.useSpam);
    EXPECT_TRUE(s.useDNS);
    EXPECT_THAT(s.dns.items(), ElementsAre("10.0.0.1", "10.0.0.2"));
    EXPECT_TRUE(s.hostNames.empty());
    EXPECT_EQ(s.spfNoneEvent, (CustomEvent{true, "SPAM-SPF-NONE-NEUTRAL"}));
    EXPECT_EQ(s.spfNeutralEvent, (CustomEvent{true, "own"}));

    ASSERT_THAT(names(s), ElementsAre("One", "Bad", "Gone (SERVICE TERMINATED)"));
    const SPAMRBL& one = s.spamRBLs[0];
    EXPECT_FALSE(one.setSpamFlag || one.refuseEmails || one.useIP6 || s.spamRBLs[2].enabled);
    EXPECT_EQ(one.event, (CustomEvent{true, "SPAM-RBL-One"}));
    EXPECT_TRUE(one.ip6DNSLookupStr.starts_with("#32#.#31#."));
    EXPECT_TRUE(one.ip6DNSLookupStr.ends_with("#6#.#5#.#4#.#3#.#2#.#1#.one.example"));

    SettingsFileIni written(true);
    SMTPSettings whole;
    whole.spam = s;
    writeFields(written, whole, {});
    EXPECT_EQ(SettingsStoreIni<SMTPSettings>::read(written).spam, s);  // nothing is appended a second time
}

// A server of before wrote what was usual then, also where nobody had chosen it.
TEST(SPAMSettings, OlderUsualValuesGetTheirNewMeaning) {
    const std::string dirs =
        "bayesignoregooddirs=Sent;Sent Items;Sent E-mail;Sent Mail;Sent Email;Deleted;Deleted Items;Deleted E-mail;"
        "Deleted Mail;Deleted Email;Trash;Trash Items;Trash E-mail;Trash Mail;Trash Email;Trash Can\r\n";
    const std::string marks = "usedkimfailrefusemail=0\r\ndkimfailsetflagspam=1\r\n";
    const std::string whole = "dkimnoneaddcustomevent=SPAM-DKIM-NONE\r\n" + marks;
    const auto read = [](const std::string& text) {
        SettingsFileIni file(true);
        file.parse(text);
        return SettingsStoreIni<SMTPSettings>::read(file).spam;
    };
    const SPAMSettings upgraded = read(dirs + whole);
    EXPECT_TRUE(upgraded.bayesIgnoreGoodDirs.contains("Deleted Messages") && !upgraded.dkimFail.setSpamFlag);
    const SPAMSettings ownDirs = read("bayesignoregooddirs=Trash\r\n" + whole);
    EXPECT_TRUE(!ownDirs.bayesIgnoreGoodDirs.contains("Deleted Messages") && !ownDirs.dkimFail.setSpamFlag);
    for (const std::string& chosen :
         {marks, whole + "usedkimfailaddcustomevent=1\r\n", whole + "dkimbrokenisnone=1\r\n"})
        EXPECT_TRUE(read(chosen).dkimFail.setSpamFlag) << chosen;
}

TEST(SPAMSettings, KeepsItsBlackListsInOrderAndApart) {
    SPAMSettings s;
    for (const auto* name : {"a", "b", "c"}) EXPECT_TRUE(s.addSpamRBL(listNamed(name)));
    EXPECT_EQ(s.addSpamRBL(listNamed("B")).error(), MessageId::rblAlreadyExists);
    EXPECT_EQ(s.storeSpamRBLAt(0, listNamed("C")).error(), MessageId::rblAlreadyExists);
    EXPECT_TRUE(s.storeSpamRBL("B", listNamed("B2")));
    EXPECT_TRUE(s.storeSpamRBL("gone", listNamed("d")));
    EXPECT_THAT(names(s), ElementsAre("a", "B2", "c", "d"));
    EXPECT_EQ(s.moveSpamRBLUp(0), 3u);
    EXPECT_EQ(s.moveSpamRBLDown(0), 1u);
    EXPECT_THAT(names(s), ElementsAre("c", "B2", "d", "a"));
    EXPECT_EQ(s.moveSpamRBLDown(3), 0u);
    s.moveSpamRBLToTop(2);
    s.moveSpamRBLToBottom(1);
    s.removeSpamRBL(1);
    EXPECT_THAT(names(s), ElementsAre("B2", "d", "a"));
}

TEST(SPAMSettings, EachLevelIsValidAndBuildsOnTheOneBelow) {
    SPAMSettings s;
    s.dkimFail.refuse = s.dkimFail.setSpamFlag = true;
    s.applyLevelMaximum();
    s.applyLevelGood();
    EXPECT_FALSE(s.dkimFail.refuse || s.dkimFail.setSpamFlag);
    EXPECT_TRUE(s.validate());
    EXPECT_EQ(s.spamRBLs.size(), 9u);
    EXPECT_EQ(s.spamRBLs.back().name, "UCEPROTECT");
    EXPECT_EQ(s.spamRBLTriggerCount, 2u);
    EXPECT_FALSE(s.useTransactionDelays);
    EXPECT_EQ(s.transactionDelaySecsConnect, 2u);
    s.applyLevelMinimal();
    EXPECT_TRUE(s.validate());
    EXPECT_THAT(names(s), ElementsAre("Spamhaus (ZEN)", "SpamCop", "CBL", "PSBL", "UBL", "VIRBL", "MSRBL", "SORBS"));
    EXPECT_THAT(s.spamRBLs, Each(Field(&SPAMRBL::useIP6, false)));
    s.applyLevelMaximum();
    EXPECT_TRUE(s.validate() && !s.useSpamTrap);  // only the administrator knows the addresses
    s.spamTrapAddresses.add("trap@example.org");
    s.applyLevelMaximum();
    EXPECT_TRUE(s.validate() && s.useSpamTrap);
    s.applyLevelDisabled();
    EXPECT_TRUE(s.validate() && s.spamRBLs.empty() && !s.useSpam);
}

TEST(SPAMRBL, PresetsExplainThemselves) {
    for (unsigned i = 0; i < spamRBLPresetCount; ++i) {
        SPAMRBL entry;
        applySpamRBLPreset(i, entry);
        EXPECT_TRUE(entry.validate()) << entry.name;
    }
    SPAMRBL entry;
    applySpamRBLPreset(spamRBLPresetCount, entry);
    EXPECT_EQ(entry.name, "Invalid RBL");
    EXPECT_EQ(entry.validate().error(), MessageId::rblNeedsLookup);
}

}  // namespace
