#include "retrieval/download/pop3_download.h"

#include <gmock/gmock.h>

#include "core/crypto/certificates.h"
#include "core/text/strings.h"
#include "testing/retrieval/test_retrieval.h"
using namespace ovx;
using namespace std::literals;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::Property;
using ::testing::SizeIs;
using ::testing::StartsWith;
using ::testing::UnorderedElementsAre;
using ::testing::UnorderedElementsAreArray;

namespace {

class POP3DownloadTest : public TestRetrieval {
protected:
    void answer(std::string to, std::string with) {
        remote.setScript([=](std::string_view command, std::string& reply) {
            if (command.starts_with(to)) reply = with;
        });
    }
    static std::vector<std::string> numbers(int count) {
        std::vector<std::string> all;
        for (int i = 1; i <= count; ++i) all.push_back(std::to_string(i));
        return all;
    }
    static std::size_t countOf(std::string_view word, std::string_view text) {
        std::size_t count = 0;
        for (std::size_t at = 0; (at = text.find(word, at)) != text.npos; ++at) ++count;
        return count;
    }
};

TEST_F(POP3DownloadTest, BringsAMessageWhole) {
    service.applyLogSettings(0, 50000, LogFile::Level::debug, 0);
    const std::string longLine = std::string(51200, 'x') + ".";  // its last piece is a dot alone
    remote.add("a", "From: Eve <eve@far.example>\r\nX-Long: " + longLine + "\r\n\r\n..\r\n..dot\r\nnul\0 and\nLF\r\n"s +
                        longLine + "\r\nlast\r\n");
    mailbox.destinationFolder = "Far";
    settings.insertForFieldInReceivedLine = true;
    const std::string details =
        "Success: Action=[POP3 Transfer], Details=[Host=127.0.0.1:" + uintToString(remote.port());
    EXPECT_THAT(fetch(), AllOf(HasSubstr(details + ", IP=127.0.0.1: Retrieved email 1: 100 KB]"),
                               HasSubstr(details + ", IP=127.0.0.1: Deleted mail 1.]"),
                               HasSubstr(details + ": Retrieval complete, downloaded 1 emails.]"),
                               HasSubstr("PASS ***"), Not(HasSubstr("away"))));
    EXPECT_EQ(remote.takeTalk(), "(connection)|USER|PASS|LIST|UIDL|RETR|DELE|QUIT");
    EXPECT_THAT(remote.ids(), IsEmpty());
    EXPECT_EQ(service.getTraffic().kbIn, 100u);

    const auto kept = mails.take();
    ASSERT_THAT(kept, SizeIs(1));
    EXPECT_THAT(kept[0].text(),
                AllOf(StartsWith("Received: from 127.0.0.1 ([127.0.0.1]) by example.com \r\n\twith POP3"),
                      HasSubstr("for <ann@example.com>"),
                      EndsWith("\r\nX-Long: " + longLine + "\r\n\r\n.\r\n.dot\r\nnul  and LF\r\n" + longLine +
                               "\r\nlast\r\n")));
    const Email& mail = *kept[0].mail;
    EXPECT_TRUE(kept[0].filter);
    EXPECT_FALSE(mail.isSenderTrusted());
    EXPECT_EQ(mail.getEnvelopeSender().getAddress(), "eve@far.example");
    EXPECT_THAT(mail.getRecipients(), ElementsAre(Property(&EmailAddress::getAddress, "ann@example.com")));
    EXPECT_EQ(mail.getDeliveryFolder(), "Far");
    EXPECT_THAT(mail.getCustomEvents(), ElementsAre("ORIGIN-POP3RETR"));
}

TEST_F(POP3DownloadTest, AddsNothingToAMessageWithoutABody) {
    settings.insertReceivedLine = false;
    remote.add("a", "Subject: a\r\n");
    fetch();
    const auto kept = mails.take();
    ASSERT_THAT(kept, SizeIs(1));
    EXPECT_EQ(kept[0].text(), "Subject: a\r\n");
    EXPECT_EQ(kept[0].mail->getReader().getDecodedSubject(), "a");
}

TEST_F(POP3DownloadTest, EndsLinesAtBareLineFeedsButNotTheMessage) {
    settings.useConvertBareLFs = true;
    settings.insertReceivedLine = false;
    std::string forged, expected;
    for (int i = 0; i < 20'000; ++i) {
        forged += i % 2 ? "\n.\n+OK\n" : "\n.\r\n+OK\n";
        expected += "\r\n\r\n+OK\r\n";
    }
    remote.add("a", "Subject: a\n\nforged" + forged + "end\n");
    remote.add("b", "Subject: b\r\n\r\nend\r\n");
    fetch();
    auto kept = mails.take();
    ASSERT_THAT(kept, SizeIs(2));
    EXPECT_TRUE(kept[0].text() == "Subject: a\r\n\r\nforged" + expected + "end\r\n");
    EXPECT_EQ(kept[1].text(), "Subject: b\r\n\r\nend\r\n");

    // A server that knows no other end than LF.
    remote.setScript([](std::string_view, std::string& reply) { std::erase(reply, '\r'); });
    remote.add("c", "Subject: c\r\n\r\nend\r\n");
    fetch();
    kept = mails.take();
    ASSERT_THAT(kept, SizeIs(1));
    EXPECT_EQ(kept[0].text(), "Subject: c\r\n\r\nend\r\n");
}

TEST_F(POP3DownloadTest, LosesAndRepeatsNothingWhereverTheLineDrops) {
    for (int step = 0; step < 24; ++step) {
        SCOPED_TRACE(step);
        const std::string round = uintToString(step);
        offer({"a" + round, "A" + round, "\xe4 " + round + " "});
        remote.setScript([step, asked = std::make_shared<int>()](std::string_view, std::string& reply) {
            if ((*asked)++ == step / 2) reply = reply.substr(0, step % 2 * (reply.size() - 3)) + "!";
        });
        EXPECT_THAT(fetch(), HasSubstr("Connection closed unexpectedly or forced shutdown."));
        fetch();
        EXPECT_THAT(takeSubjects(), UnorderedElementsAre("a" + round, "A" + round, HasSubstr(round)));
        EXPECT_THAT(remote.ids(), IsEmpty());
    }
}

TEST_F(POP3DownloadTest, LeavesThereWhatWasNotTakenHere) {
    offer({"a"});
    const auto leftIt = [&](std::string_view line) {
        for (int i = 0; i < 4; ++i)  // nor is it ever given up for that
            EXPECT_THAT(fetch(), AllOf(HasSubstr(line), HasSubstr("downloaded 0 emails.")));
        EXPECT_THAT(remote.takeTalk(), Not(HasSubstr("DELE")));
    };
    mails.refuses = true;
    leftIt("Retrieved email failed due to access error.");
    mails.refuses = false;
    {
        const UnreachableFolder noDisk(emails.folder() / "temp");
        leftIt("Unable to allocate resources for email.");
    }
    answer("RETR", "-ERR not now\r\n");
    leftIt("Login details were accepted.");

    answer("DELE", "-ERR not now\r\n");
    fetch();
    remote.setScript({});
    fetch();
    EXPECT_THAT(takeSubjects(), ElementsAre("a"));
    EXPECT_THAT(remote.ids(), IsEmpty());
}

TEST_F(POP3DownloadTest, GivesAMessageUpButNeverDeletesIt) {
    offer({"bad", "good"});
    answer("RETR 1", "+OK\r\nSubject: bad\r\n!");
    for (int i = 0; i < 3; ++i) fetch();
    EXPECT_THAT(fetch(), HasSubstr("Ignoring email (UID=bad) due to 3 transfer failures."));
    remote.setScript({});
    EXPECT_THAT(fetch(), Not(HasSubstr("Ignoring")));
    EXPECT_THAT(takeSubjects(), ElementsAre("good"));
    EXPECT_THAT(remote.ids(), ElementsAre("bad"));
}

TEST_F(POP3DownloadTest, EndsWhenTheServerFallsSilent) {
    answer("UIDL", "+OK\r\n");
    platform::WakeUp ended;
    log.setPath(emails.folder() / "logs\\pop3retr_0.txt");
    const auto download = makePoolJob<POP3Download>(POP3Download::Order{{mailbox, EmailAddress("ann@example.com")},
                                                                        systems,
                                                                        {mails, spam, spam},
                                                                        service.settings().get(),
                                                                        Logging(log, systems.messages),
                                                                        "",
                                                                        [&] { ended.set(); },
                                                                        50ms});
    ASSERT_TRUE(download->start() && ended.wait(1min));
    EXPECT_THAT(takeLog(), HasSubstr("Connection closed unexpectedly or forced shutdown."));
}

TEST_F(POP3DownloadTest, FetchesOnlyWhatFitsIntoTheAccount) {
    change([](MailServerSettings& s) { s.maxAccountSizeKB = 10; });
    const std::string text = "\r\n\r\n" + std::string(5000, 'x') + "\r\n";
    remote.add("first", "Subject: first" + text);
    remote.add("second", "Subject: second" + text);
    offer({"small"});
    EXPECT_THAT(fetch(), HasSubstr("User account full: ann@example.com"));
    EXPECT_THAT(takeSubjects(), ElementsAre("first", "small"));
    const auto ann = accounts.openAccount("TEST", "ann", "example.com", false);
    EXPECT_EQ((*ann)->viewDirectory("TEST", "Inbox")->getCount(), 1u);  // she is told
}

TEST_F(POP3DownloadTest, ConnectsAgainForTheRestAndSavesWhatItHasAtOnce) {
    offer(numbers(12));
    mailbox.useLeaveCopyOnServer = true;
    settings.maxMailsPerConnection = 1;  // counts as 5
    settings.ifMaxMailsReachedReconnect = false;
    fetch();
    EXPECT_EQ(takeSubjects(), numbers(5));

    offer({"13"});
    settings.ifMaxMailsReachedReconnect = true;
    std::vector<std::size_t> saved;
    remote.setScript([&](std::string_view command, std::string&) {
        const std::string path = POP3RetrServerState::statePath("example.com\\ann\\@@@pop3retr", mailbox);
        if (command == "QUIT" || command.starts_with("RETR")) saved.push_back(countOf("isdownloaded=1", read(path)));
    });
    EXPECT_THAT(fetch(), HasSubstr("downloaded 8 emails."));
    EXPECT_THAT(saved, ElementsAre(5, 6, 7, 8, 9, 10, 10, 11, 12, 13));
}

TEST_F(POP3DownloadTest, DeletesKeptCopiesWhenTheyAreTooManyOrTooOld) {
    offer(numbers(5));
    mailbox.useLeaveCopyOnServer = true;
    mailbox.deleteAfterCount = 3;
    fetch();
    EXPECT_THAT(remote.ids(), ElementsAre("3", "4", "5"));
    platform::ClockShift later(29 * 24h);
    offer({"6"});
    fetch();
    EXPECT_THAT(remote.ids(), ElementsAre("4", "5", "6"));
    later.advance(26h);
    fetch();
    EXPECT_THAT(remote.ids(), ElementsAre("6"));
    EXPECT_EQ(takeSubjects(), numbers(6));
}

TEST_F(POP3DownloadTest, FetchesMessagesWithOneIdAll) {
    settings.maxMailsPerConnection = 5;
    for (const std::string& subject : numbers(7)) remote.add("same", "Subject: " + subject + "\r\n");
    for (int i = 0; i < 7; ++i) fetch();
    EXPECT_EQ(takeSubjects(), numbers(7));
    EXPECT_THAT(remote.ids(), IsEmpty());
}

TEST_F(POP3DownloadTest, ForgetsNothingOverABadAnswer) {
    offer({"a", "b"});
    mailbox.useLeaveCopyOnServer = true;
    fetch();
    std::string endless = "+OK\r\n";
    for (std::size_t i = 1; i <= MailboxListing::mostLines + 1; ++i)
        endless += i <= MailboxListing::most ? uintToString(i) + " 1\r\n" : "\r\n";
    const struct {
        std::string to, with, line;
        bool quits;
    } cases[] = {
        {"(connection)", "-ERR busy\r\n", "Transaction rejected with: -ERR busy", true},
        {"USER", "-ERR who?\r\n", "Login details rejected with: -ERR who?", true},
        {"PASS", "\r\n", "Login details rejected with: ]", true},
        {"LIST", "-ERR no\r\n", "Transaction rejected with: -ERR no", true},
        {"UIDL", "-ERR no\r\n", "Transaction rejected with: -ERR no", true},
        {"LIST", "+OK\r\n1 \r\n.\r\n", "Invalid response received (LIST).", false},
        {"LIST", "+OK\r\n1 5\r\n1 5\r\n.\r\n", "Invalid response received (LIST).", false},
        {"LIST", endless, "Invalid response received (LIST).", false},
        {"UIDL", "+OK\r\n1a\r\n.\r\n", "Invalid response received (UIDL).", false},
        {"UIDL", "+OK\r\n1 a\r\n.\r\n", "Inconsistent email count between UIDL and LIST responses.", false},
        {"LIST", "+OK\r\n.\r\n", "Inconsistent email count between UIDL and LIST responses.", false},
        {"UIDL", "+OK\r\n2 b\r\n1 a\r\n.\r\n", "Inconsistent email numbering between UIDL and LIST responses.", false},
    };
    for (const auto& [to, with, line, quits] : cases) {
        answer(to, with);
        EXPECT_THAT(fetch(),
                    AllOf(HasSubstr(line), HasSubstr("Failed: Action=[POP3 Transfer], Details=[Host=127.0.0.1:" +
                                                     uintToString(remote.port()) + ": Retrieval complete")));
        EXPECT_EQ(remote.takeTalk().ends_with("QUIT"), quits) << line;
    }
    remote.setScript({});
    {
        const UnreachableFolder history(file("example.com\\ann\\@@@pop3retr\\1f"));
        EXPECT_THAT(fetch(), HasSubstr("Unable to load server state."));
    }
    fetch();
    EXPECT_THAT(takeSubjects(), ElementsAre("a", "b"));
}

TEST_F(POP3DownloadTest, SeesWhatIsNewInAHugeMailbox) {
    const std::vector<std::string> all = numbers(20'002);
    offer(all);
    POP3RetrServerState history;
    for (const std::string& id : all)
        if (id != "20001") history.markDownloaded(id, DateTime::now());
    const auto account = accounts.openAccount("TEST", "ann", "example.com", false);
    ASSERT_TRUE(account && (*account)->savePop3RetrServerState(mailbox, history));
    mailbox.useLeaveCopyOnServer = true;
    mailbox.useDeleteAfterCount = false;
    fetch();
    EXPECT_THAT(takeSubjects(), ElementsAre("20001"));
}

TEST_F(POP3DownloadTest, ListsAMailboxOnceUnlessItIsAnotherOneThen) {
    settings.maxMailsPerConnection = 5;
    const struct {
        std::string to, with;
        std::size_t listings;
    } cases[] = {
        {"none", "", 1},
        {"UIDL ", "-ERR no such message\r\n", 3},
        {"UIDL ", "+OK 1 other\r\n", 3},
        {"UIDL ", "+OK\r\n1 1\r\n.\r\n", 3},  // it knows only the long form
        {"UIDL ", "!", 3},
    };
    unsigned round = 0;
    for (const auto& [to, with, listings] : cases) {
        for (const bool isKept : {false, true}) {
            SCOPED_TRACE(with);
            mailbox.useLeaveCopyOnServer = isKept;
            std::vector<std::string> ids;
            for (const std::string& number : numbers(12)) ids.push_back(uintToString(++round) + "." + number);
            offer(ids);
            answer(to, with);
            EXPECT_THAT(fetch(), HasSubstr("downloaded 12 emails."));
            EXPECT_EQ(countOf("LIST", remote.takeTalk()), listings);
            EXPECT_EQ(takeSubjects(), ids);
            EXPECT_THAT(remote.ids(), SizeIs(isKept ? 12 : 0));
            mailbox.useLeaveCopyOnServer = false;
            remote.setScript({});
            fetch();
            remote.takeTalk();
        }
    }
}

TEST_F(POP3DownloadTest, ListsAMailboxAgainWhereTheNextMessagesHaveChangedPlaces) {
    settings.maxMailsPerConnection = 5;
    offer(numbers(12));
    answer("UIDL 5", "+OK 5 11\r\n");
    fetch();
    EXPECT_EQ(countOf("LIST", remote.takeTalk()), 2u);
}

TEST_F(POP3DownloadTest, GoesOnWhereTheServerEndsEachConnectionAfterSomeMessages) {
    offer(numbers(12));
    remote.setScript([asked = std::make_shared<int>()](std::string_view command, std::string& reply) {
        if (command.starts_with("RETR") && ++*asked % 5 == 0) reply = "!";
    });
    EXPECT_THAT(fetch(), HasSubstr("downloaded 12 emails."));
    EXPECT_THAT(takeSubjects(), UnorderedElementsAreArray(numbers(12)));
    EXPECT_THAT(remote.ids(), IsEmpty());
}

TEST_F(POP3DownloadTest, BringsAndDeletesAllWhereTheServerEndsEachConnectionAfterSomeCommands) {
    for (const bool reconnects : {true, false}) {
        for (const unsigned most : {10u, 30u, 54u}) {
            SCOPED_TRACE(most);
            std::vector<std::string> ids;
            for (const std::string& number : numbers(200))
                ids.push_back(uintToString(most) + (reconnects ? "." : ":") + number);
            offer(ids);
            // At first as many are here already as leave no room for QUIT.
            remote.setScript({});
            mailbox.useLeaveCopyOnServer = true;
            settings.maxMailsPerConnection = most - 4;
            settings.ifMaxMailsReachedReconnect = false;
            fetch();

            mailbox.useLeaveCopyOnServer = false;
            settings.maxMailsPerConnection = 25;
            settings.ifMaxMailsReachedReconnect = reconnects;
            remote.setScript(
                [most, asked = std::make_shared<unsigned>()](std::string_view command, std::string& reply) {
                    if (command == "(connection)")
                        *asked = 0;
                    else if (++*asked > most)
                        reply = "!";
                });
            int sessions = 0;
            while (!remote.ids().empty() && ++sessions < 100) fetch();
            EXPECT_LE(sessions, reconnects ? 3 : 100);
            EXPECT_THAT(takeSubjects(), UnorderedElementsAreArray(ids));
            EXPECT_THAT(remote.ids(), IsEmpty());
        }
    }
}

TEST_F(POP3DownloadTest, ProtectsTheConversationAsItsRecordAsks) {
    const TestFolder& folder = emails.folder();
    const SSLCertificateControl::Subject subject{"localhost", "", "", "", "", "", ""};
    ASSERT_EQ(SSLCertificateControl::createKeyAndCertificate("own", folder.path(), subject, 30, 2048), "");
    enum Offer { none, broken, bySTLS, fromTheStart };
    enum Wish { ifOffered, required, requiredAndTrusted, requiredOfAnotherName };
    const std::string c = "(connection)|", all = "USER|PASS|LIST|UIDL|QUIT";
    const struct {
        Offer offer;
        Wish wish;
        std::string talk, line;
    } cases[] = {
        {none, ifOffered, c + c + "STLS|" + all, "Server does not support SSL or TLS."},
        {none, required, c + c + "STLS|QUIT", "Server does not support SSL or TLS."},
        {broken, ifOffered, c + c + "STLS|" + c + all, "Connection closed, failed to start TLS."},
        {broken, required, c + c + "STLS", "Connection closed, failed to start TLS."},
        {bySTLS, ifOffered, c + c + "STLS|(TLS)|" + all, "TLS started."},
        {bySTLS, required, c + c + "STLS", "failed to start TLS. (self-signed certificate)"},
        {fromTheStart, ifOffered, c + "(TLS)|" + all, "SSL started."},
        {fromTheStart, required, "(connection)", "failed to start SSL. (self-signed certificate)"},
        {bySTLS, requiredAndTrusted, c + c + "STLS|(TLS)|" + all, "TLS started."},
        {fromTheStart, requiredAndTrusted, c + "(TLS)|" + all, "SSL started."},
        {fromTheStart, requiredOfAnotherName, "(connection)", "failed to start SSL. (IP address mismatch)"},
    };
    mailbox.useSSL = true;
    for (const auto& [offer, wish, talk, line] : cases) {
        const std::string name = folder / (offer == broken ? "missing" : "own");
        remote.setCertificate(offer == none ? "" : name + ".crt", name + ".key", offer == fromTheStart);
        if (wish == requiredAndTrusted) ::setenv("SSL_CERT_FILE", platform::nativePath(name + ".crt").c_str(), 1);
        mailbox.requireSSL = wish != ifOffered;
        mailbox.host = wish == requiredOfAnotherName ? "127.0.0.1" : "localhost";
        EXPECT_THAT(fetch(), HasSubstr(line));
        EXPECT_EQ(remote.takeTalk(), talk) << line;
    }
    ::unsetenv("SSL_CERT_FILE");

    // A later connection repeats only what worked.
    offer(numbers(6));
    settings.maxMailsPerConnection = 5;
    mailbox.requireSSL = false;
    remote.setCertificate(folder / "own.crt", folder / "own.key");
    fetch();
    EXPECT_THAT(remote.takeTalk(), HasSubstr("QUIT|(connection)|STLS|(TLS)|USER"));
}

}  // namespace
