/*
 * Tests what FETCH and SEARCH tell of stored messages, each written as a real file into the test's
 * folder. store() writes one under a new UID, fetch() goes from the text of an item to the
 * literal's bytes, and matches() from search keys to a yes or no. Within a test all questions go
 * through one `search` and one `known`, so the open file and the facts that one question leaves
 * behind are there for the next.
 */
#include "access/imap4/imap4_mail_search.h"

#include <gtest/gtest.h>

#include "core/text/strings.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {

std::vector<IMAP4Argument> argumentsOf(std::string_view command) {
    IMAP4CommandReader reader;
    (void)reader.addLine("t " + std::string(command));
    return reader.command().args;
}

// One stored message at a time, of lines that are divided by "\n".
class IMAP4MailSearchTest : public testing::Test {
protected:
    MailState store(std::string text, MailFlags flags = {0}) {
        // Texts come in with bare "\n", and the sizes that tests expect count two bytes for each.
        replaceAll(text, "\n", "\r\n");
        // Braces are evaluated from left to right, so the suffix is made from the UID just raised.
        // A UID of its own keeps each message apart from those already known.
        const std::string path = folder / MessageFileName{++uid, flags, MessageFileName::makeSuffix(uid)}.text();
        EXPECT_TRUE(platform::replaceFile(path, text));
        return *MailState::fromFile(path);
    }
    // The value of the first item: its text, or that of its literal.
    std::string fetch(const MailState& mail, std::string_view items) {
        const auto asked = IMAP4FetchItems::parse(argumentsOf("FETCH 1 " + std::string(items)));
        // Refusals, failures and missing sections come back as texts, so a table can list them
        // like contents. Only the first item is looked at.
        if (!asked.refusal.empty()) return std::string(asked.refusal);
        const auto literal = search.renderBodySection(mail, asked.items[0]);
        if (!literal) return "(gone)";
        if (!*literal) return "NIL";
        std::string text;
        EXPECT_TRUE(search.writeLiteral(**literal, [&](std::string_view bytes) {
            text += bytes;
            return true;
        }));
        // Has to come before the line ends are shortened, for the literal's size counts them as
        // stored.
        EXPECT_EQ(text.size(), (*literal)->size);
        replaceAll(text, "\r\n", "\n");
        return text;
    }
    bool matches(const MailState& mail, std::string_view keys) {
        const auto checked = checkSearchKeys(argumentsOf("SEARCH " + std::string(keys)));
        EXPECT_TRUE(checked) << keys;
        const auto result = search.matchesCriteria({mail, 1, true}, checked.value_or(IMAP4SearchKey()));
        EXPECT_TRUE(result) << keys;
        return result && *result;
    }

    TestFolder folder;
    std::uint32_t uid = 0;
    // Stands before `search`, which keeps a reference to it and so must be built later and
    // destroyed earlier.
    IMAP4KnownMessages known;
    IMAP4MailSearch search{known, [](const MailState& mail, MessageLines& file) { return file.open(mail.getPath()); }};
};

// Expected for a message of too many parts and for an empty file: a plain text of 43 bytes in one
// line, in place of what is stored.
const std::string notice = R"(("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 43 1 NIL NIL NIL))";

TEST_F(IMAP4MailSearchTest, DescribesHowMessagesAreBuilt) {
    const std::string multipart = "Content-Type: multipart/mixed; boundary=b\n\n";
    std::string tooMany = multipart;
    for (int i = 0; i < 500; ++i) tooMany += "--b\n\n\n";
    // Sizes leave out the line end before a separator, which belongs to the separator: "hi" is 2
    // bytes in 0 lines. The forwarded message has 15 + 23 + 2 + 2 = 42 bytes, for its two fields,
    // the empty line and "hi", in 3 lines. A name with a byte beyond ASCII cannot be quoted and
    // comes as a literal, {1}.
    const struct {
        const char* what;
        std::string message, structure;
    } cases[] = {
        {"no type, and a size that it claims", "Content-Length: 99\n\nhello\n",
         R"(("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 7 1 NIL NIL NIL))"},
        {"no line end at the end", "Content-Type: image/png\n\nhello",
         R"(("image" "png" ("charset" "us-ascii") NIL NIL "7bit" 5 NIL NIL NIL))"},
        {"a file with a difficult name",
         multipart +
             "--b\n\nhi\n--b\nContent-Type: a/b; name=\xE9\nContent-ID: <1@x>\nContent-Description: \"\\\"\n"
             "Content-Disposition: attachment; filename=x.bin\nContent-Transfer-Encoding: base64\n\nQQ==\n--b--\n",
         R"((("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 2 0 NIL NIL NIL))"
         "(\"a\" \"b\" (\"name\" {1}\r\n\xE9)"
         R"( "1@x" "\"\\\"" "base64" 4 NIL ("attachment" ("filename" "x.bin")) NIL))"
         R"( "mixed" ("boundary" "b") NIL NIL))"},
        {"a forwarded message in one piece",
         multipart +
             "--b\nContent-Type: message/rfc822\n\nSubject: \"in\"\nFrom: Ann <ann@x.org>\n\nhi\n--b\n\n.\n--b--\n",
         R"((("message" "rfc822" ("charset" "us-ascii") NIL NIL "7bit" 42 )"
         R"((NIL "\"in\"" (("Ann" NIL "ann" "x.org")) NIL NIL NIL NIL NIL NIL NIL) )"
         R"(("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 2 0 NIL NIL NIL) 3 NIL NIL NIL))"
         R"(("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 1 0 NIL NIL NIL) "mixed" ("boundary" "b") NIL NIL))"},
        {"one with parts, and a container without any",
         multipart + "--b\nContent-Type: message/rfc822\n\nContent-Type: multipart/x; boundary=c\n\n--c\n\n1\n--c--\n"
                     "--b\nContent-Type: multipart/y; boundary=d\n\n--b\n\n.\n--b--\n",
         R"((("message" "rfc822" ("charset" "us-ascii") NIL NIL "7bit" 56 )"
         R"((NIL NIL NIL NIL NIL NIL NIL NIL NIL NIL) )"
         R"((("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 1 0 NIL NIL NIL) "x" ("boundary" "c") NIL NIL) 5 )"
         R"(NIL NIL NIL)("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 0 0 NIL NIL NIL))"
         R"(("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 1 0 NIL NIL NIL) "mixed" ("boundary" "b") NIL NIL))"},
        {"nothing but another message", "Content-Type: message/rfc822\n\nSubject: x\n\n.\n",
         R"(("message" "rfc822" ("charset" "us-ascii") NIL NIL "7bit" 17 (NIL "x" NIL NIL NIL NIL NIL NIL NIL NIL) )"
         R"(("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 3 1 NIL NIL NIL) 3 NIL NIL NIL))"},
        {"no parts at all", multipart + "text\n",
         R"(("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 6 1 NIL NIL NIL))"},
        {"no end of the header", "Subject: x\n",
         R"(("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 0 0 NIL NIL NIL))"},
        {"more parts than anybody sends", tooMany, notice},
    };
    for (const auto& c : cases) {
        const auto structure = search.renderBodyStructure(store(c.message));
        EXPECT_EQ(structure ? *structure : "(gone)", "BODYSTRUCTURE " + c.structure) << c.what;
    }
    // BODY gives the same description without the extension data, so the three NILs behind the
    // line count are gone.
    const auto brief = search.renderBody(store("\nhello\n"));
    EXPECT_EQ(*brief, R"(BODY ("text" "plain" ("charset" "us-ascii") NIL NIL "7bit" 7 1))");
}

TEST_F(IMAP4MailSearchTest, TellsTheEnvelopeWithoutReadingOn) {
    const MailState mail = store(
        "Date: Fri, 05 Jan 2024 09:08:07 +0100 (CET)\nSubject: [x] \"A\\b\"; <c>\nFrom: \"Doe, J\xE9\" <ann@x.org>\n"
        "To: a@x.org, b@x.org\nIn-Reply-To: <1@x>\nMessage-ID: <2@[::1]>");
    // The name of 7 bytes, one of them beyond ASCII, becomes the literal {7}, while quotes and
    // backslashes are only escaped. Sender and Reply-To are not filled in from From: they stay
    // NIL.
    EXPECT_EQ(*search.renderEnvelope(mail),
              R"x(ENVELOPE ("Fri, 05 Jan 2024 09:08:07 +0100 (CET)" "[x] \"A\\b\"; <c>" )x"
              "(({7}\r\nDoe, J\xE9"
              R"( NIL "ann" "x.org")) NIL NIL )"
              R"(((NIL NIL "a" "x.org")(NIL NIL "b" "x.org")) NIL NIL "<1@x>" "<2@[::1]>"))");
}

TEST_F(IMAP4MailSearchTest, HandsOutSections) {
    // `held` ends in a line end of its own; the one added before "--b--" belongs to the separator,
    // so part 2 is exactly `held`.
    const std::string held = "Subject: in\n\nhi\n",
                      header = "To: \xE9,\n\tb\nContent-Type: multipart/mixed; boundary=b\nX-To: c\n\n",
                      body = "--b\n\none\n--b\nContent-Type: message/rfc822\n\n" + held + "\n--b--\n";
    const MailState mail = store(header + body);
    // <4.5> begins behind "To: " and takes \xE9, the comma, CR, LF and the tab: five bytes, of
    // which fetch() makes four. A start beyond the end gives an empty text, a section that does
    // not exist gives NIL: part 1 holds no message, so it has no HEADER.
    const struct {
        const char* items;
        std::string text;
    } cases[] = {
        {"RFC822", header + body},
        {"BODY[]<4.5>", "\xE9,\n\t"},
        {"BODY[]<99999.1>", ""},
        {"RFC822.HEADER", header},
        {"BODY[text]", body},
        {"BODY.PEEK[HEADER.FIELDS (\"TO\" Cc)]", "To: \xE9,\n\tb\n\n"},
        {"(BODY[HEADER.FIELDS.NOT (Content-Type TO)])", "X-To: c\n\n"},
        {"BODY[HEADER.FIELDS ()]", "\n"},
        {"BODY[HEADER.FIELDS (X-To)]<5.6>", " c\n\n"},
        {"BODY[1]", "one"},
        {"BODY[2]", held},
        {"BODY[2.MIME]", "Content-Type: message/rfc822\n\n"},
        {"BODY[2.HEADER]", "Subject: in\n\n"},
        {"BODY[2.TEXT]", "hi\n"},
        {"BODY[2.1]", "hi\n"},
        {"BODY[1.HEADER]", "NIL"},
        {"BODY[1.HEADER.FIELDS (TO)]", "NIL"},
        {"BODY[0]", "NIL"},
        {"BODY[9]", "NIL"},
        {"BODY[TEXT", header + body},
        {"BODY[]<1a.5>", "Invalid partial fetch specified."},
        {"BODY[HEADER.FIELDS", "Missing arguments in fetch criteria."},
        {"BODY[HEADER.FIELDS (To", "Invalid arguments in fetch criteria."},
        {"()", "Invalid fetch field specified."},
    };
    // The cases ask about one message whose file stays open, so they also show that the position
    // left by one does not disturb the next.
    for (const auto& c : cases) EXPECT_EQ(fetch(mail, c.items), c.text) << c.items;
}

TEST_F(IMAP4MailSearchTest, HandsOutWhatIsStoredWhateverIsMadeOfIt) {
    const MailState mail = store("Subject: x\nno end");
    EXPECT_EQ(fetch(mail, "BODY[]"), "Subject: x\nno end");
    EXPECT_EQ(fetch(mail, "BODY[TEXT]"), "");
    std::string text = "Content-Type: multipart/mixed; boundary=b\n\n", body;
    // Too many parts to be divided, so the whole body is handed out as part 1.
    for (int i = 0; i < 501; ++i) body += "--b\n\n\n";
    EXPECT_EQ(fetch(store(text + body), "BODY[1]"), body);

    // Neither section asked for above needed the structure, so none is kept for this message, and
    // both questions have to open a file that is gone.
    ASSERT_TRUE(platform::removeFile(mail.getPath()));
    search.endReading();
    EXPECT_EQ(fetch(mail, "BODY[]"), "(gone)");
    EXPECT_FALSE(search.renderBodyStructure(mail));
    EXPECT_EQ(*search.renderBodyStructure(store("")), "BODYSTRUCTURE " + notice);
}

// Some programs hand over messages that end in the middle of a line.
TEST_F(IMAP4MailSearchTest, HandsOutMessagesThatEndAnywhere) {
    const std::string whole =
        "Subject: x\nContent-Type: multipart/mixed; boundary=b\n\n--b\n\none\n--b\nContent-Type: message/rfc822\n\n"
        "Subject: in\nX: y\n\nhi\n--b--\n";
    // The cut is made before "\n" becomes CRLF, so CR and LF are never parted. What the sections
    // hold does not matter here: fetch() itself compares the announced size with what came.
    for (std::size_t size = 1; size <= whole.size(); ++size) {
        const MailState mail = store(whole.substr(0, size));
        for (const char* section : {"HEADER", "TEXT", "HEADER.FIELDS (Subject)", "1", "1.MIME", "2", "2.MIME",
                                    "2.HEADER", "2.TEXT", "2.1", "2.1.MIME"})
            (void)fetch(mail, "BODY[" + std::string(section) + "]");  // as many bytes as were announced
        if (HasFailure()) FAIL() << whole.substr(0, size);
        search.endReading();
    }
}

TEST_F(IMAP4MailSearchTest, FindsMessages) {
    const std::string indented(21000, 'x');
    // The date is 5 January as written but already 6 January, 07:59:59, in UTC; SENTON goes by the
    // day as written. Of the two Subject fields, the first one folded, each can match.
    const MailState mail = store(
        "Subject: =?utf-8?Q?a?= Hello\n World\nSubject: second\nDate: Fri, 05 Jan 2024 23:59:59 -0800\n"
        "To: ann\n\nOne line\n of two\n\t" +
            indented + "\nbehind\n",
        {MailFlags::seen | MailFlags::flagged});
    // Keys in a row must all hold, and OR takes just the next two: "OR DELETED DRAFT FLAGGED"
    // fails for this flagged message, as neither of the two is set. A field's name is no part of
    // its value, so "SUBJECT subject" finds nothing, while TEXT looks at names too.
    const struct {
        const char* keys;
        bool matches;
    } cases[] = {
        {"", true},
        {"SEEN", true},
        {"NEW", false},
        {"OLD FLAGGED", true},
        {"SEEN DELETED", false},
        {"NOT NOT SEEN", true},
        {"OR SEEN DELETED FLAGGED", true},
        {"OR DELETED DRAFT FLAGGED", false},
        {"OR OR DELETED SEEN DRAFT FLAGGED", true},
        {"OR NOT SEEN NOT FLAGGED", false},
        {"NOT OR DELETED DRAFT", true},
        {"OR (SEEN DELETED) DRAFT", false},
        {"KEYWORD \\Flagged UNKEYWORD $MDNSent", true},
        {"KEYWORD Junk", false},
        {"NOT KEYWORD Junk", true},
        {"LARGER 0 SMALLER 100000", true},
        {"SMALLER 0", false},
        {"SUBJECT subject", false},
        {"SUBJECT \"hello\"", true},
        {"SUBJECT second", true},
        {"SUBJECT \"hello world\"", true},
        {"HEADER date 2024", true},
        {"HEADER cc ann", false},
        {"SENTON 5-Jan-2024", true},
        {"SENTSINCE 6-Jan-2024", false},
        {"SENTBEFORE \"6-Jan-2024\"", true},
        {"SINCE 5-Jan-2024 NOT BEFORE 5-Jan-2024", true},
        {"TEXT \"TO: ANN\"", true},
        {"BODY ann", false},
        {"BODY behind", true},
        {"TEXT hello", true},
    };
    for (const auto& c : cases) EXPECT_EQ(matches(mail, c.keys), c.matches) << c.keys;
    EXPECT_TRUE(matches(store("\n" + std::string(32760, 'x') + "needle"), "BODY Needle"));

    // "OR (SEEN SEEN)" is refused because the brackets make one key and the second is missing.
    for (const char* keys : {"BOGUS", "SUBJECT", "(SEEN", "SEEN)", "()", "OR (SEEN SEEN)", "\"SEEN\"", "LARGER x",
                             "SINCE 2024-01-05", "HEADER to", "NOT", "OR SEEN", "ON 31-Foo-2020"})
        EXPECT_FALSE(checkSearchKeys(argumentsOf("SEARCH " + std::string(keys)))) << keys;
    EXPECT_TRUE(matches(mail, std::string(200, '(') + "SEEN" + std::string(200, ')')));
    // 200 levels of brackets are taken and 5000 refused; where the bound lies between them is not
    // settled here.
    EXPECT_FALSE(checkSearchKeys(argumentsOf("SEARCH " + std::string(5000, '(') + "SEEN" + std::string(5000, ')'))));
}

TEST_F(IMAP4MailSearchTest, SearchesTheUsualFieldsFromMemory) {
    const MailState mail = store("Subject: one\nX-Mark: two\n\n");
    // A To field of 20000 bytes must not keep the Subject behind it from being found.
    const MailState crowded = store("To: " + std::string(20000, 'a') + "\nSubject: one\n\n");
    EXPECT_TRUE(matches(mail, "SUBJECT one") && matches(crowded, "SUBJECT one"));
    search.endReading();
    ASSERT_TRUE(platform::removeFile(mail.getPath()));
    // The first search has left the usual fields in `known`. They also answer for a field that the
    // message lacks, here From, though the file is gone.
    EXPECT_TRUE(matches(mail, "SUBJECT one NOT FROM one"));
    EXPECT_TRUE(matches(mail, "OR HEADER X-Mark two ALL"));  // the file is the last thing to look at
}

TEST_F(IMAP4MailSearchTest, HandsOutEndlessLines) {
    const std::string field = "X: " + std::string(3 * MessageLines::longLine, 'x') + "\n";
    const MailState mail = store(field + "Subject: s\n\nbody");
    EXPECT_TRUE(fetch(mail, "BODY[HEADER.FIELDS (X)]") == field + "\n");
    // The later pieces of the long line do not begin with "X:", and still must be left out
    // together with the first.
    EXPECT_EQ(fetch(mail, "BODY[HEADER.FIELDS.NOT (X)]"), "Subject: s\n\n");
    EXPECT_EQ(fetch(mail, "BODY[1]"), "body");
}

}  // namespace
}  // namespace ovx
