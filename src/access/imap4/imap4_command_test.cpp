#include "access/imap4/imap4_command.h"

#include <gmock/gmock.h>

#include "access/imap4/imap4_folder_pattern.h"
#include "access/imap4/imap4_message_set.h"

using namespace ovx;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Optional;

namespace {

// The words behind "t X ", each with a mark for its kind: "a:" an atom, "q:" quoted.
std::string wordsOf(std::string_view text) {
    IMAP4CommandReader reader;
    (void)reader.addLine("t X " + std::string(text));
    std::string out;
    for (const IMAP4Argument& arg : reader.command().args)
        out += (out.empty() ? "" : "|") + std::string(1, "aql"[arg.kind]) + ":" + arg.before + "<" + arg.text + ">" +
               arg.after;
    return out;
}

TEST(IMAP4Command, TellsStringsFromAtoms) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"(1:*  (FLAGS  UID))", "a:<1:*>|a:<(FLAGS>|a:<UID)>"},
        {R"("a b" "" "x")", "q:<a b>|q:<>|q:<x>"},
        {R"("a\"b\\" "c\\")", R"(q:<a"b\>|q:<c\>)"},
        {R"("DOMAIN\user" "say "hi"!")", R"(q:<DOMAIN\user>|q:<say "hi"!>)"},  // as careless programs write it
        {R"((SUBJECT "a b") ("c" "d"))", "a:<(SUBJECT>|q:<a b>)|q:(<c>|q:<d>)"},
        {R"(BODY[HEADER.FIELDS ("From" "To")]<0.5>)", "a:<BODY[HEADER.FIELDS>|q:(<From>|q:<To>)]<0.5>"},
        {R"({abc} {} a{5})", "a:<{abc}>|a:<{}>|a:<a{5}>"},
        {R"(kept "never closed)", "a:<kept>"},
    };
    for (const auto& [text, words] : cases) EXPECT_EQ(wordsOf(text), words) << text;
}

// --- Message sets; "-" for one that is refused

class MessageSets : public ::testing::Test {
protected:
    MessageSets() {
        for (const std::uint32_t uid : {10, 11, 12, 20, 30}) {
            MailState mail;
            mail.uid = uid;
            view.put({mail});
        }
    }
    std::string resolve(std::string_view text, MessageSetRules rules = {}) {
        const auto set = resolveMessageSet(view, text, rules);
        return set ? set->toText() : "-";
    }
    MailList view;
};

TEST_F(MessageSets, AreResolvedAgainstTheView) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"2:4", "2:4"}, {"4:2,3", "2:4"}, {"6", "-"},         {"0", "-"},           {"3:*", "3:5"},       {"6:*", "-"},
        {"0:*", "-"},   {"*", "5"},       {"4:9", "-"},       {"1,1", "1"},         {"1, 2", "-"},        {"", "-"},
        {":5", "-"},    {"1:2:3", "2:3"}, {"5,3,1", "1,3,5"}, {"1,2,3,5", "5,1:3"}, {"1:4294967295", "-"}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(resolve(text), expected) << text;
    const std::pair<std::string_view, std::string_view> uids[] = {
        {"1:15", "10:12"}, {"31:*", "30"}, {"*", "30"}, {"13", ""}, {"*:12", "12,20,30"}, {"11,30:20", "11,20,30"}};
    for (const auto& [text, expected] : uids) EXPECT_EQ(resolve(text, {.uidMode = true}), expected) << text;
    view = {};
    EXPECT_EQ(resolve("1:*", {.uidMode = true}), "");
    EXPECT_EQ(resolve("1:*"), "-");
}

TEST_F(MessageSets, ChangeFromUidsToNumbers) {
    NumberList set;
    ASSERT_TRUE(set.parse("30,5:11,99"));
    const NumberList numbers = uidsToSequence(view, set);
    EXPECT_EQ(numbers.toText(), "5,1:2");
    EXPECT_THAT(inVisitingOrder(numbers), ElementsAre(5, 1, 2));
}

TEST(IMAP4FlagLists, NameWhatClientsMaySet) {
    struct Case {
        std::string_view text;
        bool isBareAllowed;
        std::optional<std::uint32_t> bits;
        std::size_t argumentsLeft;
    };
    const Case cases[] = {
        {"(\\Seen \\Deleted) x", false, 0x21, 2},
        {"(\\seen)", false, 0x01, 1},
        {"(\\Answered \\Flagged \\Draft $MDNSent)", false, 0xC6, 1},
        {"($Forwarded \\Seen NonJunk)", false, 0x01, 1},
        {"($Forwarded)", true, {}, 1},
        {"()", false, 0, 1},
        {"(\\Recent)", false, {}, 1},
        {"(\\Seen", false, {}, 1},
        {"( \\Seen)", false, {}, 2},
        {"\\Flagged", true, 0x40, 0},
        {"\\Flagged \\Seen", true, 0x41, 0},
        {"\\Flagged \\Recent", true, {}, 2},
        {"\\Flagged", false, {}, 1},
    };
    for (const Case& c : cases) {
        IMAP4CommandReader reader;
        (void)reader.addLine("t X " + std::string(c.text));
        EXPECT_EQ(parseFlagList(reader.command().args, 0, c.isBareAllowed), c.bits) << c.text;
        EXPECT_EQ(reader.command().args.size(), c.argumentsLeft) << c.text;
    }
}

TEST(IMAP4FolderPattern, MatchesWithoutTryingTwice) {
    struct Case {
        std::string_view pattern, name;
        bool matches;
    };
    const Case cases[] = {
        {"*", "Work.2024", true},      {"%", "Work.2024", false},     {"%", "Work", true},
        {"work.*", "Work.2024", true}, {"Work.%", "Work.2024", true}, {"Work%", "Work.2024", false},
        {"%.%", "Work.2024", true},    {"%.%", "Work.2024.x", false}, {"%.x", "Work.2024.x", false},
        {"*.x", "Work.2024.x", true},  {"*2*4", "Work.2024", true},   {"Sent%Items", "Sent", false},
        {"Sent*", "Sent", true},       {"Sent%", "Sent", true},       {"**", "Work", false},
        {"W*k", "Work.k", true},       {"W%k", "Work.k", false},      {"", "Work", false},
        {"Work", "Work.2024", false},  {"W%r%k", "Work", true},
    };
    for (const Case& c : cases) EXPECT_EQ(matchFolderPattern(c.pattern, c.name), c.matches) << c.pattern << c.name;

    std::string hard;
    while (hard.size() < 254) hard += "*a";
    EXPECT_FALSE(matchFolderPattern(hard + "b", std::string(256, 'a')));
    EXPECT_TRUE(matchFolderPattern(hard, std::string(256, 'a')));
    EXPECT_FALSE(matchFolderPattern(std::string(257, '*'), "x"));
}

}  // namespace
