#include "core/catalogue/message_store.h"

#include <gtest/gtest.h>

#include "testing/test_folder.h"
namespace ovx {
namespace {

using namespace std::string_literals;

constexpr auto subject = MessageId::webmailWelcomeSubject, body = MessageId::webmailWelcomeBody;

TEST(MessageStore, FollowsTheFilesThatPeopleEdit) {
    const TestFolder folder;
    MessageStore messages;
    messages.setFolder(folder.path());
    EXPECT_EQ(messages.getText(subject), "Welcome");
    const std::string path = messages.getTemplatePath(subject);
    EXPECT_EQ(path, folder / "messages\\Webmail - welcome (subject).txt");

    ASSERT_TRUE(platform::makeFolder(folder / "messages"));
    const std::pair<std::string, std::string> contents[] = {
        {"Hello", "Hello"},
        {"one\ntwo\n", "one\r\ntwo\r\n"},
        {"one\r\ntwo\n", "one\r\ntwo\n"},
        {"seen\0hidden"s, "seen"},
        {std::string(200000, 'x'), std::string(102400, 'x')},
        {"", ""},
    };
    for (const auto& [content, text] : contents) {
        ASSERT_TRUE(platform::replaceFile(path, content));
        EXPECT_EQ(messages.getText(subject), text);
    }
    ASSERT_TRUE(platform::removeFile(path));
    EXPECT_EQ(messages.getText(subject), "Welcome");
}

TEST(MessageStore, WritesTheEditsOfAWorkingCopy) {
    const TestFolder folder;
    MessageStore live, copy(true), next;
    live.setFolder(folder.path());
    next.setFolder(folder.path());
    copy.copyFolderFrom(live);
    EXPECT_EQ(copy.getText(body), live.getText(body));
    EXPECT_TRUE(copy.hasNoEdits());
    ASSERT_TRUE(copy.setText(subject, "Hello\nAnn"));
    EXPECT_FALSE(copy.hasNoEdits());
    EXPECT_EQ(copy.getText(subject), "Hello\r\nAnn");
    EXPECT_EQ(live.getText(subject), "Welcome");

    ASSERT_TRUE(live.copyFrom(copy));
    EXPECT_EQ(live.getText(subject), "Hello\r\nAnn");
    EXPECT_EQ(next.getText(subject), "Hello\r\nAnn");
    EXPECT_FALSE(platform::fileExists(live.getTemplatePath(body)));  // only what was edited is written
    ASSERT_TRUE(live.resetText(subject));
    EXPECT_EQ(next.getText(subject), "Welcome");
    copy.clearAll();
    EXPECT_TRUE(copy.hasNoEdits());
    EXPECT_EQ(copy.getText(subject), "Welcome");
}

TEST(MessageStore, SaysWhenAnEditWasNotSaved) {
    const TestFolder folder;
    MessageStore live, copy(true);
    live.setFolder(folder / "missing\\folder");
    ASSERT_TRUE(copy.setText(subject, "Hello"));
    EXPECT_FALSE(live.copyFrom(copy));
    EXPECT_EQ(live.getText(subject), "Welcome");
    EXPECT_FALSE(live.setText(MessageId::anErrorOccurred, "x"));
    EXPECT_EQ(live.getText(MessageId::anErrorOccurred), "An error occurred.");
}

TEST(MessageStore, EveryNumberHasItsText) {
    const MessageStore messages;
    EXPECT_EQ(messages.getText(MessageId(30)), "An error occurred.");
    EXPECT_EQ(messages.getText(MessageId(39)), "Unable to load the server settings.");
    EXPECT_EQ(messages.getText(MessageId(56)), "");
    EXPECT_EQ(messages.getText(MessageId(58)), "Unable to save the messages.");
    EXPECT_NE(messages.getText(MessageId(534)), "");
    for (const int outside : {-1, 535, 1000000}) EXPECT_EQ(messages.getText(MessageId(outside)), "");
    EXPECT_TRUE(MessageStore().resetText(MessageId(535)));
}

TEST(MessageStore, FillsTheNamesOfTheProduct) {
    const MessageStore messages;
    EXPECT_EQ(messages.getAppText(MessageId::serverName), "Orvex Mail Server");
    EXPECT_EQ(messages.getAppText(MessageId::serverNameAndVersion), "Orvex Mail Server 7.0.1");
    EXPECT_EQ(MessageStore::fillAppTags("####APPCOMPANY####\r\n ####APPVERSION####\r\n"), "Quenbyte 7.0.1");
}

}  // namespace
}  // namespace ovx
