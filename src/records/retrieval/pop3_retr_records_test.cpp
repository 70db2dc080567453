#include <gmock/gmock.h>

#include "core/crypto/hash.h"
#include "records/retrieval/download_histories.h"
#include "records/retrieval/pop3_retr_server_state.h"
#include "records/retrieval/pop3_retr_user.h"
#include "testing/test_folder.h"
#include "testing/test_records.h"
using namespace ovx;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

namespace {

POP3RetrConnection mailbox(std::string_view host, std::string_view user, std::string_view password = "pw") {
    POP3RetrConnection connection;
    connection.host = host;
    connection.user = user;
    connection.password = password;
    return connection;
}
const DateTime noon = DateTime::fromText("20240229120000");

TEST(POP3RetrConnection, ReadsEveryWayToAskForTls) {
    const struct {
        std::string text;
        bool useSSL, requireSSL;
    } cases[] = {
        {"sslmode=5", true, false},
        {"sslmode=2\nusessl=0", false, true},
        {"sslmode=7\nsslversion=9", false, false},
        {"sslversion=3", true, false},
        {"sslversion=3\nsslmode=0", false, false},
    };
    for (const auto& c : cases) {
        const auto read = recordFrom<POP3RetrConnection>(c.text);
        EXPECT_EQ(read.useSSL, c.useSSL) << c.text;
        EXPECT_EQ(read.requireSSL, c.requireSSL) << c.text;
    }
}

TEST(POP3RetrConnection, NothingBreaksOutOfItsLine) {
    const auto connection =
        mailbox("mail.example\r\nDELE 1", std::string("ann\0\n", 5), std::string(300, 'x') + "\r\n");
    EXPECT_EQ(connection.host.str(), "mail.exampleDELE 1");
    EXPECT_EQ(connection.user.str(), "ann");
    EXPECT_EQ(connection.password.str(), std::string(255, 'x'));
    EXPECT_THAT(textOf(connection, true), Not(HasSubstr("xxx")));
    EXPECT_EQ(recordFrom<POP3RetrConnection>(textOf(connection, true)), connection);
    EXPECT_EQ(recordFrom<POP3RetrConnection>("password=" + encodePassword("a\r\nb")).password.str(), "ab");
}

TEST(POP3RetrUser, KeepsEachRemoteAccountOnce) {
    POP3RetrUser list;
    EXPECT_EQ(list.addConnection(mailbox("", "ann")).error(), MessageId::noHostAddress);
    EXPECT_TRUE(list.addConnection(mailbox("a.example", "ann")));
    EXPECT_EQ(list.addConnection(mailbox("A.example", "ANN")).error(), MessageId::pop3RetrAlreadyExists);
    EXPECT_TRUE(list.addConnection(mailbox("A.example", "ANN", "PW")));
    EXPECT_TRUE(list.addConnection(mailbox("b.example", "ann")));
    EXPECT_EQ(list.addConnection(mailbox("c.example", "ann")).error(), MessageId::maxPop3RetrReached);
    EXPECT_TRUE(list.updateConnection(mailbox("B.example", "ann"), 2));
    EXPECT_EQ(list.updateConnection(mailbox("b.example", "ann"), 0).error(), MessageId::pop3RetrAlreadyExists);
    EXPECT_EQ(list.updateConnection(mailbox("c.example", "ann"), 3).error(), MessageId::pop3RetrDoesNotExist);
    EXPECT_EQ(list.connectionListText(2, true), "3 - Enabled: ann@B.example");
    EXPECT_EQ(recordFrom<POP3RetrUser>(textOf(list) + "{ -\nenabled=0\n}\n"), list);
}

struct StateFiles : ::testing::Test {
    void store(const POP3RetrConnection& connection, std::string_view uidl) {
        POP3RetrServerState state;
        state.markDownloaded(uidl, noon);
        (void)platform::makeFolder(folder / POP3RetrServerState::stateFolderName(connection));
        ASSERT_TRUE(state.save(POP3RetrServerState::statePath(folder.path(), connection)));
    }
    bool knows(const POP3RetrConnection& connection, std::string_view uidl) const {
        POP3RetrServerState state;
        return state.load(POP3RetrServerState::statePath(folder.path(), connection)) && state.find(uidl);
    }
    TestFolder folder;
};

TEST_F(StateFiles, FollowTheRetrievals) {
    const auto ann = mailbox("a.example", "ann"), bob = mailbox("b.example", "bob");
    const auto renewed = mailbox("A.example ", "Ann", "new"), second = mailbox("b.example", "bob");
    store(ann, "1");
    store(bob, "2");
    followRetrievals(folder.path(), {ann, bob, second}, {second, ann});  // another one still names the mailbox
    EXPECT_TRUE(knows(ann, "1") && knows(bob, "2"));

    followRetrievals(folder.path(), {ann, bob}, {renewed});
    EXPECT_TRUE(knows(renewed, "1"));
    EXPECT_THAT(platform::listNames(folder.path()).value(), ElementsAre("aa"));

    // Elsewhere "1" is another message.
    for (const auto& elsewhere : {mailbox("other.example", "ann", "new"), mailbox("a.example", "eve", "new")}) {
        store(renewed, "1");
        followRetrievals(folder.path(), {renewed}, {elsewhere});
        EXPECT_FALSE(knows(elsewhere, "1"));
        EXPECT_THAT(platform::listNames(folder.path()).value(), IsEmpty());
    }

    // A history that cannot move stays where it was.
    store(ann, "1");
    const std::string target = POP3RetrServerState::statePath(folder.path(), renewed);
    ASSERT_TRUE(platform::makeFolder(target));
    ASSERT_TRUE(platform::replaceFile(target + "\\x", "in the way"));
    followRetrievals(folder.path(), {ann}, {renewed});
    EXPECT_TRUE(knows(ann, "1"));
}

TEST_F(StateFiles, KeepTheNamesOfEarlierReleases) {
    EXPECT_EQ(POP3RetrServerState::statePath("r", mailbox("Mail.example", "_Ann", "")),
              "r\\ma\\mail.example@_ann@0.ini");
    const std::string host(41, 'H');
    const std::string name = POP3RetrServerState::stateFileName(mailbox(host, "a b", "x"));
    EXPECT_EQ(name, std::to_string(hashText(host)) + "@" + std::to_string(hashText("a b")) + "@" +
                        std::to_string(hashText("x")) + ".ini");
}

TEST_F(StateFiles, RememberEachMessage) {
    POP3RetrServerState state;
    const std::string path = folder / "state.ini";
    ASSERT_TRUE(state.load(path));
    state.markDownloaded("AbC\\\n", noon);
    state.recordFailedDownload("abc\\\n", noon);  // another message
    state.recordFailedDownload("abc\\\n", noon);
    state.markSeen("gone", noon);
    ASSERT_TRUE(state.save(path));

    POP3RetrServerState next;
    ASSERT_TRUE(next.load(path));
    ASSERT_TRUE(next.find("AbC\\\n") && next.find("abc\\\n"));
    EXPECT_TRUE(next.find("AbC\\\n")->isDownloaded);
    EXPECT_EQ(next.find("AbC\\\n")->downloadedTime, noon);
    EXPECT_FALSE(next.find("abc\\\n")->isDownloaded);
    EXPECT_EQ(next.find("abc\\\n")->failedDownloadCount, 2u);
    next.markSeen("AbC\\\n", noon);
    next.markSeen("new", noon);
    next.pruneUnseen();
    EXPECT_EQ(next.size(), 2u);
    EXPECT_FALSE(next.find("gone") || next.find("ABC\\\n"));

    // What is appended counts, and a crash while it is written costs that alone.
    ASSERT_TRUE(next.save(path));
    next.markSaved();
    const std::string before = platform::readFile(path).value();
    next.markDownloaded("new", noon);
    ASSERT_TRUE(next.save(path));
    const std::string after = platform::readFile(path).value();
    EXPECT_TRUE(after.starts_with(before));
    ASSERT_TRUE(next.load(path) && next.find("new")->isDownloaded);
    ASSERT_TRUE(platform::replaceFile(path, after.substr(0, after.size() - 30)));
    ASSERT_TRUE(next.load(path) && next.find("AbC\\\n")->isDownloaded);
    ASSERT_TRUE(next.hasUnsavedChanges() && next.save(path));
    ASSERT_TRUE(next.noteDownloaded("new", noon, true).write() && next.load(path));
    EXPECT_EQ(next.size(), 2u);
    EXPECT_TRUE(next.find("new")->isDownloaded && next.find("new")->isToStay);
}

}  // namespace
