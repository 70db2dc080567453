#include <gmock/gmock.h>

#include "core/settings/edited_record.h"
#include "core/settings/settings_store.h"
#include "core/text/list_moves.h"
#include "records/filtering/antivirus_filtering_settings.h"
#include "records/filtering/content_filtering_settings.h"
#include "records/filtering/filter_templates.h"
#include "testing/test_folder.h"

using namespace ovx;
using ::testing::ElementsAre;

namespace {

using Condition = ContentFilterConditionSettings;
using Action = ContentFilterActionSettings;

std::optional<MessageId> refusal(const Status& status) { return status ? std::nullopt : std::optional(status.error()); }
template <class Record>
Record read(std::string_view text) {
    SettingsFileIni file(true);
    file.parse(text);
    return SettingsStoreIni<Record>::read(file);
}

Condition condition(ConditionType type, std::string_view text = {}) {
    Condition made;
    made.type = type;
    made.match.setText(text);
    return made;
}
Action action(FilterActionType type, std::string_view text1 = {}, std::string_view text2 = {}) {
    Action made;
    made.type = type;
    made.text1.text = text1;
    made.text2.text = text2;
    return made;
}
ContentFilterRuleSettings rule(std::string_view name, std::vector<ContentFilterConditionSettingsEx> conditions) {
    ContentFilterRuleSettings made;
    made.name = name;
    made.conditions = std::move(conditions);
    made.actions = {action(FilterActionType::deleteEmail)};
    return made;
}

TEST(ContentFilterRuleSettings, TheConditionsOfTwoEditorsAreNotMixed) {
    const auto about = [](std::string_view text) {
        return std::vector<ContentFilterConditionSettingsEx>{{condition(ConditionType::headerLine, text), 1, 1}};
    };
    ContentFilterRuleSettings now = rule("r", about("a"));
    EditedRecord<ContentFilterRuleSettings> edited(now);
    now.conditions = about("theirs");
    now.enabled = false;
    edited.made.conditions = about("mine");
    edited.putInto(now);
    EXPECT_EQ(now.conditions, about("mine"));
    EXPECT_FALSE(now.enabled);
}

TEST(ContentFilterRuleSettings, AHeaderNameInOtherLettersIsAChange) {
    ContentFilterRuleSettings now = rule("r", {{condition(ConditionType::headerLine, "yes")}});
    now.conditions[0].condition.headerField = "x-spam";
    EditedRecord<ContentFilterRuleSettings> edited(now);
    edited.made.conditions[0].condition.headerField = "X-Spam";
    edited.putInto(now);
    EXPECT_EQ(now.conditions[0].condition.headerField, "X-Spam");
}

TEST(ConditionSettings, DescribesEveryKind) {
    Condition size = condition(ConditionType::emailSize), score = condition(ConditionType::bayesianScore);
    size.sizeValue = 100;
    score.sizeValue = 80;
    score.sizeLarger = false;
    Condition accounts = condition(ConditionType::accountsExist);
    Condition program = condition(ConditionType::applicationResult);
    program.application = "check";
    program.arguments = "-f %s";
    program.returnValue = "1:*";
    Condition header = condition(ConditionType::headerLine, "x");
    header.headerField = "Subject";
    const std::pair<Condition, std::string_view> cases[] = {
        {{}, "Invalid condition."},
        {condition(ConditionType::anyBodyTextLine, "free"), "Any body text line contains \"free\"."},
        {size, "Email size is larger than 100 KB."},
        {score, "Bayesian score is lower than 80%."},
        {accounts, "Sender does not exist locally."},
        {program, "Application \"check\" with arguments \"-f %s\" returns \"1:*\"."},
        {header, "\"Subject\" header line contains \"x\"."},
    };
    for (const auto& [settings, text] : cases) EXPECT_EQ(settings.describe(), text);
    accounts.accountQueryWho.value = Condition::allRecipients;
    accounts.accountQueryExists = true;
    EXPECT_EQ(accounts.describe(), "All recipients exist locally.");
}

TEST(ConditionSettings, ReadsOlderAndForeignTypes) {
    const Condition older = read<Condition>("conditiontype=15\nstringstring=offer\nlogicop=7\naccountquerywho=5\n");
    EXPECT_EQ(older.type, ConditionType::headerLine);
    EXPECT_EQ(older.headerField, "Subject");
    EXPECT_EQ(older.match.getText(), "offer");
    EXPECT_TRUE(older.isOr);
    EXPECT_EQ(older.accountQueryWho.value, Condition::sender);

    const Condition blackList = read<Condition>("conditiontype=11\n");
    EXPECT_EQ(blackList.describe(), "Any custom event starts with \"SPAM-RBL-\".");
    for (const char* text : {"conditiontype=30\n", "conditiontype=\n", "conditiontype=all\n", "not=1\n"})
        EXPECT_EQ(refusal(read<Condition>(text).validate()), MessageId::noConditionSet) << text;
}

TEST(RuleSettings, TakesOnlyWhatMakesSense) {
    const TestFolder folder;
    const auto all = condition(ConditionType::allEmails);
    Condition program = condition(ConditionType::applicationResult);
    program.application = folder / "gone";
    program.returnValue = "1";
    Condition header = condition(ConditionType::headerLine, "x");
    struct Case {
        std::vector<ContentFilterConditionSettingsEx> conditions;
        std::optional<MessageId> refusal;
    };
    const Case cases[] = {
        {{{all}}, {}},
        {{}, MessageId::noConditions},
        {{{condition(ConditionType::smtpSender)}}, MessageId::invalidString},
        {{{header}}, MessageId::invalidString},
        {{{program}}, MessageId::applicationDoesNotExist},
        {{{all, 2, 0}, {all, 0, 2}}, {}},
        {{{all, 1, 0}}, MessageId::bracketsMismatch},
        {{{all, 0, 1}, {all, 1, 0}}, MessageId::bracketsMismatch},
        {{{all, 200, 0}, {all, 0, 200}}, {}},
        {{{all, 201, 0}, {all, 0, 201}}, MessageId::bracketsTooDeep},
    };
    for (const Case& c : cases) EXPECT_EQ(refusal(rule("r", c.conditions).validate()), c.refusal);
    EXPECT_EQ(refusal(rule("", {{all}}).validate()), MessageId::invalidRuleName);
    ContentFilterRuleSettings off = rule("off", {});
    off.enabled = false;
    EXPECT_TRUE(off.validate());
}

TEST(RuleSettings, ShowsItsLists) {
    ContentFilterRuleSettings r =
        rule("r", {{condition(ConditionType::allEmails), 1, 0}, {condition(ConditionType::spamFlagSet), 0, 1}});
    r.conditions[1].condition.isOr = r.conditions[1].condition.negate = true;
    EXPECT_EQ(r.conditionLine(0), "1 - ( All emails.");
    EXPECT_EQ(r.conditionLine(1), "2 - OR NOT SPAM flag set. )");
    EXPECT_EQ(r.actionLine(0), "1 - Delete email.");
}

// What a rule names on the disk may come back; what it says may not mend itself.
TEST(RuleSettings, StaysEnabledWhenAFolderVanishes) {
    std::string text;
    {
        const TestFolder folder;
        ContentFilteringSettings settings;
        auto copying = rule("Copy", {{condition(ConditionType::allEmails)}});
        copying.actions = {action(FilterActionType::copyAllAttachmentsToDirectory, folder.path())};
        ASSERT_TRUE(settings.rules.add(copying));
        ASSERT_TRUE(settings.rules.add(rule("Delete", {{condition(ConditionType::allEmails)}})));
        SettingsFileIni file(true);
        writeFields(file, settings, {});
        text = file.text();
        EXPECT_EQ(read<ContentFilteringSettings>(text), settings);
    }
    auto settings = read<ContentFilteringSettings>(text);
    EXPECT_EQ(settings.rules.countEnabled(), 2U);
    EXPECT_TRUE(settings.validate());
    EXPECT_EQ(refusal(settings.rules.items[0].validate()), MessageId::directoryDoesNotExist);

    text.replace(text.rfind("conditiontype=0"), 15, "conditiontype=40");
    SettingsFileIni file(true);
    file.parse(text);
    settings = startWith<ContentFilteringSettings>(file).record;
    ASSERT_EQ(settings.rules.items.size(), 2U);
    EXPECT_FALSE(settings.rules.items[1].enabled);
    EXPECT_EQ(settings.rules.items[1].conditions.size(), 1U);
}

TEST(ActionSettings, AreValidatedByTheirType) {
    using Type = FilterActionType;
    const TestFolder folder;
    const auto with = [](Type type, std::vector<EmailAddress> addresses) {
        Action made = action(type, "subject", "text");
        made.addresses = std::move(addresses);
        return made;
    };
    const EmailAddress good("a@b.example"), tag("####FROMADDRESS####"), bad("nobody");
    Action missingBody = with(Type::replyToEmail, {good});
    missingBody.flag = true;
    missingBody.text3.text = folder / "gone";
    const std::pair<Action, std::optional<MessageId>> cases[] = {
        {{}, {}},
        {with(Type::redirectTo, {}), MessageId::noAddresses},
        {with(Type::redirectTo, {tag}), {}},
        {with(Type::sendCopyTo, {good, bad}), MessageId::invalidAddress},
        {with(Type::sendEmail, {good}), MessageId::incorrectNumberOfAddresses},
        {with(Type::replyToEmail, {good, good}), MessageId::incorrectNumberOfAddresses},
        {missingBody, MessageId::fileDoesNotExist},
        {action(Type::executeApplication, folder / "gone"), MessageId::fileDoesNotExist},
        {action(Type::copyAllAttachmentsToDirectory, folder / "gone"), MessageId::directoryDoesNotExist},
        {action(Type::copyAllAttachmentsToDirectory, folder.path()), {}},
        {action(Type::addSignature, "text"), MessageId::invalidString},
        {action(Type::renameSender, "nobody"), MessageId::invalidAddress},
        {action(Type::stripAttachments), MessageId::invalidString},
    };
    for (const auto& [settings, expected] : cases)
        EXPECT_EQ(refusal(settings.validate()), expected) << settings.describe();
    EXPECT_EQ(with(Type::addRecipients, {good, tag, bad}).describe(),
              R"(Add recipients "a@b.example", "####FROMADDRESS####" and "nobody".)");
}

TEST(ActionSettings, KnowTheTypesOfTheirOwner) {
    AntivirusFilterActionSettings scanner;
    EXPECT_EQ(getAntivirusActionName(scanner.displayIndex()), "Invalid Action");
    scanner.setTypeFromDisplayIndex(27);
    scanner.applyTypeDefaults();
    EXPECT_EQ(scanner.describe(), "Strip all infected parts.");
    EXPECT_TRUE(scanner.flag);
    Action content;
    content.setTypeFromDisplayIndex(27);
    EXPECT_EQ(content.type, FilterActionType::invalidAction);
    for (unsigned i = 0; i < antivirusActionCount; ++i) {
        scanner.setTypeFromDisplayIndex(i);
        EXPECT_EQ(scanner.displayIndex(), i);
    }
}

TEST(ActionSettings, ReadOlderAndForeignFiles) {
    const auto actions = read<ContentFilterRuleSettings>(
                             "enabled=0\nname=r\n{ conditions\n}\n{ actions\n"
                             "{ -\ntype=10\nheadertype=4\nheaderxfield=Seen\nheadertext=yes\n}\n"
                             "{ -\ntype=10\nheadertype=4\n}\n"
                             "{ -\ntype=103\nstringstring=.exe\n}\n"
                             "{ -\ntype=Set SPAM flag\n}\n}\n")
                             .actions;
    ASSERT_EQ(actions.size(), 3U);
    EXPECT_EQ(actions[0].describe(), R"(Edit "X-Seen" header line to "yes".)");
    EXPECT_EQ(actions[1].describe(), R"(Strip attachment if it contains ".exe".)");
    EXPECT_EQ(actions[2].type, FilterActionType::invalidAction);  // not 0, which deletes mail
}

TEST(FilterList, KeepsNamesApart) {
    ContentFilteringSettings settings;
    const auto named = [](std::string_view name) { return rule(name, {{condition(ConditionType::allEmails)}}); };
    ASSERT_TRUE(settings.rules.add(named("Spam")));
    EXPECT_EQ(refusal(settings.rules.add(named("spam"))), MessageId::ruleAlreadyExists);
    EXPECT_TRUE(settings.rules.update("Spam", named("SPAM")));
    EXPECT_TRUE(settings.rules.update("nobody", named("Other")));
    EXPECT_EQ(settings.rules.items.size(), 1U);
    EXPECT_EQ(settings.rules.find("spam"), nullptr);
    EXPECT_TRUE(settings.rules.remove("spam"));
    EXPECT_FALSE(settings.rules.remove("spam"));
}

TEST(ListMoves, GoRoundAtTheEnds) {
    std::vector<int> list = {1, 2, 3};
    EXPECT_EQ(moveItemUp(list, 0), 2U);
    EXPECT_THAT(list, ElementsAre(2, 3, 1));
    EXPECT_EQ(moveItemDown(list, 2), 0U);
    EXPECT_THAT(list, ElementsAre(1, 2, 3));
    EXPECT_EQ(moveItemDown(list, 0), 1U);
    EXPECT_THAT(list, ElementsAre(2, 1, 3));
    moveItemToTop(list, 2);
    EXPECT_THAT(list, ElementsAre(3, 2, 1));
    moveItemToBottom(list, 0);
    EXPECT_THAT(list, ElementsAre(2, 1, 3));
}

TEST(ScannerSettings, AreKeptAndChecked) {
    const TestFolder folder;
    ASSERT_TRUE(platform::replaceFile(folder / "scan", "#!/bin/sh\n"));
    AntivirusScannerSettings scanner;
    ASSERT_TRUE(applyScannerTemplate(0, scanner, true));
    EXPECT_FALSE(scanner.useFailureIsVirus);
    EXPECT_EQ(refusal(scanner.validate()), MessageId::antivirusApplicationDoesNotExist);
    scanner.useFailureIsVirus = true;
    scanner.applyPreset(8);
    EXPECT_FALSE(scanner.useFailureIsVirus);
    EXPECT_EQ(scanner.name, "Default Scanner");
    scanner.application = folder / "scan";
    scanner.scanOrigin = 7;
    ASSERT_TRUE(scanner.validate());

    SettingsFileIni file(true);
    writeFields(file, scanner, {});
    EXPECT_EQ(file.getValue("returnvalue"), "1");
    const auto stored = read<AntivirusScannerSettings>(file.text());
    EXPECT_EQ(stored.scanOrigin, AntivirusScannerSettings::all);
    EXPECT_EQ(stored.actions, scanner.actions);
    EXPECT_TRUE(stored.enabled);

    ASSERT_TRUE(file.remove("returnvalue"));
    EXPECT_FALSE(read<AntivirusScannerSettings>(file.text()).validate());  // nothing would mean a virus
    scanner.actions.clear();
    EXPECT_EQ(refusal(scanner.validate()), MessageId::noScannerActions);
    EXPECT_EQ(refusal(read<AntivirusFilteringSettings>("maxsimultaneousscans=0\n").validate()),
              MessageId::maxScansIsZero);
}

TEST(ScannerSettings, TellVirusesFromFailures) {
    const std::optional<bool> virus = true, none = false, failure;
    const struct {
        std::string_view codes, application;
        int exitCode;
        std::optional<bool> expected;
    } cases[] = {
        {"1", "scan", 0, none},
        {"1", "scan", 1, virus},
        {"1", "scan", 2, failure},
        {"1:*", "scan", 2, virus},
        {"1:*", "scan", 127, failure},
        {"1:255", "scan", 127, virus},
        {"0", "grep", 0, virus},
        {"0", "grep", 1, none},
        {"1:*", "/usr/bin/clamscan", 1, virus},
        {"1:*", "/usr/bin/clamscan", 2, failure},
    };
    for (const auto& c : cases) {
        AntivirusScannerSettings scanner;
        scanner.application = c.application;
        ASSERT_TRUE(scanner.setReturnValueText(c.codes));
        EXPECT_EQ(scanner.reportsVirus(c.exitCode), c.expected) << c.codes << " " << c.application << c.exitCode;
    }
}

TEST(RuleTemplates, FillWhatIsAskedFor) {
    const TestFolder folder;
    ContentFilterRuleSettings made;
    const auto apply = [&](unsigned index, const RuleTemplateAnswers& answers = {}) {
        return applyRuleTemplate(index, made, answers);
    };
    ASSERT_TRUE(apply(1, {.notify = true}));
    EXPECT_EQ(made.conditions.size(), 2U);
    EXPECT_EQ(splitString(made.conditions[0].condition.match.getText(), ';').size(), 40U);
    EXPECT_EQ(made.actions.size(), 4U);
    EXPECT_EQ(made.actions[2].type, FilterActionType::replyToEmail);
    EXPECT_FALSE(apply(3));
    EXPECT_EQ(made.name, "Send copy of all email");
    EXPECT_EQ(made.conditions.size(), 1U);
    EXPECT_FALSE(apply(9));
    EXPECT_EQ(made.name, "Invalid Rule");
    const std::string path = folder.path();
    for (unsigned i = 0; i < ruleTemplateCount; ++i) {
        EXPECT_TRUE(apply(i, {.address = "a@b.example", .directory = path, .message = "Bye"})) << i;
        EXPECT_TRUE(made.enabled && made.validate()) << i;
    }
}

}  // namespace
