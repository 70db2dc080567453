#include "delivery/outgoing/out_mail_send.h"

#include <gmock/gmock.h>

#include <functional>

#include "core/crypto/certificates.h"
#include "core/text/strings.h"
#include "delivery/outgoing/out_mail_queue.h"
#include "testing/accounts/test_accounts.h"
#include "testing/net/dns_test_server.h"
#include "testing/net/smtp_test_server.h"
#include "testing/service/test_systems.h"
#include "testing/test_folder.h"
#include "testing/test_waiting.h"

using namespace ovx;
using ::testing::_;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

namespace {
using Addresses = std::vector<std::string_view>;

class OutMailSendTest : public testing::Test {
protected:
    OutMailSendTest() {
        log.setPath(folder / "log.txt");
        log.setLevel(LogFile::Level::debug);
        failureLog.setPath(folder / "failures.txt");
        settings.enabled = true;
        settings.route.method.value = OutgoingRoute::toRelay;
        settings.route.relayHost = "127.0.0.1";
        settings.route.relayPort = server.port();
    }

    // Makes the pair of files of a waiting message.
    void queue(const Addresses& recipients, std::string_view body = "Subject: hello\r\n\r\nHow are you?\r\n",
               unsigned attempts = 0) {
        SettingsFileIni file(true);
        file.setValue("from", sender);
        file.setUInt("sendattemptcount", attempts);
        file.setValue("originalfromip", broughtBy);
        file.setBool("isfromhost", !broughtBy.empty());
        SettingsFileIni* waiting = file.addSection("notsentto");
        for (const auto address : recipients) {
            SettingsFileIni* one = waiting->addSection("-");
            one->setValue("address", address);
            one->setValue("reason", "Unreachable.");
        }
        ASSERT_TRUE(file.save(folder / "0_1.ini"));
        ASSERT_TRUE(platform::replaceFile(folder / "0_1.ini.txt", body));
        load();
        queueAnew();
    }
    // As it is after a start of the server here, and due.
    void queueAnew() {
        ways = {};
        ways.applySettings(std::make_shared<const OutMailSettings>(settings));
        OutMailQueueEntry entry(*mail);
        entry.lastSendAttemptTime = 0;
        ways.add(std::move(entry));
    }
    void load() {
        mail = std::make_shared<QueuedMail>(folder.path());
        ASSERT_EQ(mail->load("0_1.ini"), QueuedMail::Loaded::yes);
        status = mail->getStatus();
    }
    // The next of its ways out; null when all have begun.
    std::shared_ptr<OutMailSend> start() {
        const auto next = ways.selectNext(platform::now(), true);
        if (!next || next->action != OutMailQueue::Action::start) return nullptr;
        const auto attempt = mail->beginAttempt(next->domains);
        ended.clear();
        auto job = std::make_shared<OutMailSend>(OutMailOrder{.systems = systems,
                                                              .settings = next->settings,
                                                              .heloName = heloName,
                                                              .log = Logging(log, systems.messages),
                                                              .failureLog = Logging(failureLog, systems.messages),
                                                              .mail = mail,
                                                              .recipients = attempt.recipients,
                                                              .isRepeated = attempt.isRepeated,
                                                              .mostTogether = attempt.mostTogether,
                                                              .ended = [this] { ended.set(); }},
                                                 server.port(), timeout);
        EXPECT_TRUE(job->start());
        return job;
    }
    void finish(OutMailSend& job) {
        EXPECT_TRUE(ended.wait(std::chrono::minutes(1)));
        EXPECT_TRUE(job.stop(std::chrono::minutes(1)));
        status = mail->getStatus();
    }
    // One attempt for these recipients; what came of it is in `status`.
    void deliver(const Addresses& recipients) {
        queue(recipients);
        while (const auto job = start()) finish(*job);
    }

    std::vector<std::string> waiting() const {
        std::vector<std::string> all;
        for (const auto& one : status.notSentTo)
            all.push_back(one.address.getAddress() + ": " + one.outcome.text.str());
        return all;
    }
    std::string reasonOf(std::size_t i) const {
        return i < status.notSentTo.size() ? status.notSentTo[i].outcome.text.str() : "";
    }
    std::string takeLog() {
        const auto text = platform::readFile(folder / "log.txt").value_or("");
        log.flush();
        return text;
    }
    std::string failures() { return platform::readFile(folder / "failures.txt").value_or(""); }
    static std::string talkOf(SMTPTestServer& from) {  // the words alone
        std::string out;
        for (const auto& line : from.takeCommands())
            out +=
                (out.empty() ? "" : "|") + line.substr(0, line.starts_with('(') ? line.find(')') + 1 : line.find(' '));
        return out;
    }

    TestFolder folder;
    TestSystems systems;
    LogFile log, failureLog;
    SMTPTestServer server;
    OutMailSettings settings;
    OutMailQueue ways;
    std::string heloName = "mail.sender.example";
    std::string_view sender = "me@sender.example", broughtBy;
    std::chrono::milliseconds timeout = OutMailSend::defaultTimeout;
    QueuedMailPtr mail;
    OutMailStatus status;
    platform::WakeUp ended;
};

TEST_F(OutMailSendTest, HandsAMessageOver) {
    queue({"a@one.example", "b@two.example"},
          ".\r\n.hidden\r\nbare\n.\nMAIL FROM:<x@y>\r\n\r.\rRSET\r\n\r\nlast line without end");
    finish(*start());
    EXPECT_THAT(waiting(), IsEmpty());
    EXPECT_EQ(status.sentTo.size(), 2u);
    EXPECT_THAT(server.takeCommands(),
                ElementsAre("(connection) 127.0.0.1", "EHLO mail.sender.example", "MAIL FROM:<me@sender.example>",
                            "RCPT TO:<a@one.example>", "RCPT TO:<b@two.example>", "DATA", "QUIT"));
    // No line of it is an end elsewhere.
    EXPECT_THAT(server.takeMails(), ElementsAre("..\r\n..hidden\r\nbare\r\n..\r\nMAIL FROM:<x@y>\r\n . RSET\r\n\r\n"
                                                "last line without end\r\n"));
    EXPECT_THAT(takeLog(),
                HasSubstr("Success: Action=[SMTP Transfer], Details=[Domain=<any>, Host=127.0.0.1:" +
                          std::to_string(server.port()) +
                          ", IP=127.0.0.1: Transaction completed, sent to 2 of 2 recipients successfully.]"));
    EXPECT_EQ(failures(), "");

    heloName.clear();
    deliver({"a@one.example"});
    EXPECT_EQ(server.takeCommands()[1], "EHLO [127.0.0.1]");
}

TEST_F(OutMailSendTest, JudgesRepliesByTheirCodes) {
    using Replies = std::vector<std::string>;
    struct Case {
        std::string_view to;
        Replies replies;
        std::string_view talk, reason;
        bool isReported;  // in the failures log
    };
    const std::string_view usual = "(connection)|EHLO|MAIL|RCPT|DATA|QUIT",
                           closed = "Connection to the destination SMTP was closed.";
    const Case cases[] = {
        {"EHLO", {"502 what?"}, "(connection)|EHLO|HELO|MAIL|RCPT|DATA|QUIT", "", false},
        {"RCPT", {"251 I shall pass it on: 450 says hello"}, usual, "", false},
        {"QUIT", {"!"}, usual, "", false},
        {"(connection)", {"554 go away"}, "(connection)", "Rejected with: 554 go away", true},
        {"(connection)", {"2x0 hello"}, "(connection)", "Illegal response received from the destination SMTP.", true},
        {"(connection)", {"22"}, "(connection)", "Illegal response received from the destination SMTP.", true},
        {"MAIL", {"452-full\r\n452 come again"}, "(connection)|EHLO|MAIL", "Rejected with: 452 come again", false},
        {"RCPT", {"550 nobody: 4 times"}, "(connection)|EHLO|MAIL|RCPT", "Rejected with: 550 nobody: 4 times", true},
        {"RCPT", {"450 busy"}, "(connection)|EHLO|MAIL|RCPT", "Rejected with: 450 busy", false},
        {"RCPT", {"!"}, "(connection)|EHLO|MAIL|RCPT", closed, true},
        {"DATA", {"250 fine"}, "(connection)|EHLO|MAIL|RCPT|DATA", "Rejected with: 250 fine", true},
        {"DATA", {"554 no"}, "(connection)|EHLO|MAIL|RCPT|DATA", "Rejected with: 554 no", true},
        {".", {"451 later"}, "(connection)|EHLO|MAIL|RCPT|DATA", "Rejected with: 451 later", false},
        {".", {"!"}, "(connection)|EHLO|MAIL|RCPT|DATA", closed, true},
    };
    for (const auto& [to, replies, talk, reason, isReported] : cases) {
        SCOPED_TRACE(std::string(to) + " " + replies[0]);
        const std::size_t reported = failures().size();
        server.answer(to, replies);
        deliver({"a@one.example"});
        EXPECT_EQ(talkOf(server), talk);
        EXPECT_EQ(reasonOf(0), reason);
        EXPECT_EQ(failures().size() > reported, isReported);
        server.reset();
    }
}

TEST_F(OutMailSendTest, SplitsManyRecipientsAndSavesWhatIsDone) {
    settings.maxRcptPerTransaction = 2;
    server.answer("RCPT TO:<b@", {"550 nobody"});
    server.answer(".", {"250 OK", "250 OK", "!"});
    deliver({"a@one.example", "b@one.example", "c@one.example", "d@one.example", "e@one.example", "f@one.example"});
    EXPECT_EQ(talkOf(server),
              "(connection)|EHLO|MAIL|RCPT|RCPT|RCPT|DATA|RSET|MAIL|RCPT|RCPT|DATA|RSET|MAIL|RCPT|DATA");
    const auto left = ElementsAre("b@one.example: Rejected with: 550 nobody",
                                  "f@one.example: Connection to the destination SMTP was closed.");
    EXPECT_THAT(waiting(), left);
    EXPECT_THAT(takeLog(), AllOf(HasSubstr("sent to 2 of 6 recipients"), Not(HasSubstr("sent to 1 of 6"))));
    // A power cut now would not repeat anything.
    load();
    EXPECT_EQ(status.sentTo.size(), 4u);
}

// Many servers refuse a mail without a sender, such as a list's, that names several. What is said of one of them holds
// for nobody else then.
TEST_F(OutMailSendTest, MailWithoutASenderGoesToOneAfterTheOther) {
    sender = "";
    server.answer("RCPT TO:<b@", {"550 nobody"});
    server.answer("DATA", {"354 go on", "354 go on", "450 come again", "354 go on"});
    server.answer(".", {"250 OK", "554 not for me", "250 OK"});
    deliver({"a@one.example", "b@one.example", "c@one.example", "d@one.example", "e@one.example"});
    EXPECT_EQ(talkOf(server),
              "(connection)|EHLO|MAIL|RCPT|DATA|RSET|MAIL|RCPT|RCPT|DATA|RSET|MAIL|RCPT|DATA|RSET|MAIL|RCPT|DATA|QUIT");
    EXPECT_THAT(waiting(),
                ElementsAre("b@one.example: Rejected with: 550 nobody", "c@one.example: Rejected with: 554 not for me",
                            "d@one.example: Rejected with: 450 come again"));

    // A text that is too large is so for all of them.
    server.reset();
    server.answer(".", {"552 5.3.4 too large"});
    deliver({"a@one.example", "b@one.example"});
    EXPECT_EQ(talkOf(server), "(connection)|EHLO|MAIL|RCPT|DATA");
    EXPECT_TRUE(status.notSentTo[0].outcome.isRefusedForGood() && status.notSentTo[1].outcome.isRefusedForGood());
    // Or for one mailbox alone.
    server.reset();
    server.answer(".", {"552 5.2.3 too large for a", "250 OK"});
    deliver({"a@one.example", "b@one.example"});
    EXPECT_THAT(waiting(), ElementsAre("a@one.example: Rejected with: 552 5.2.3 too large for a"));
}

// Providers end the conversation at one recipient too many, with a word or without.
TEST_F(OutMailSendTest, WhoeverWasTakenHasTheMailBeforeTheServerHangsUpAgain) {
    for (const std::string hangsUp : {"421 too many!", "!"}) {
        SCOPED_TRACE(hangsUp);
        server.answer("RCPT", {"250 OK", "250 OK", "250 OK", hangsUp, "250 OK", "250 OK", hangsUp, "250 OK"});
        deliver({"a@one.example", "b@one.example", "c@one.example", "d@one.example", "e@one.example"});
        EXPECT_EQ(talkOf(server),
                  "(connection)|EHLO|MAIL|RCPT|RCPT|RCPT|RCPT|(connection)|EHLO|MAIL|RCPT|RCPT|RCPT|"
                  "(connection)|EHLO|MAIL|RCPT|DATA|RSET|MAIL|RCPT|DATA|RSET|MAIL|RCPT|DATA|RSET|MAIL|RCPT|DATA|"
                  "RSET|MAIL|RCPT|DATA|QUIT");
        EXPECT_THAT(waiting(), IsEmpty());

        // It will not have them back at once, and the server here is started anew meanwhile.
        server.reset();
        server.answer("(connection)", {"220 hello", "421 later!", "220 hello"});
        server.answer("RCPT", {"250 OK", "250 OK", hangsUp, "250 OK"});
        deliver({"a@one.example", "b@one.example", "c@one.example"});
        EXPECT_EQ(status.notSentTo.size(), 3u);
        ASSERT_TRUE(mail->save());
        load();
        queueAnew();
        server.takeCommands();
        finish(*start());
        EXPECT_EQ(talkOf(server), "(connection)|EHLO|MAIL|RCPT|RCPT|DATA|RSET|MAIL|RCPT|DATA|QUIT");
        EXPECT_THAT(waiting(), IsEmpty());
        server.reset();
    }
    // It may be about one of them, whoever else is there.
    server.answer("RCPT TO:<a@", {"421 trouble!"});
    deliver({"a@one.example", "b@one.example", "c@one.example"});
    EXPECT_THAT(waiting(), ElementsAre("a@one.example: Rejected with: 421 trouble"));
}

// Nor do those behind them wait for good when a server takes nobody before it hangs up.
TEST_F(OutMailSendTest, WhoeverMakesAServerHangUpComesLastTheNextTime) {
    for (const char* address : {"a", "b", "c"})
        server.answer("RCPT TO:<" + std::string(address) + "@", {"421 trouble!"});
    queue({"a@one.example", "b@one.example", "c@one.example", "d@one.example", "e@one.example"});
    std::vector<std::size_t> left;
    for (int tries = 0; tries < 2; ++tries) {
        ASSERT_TRUE(mail->save());
        load();
        queueAnew();
        finish(*start());
        left.push_back(status.notSentTo.size());
    }
    EXPECT_THAT(left, ElementsAre(5, 3));
}

// A mailbox without room can spoil the mail for all, and some servers find only then that there are too many.
TEST_F(OutMailSendTest, WhoeverIsNotTheReasonHasTheMailAfterSomeTries) {
    for (const std::string fails : {"452 no room", "421 later!", "!"}) {
        SCOPED_TRACE(fails);
        server.answer(".", {fails, fails, "250 OK", fails, "250 OK", "250 OK", "250 OK", fails});
        queue({"a@one.example", "b@one.example", "c@one.example", "d@one.example", "e@one.example"});
        std::vector<std::size_t> left;
        for (int tries = 0; tries < 3; ++tries) {
            queueAnew();
            finish(*start());
            left.push_back(status.notSentTo.size());
        }
        EXPECT_THAT(left, ElementsAre(5, 5, 1));
        server.reset();
    }
}

TEST_F(OutMailSendTest, NeverCompletesAMailThatCannotBeRead) {
    for (const bool isMissing : {false, true}) {
        queue({"a@one.example"}, "x");
        if (isMissing)
            ASSERT_TRUE(platform::removeFile(folder / "0_1.ini.txt"));
        else
            ASSERT_TRUE(platform::replaceFile(folder / "0_1.ini.txt", ""));
        finish(*start());
        EXPECT_EQ(reasonOf(0), "Email data transfer failed.");
        EXPECT_THAT(server.takeMails(), IsEmpty());
    }
}

TEST_F(OutMailSendTest, EndsAtOnceWhenItIsStopped) {
    server.answer("MAIL", {""});  // says nothing more
    queue({"a@one.example"});
    const auto job = start();
    while (server.takeCommands().size() < 1) std::this_thread::yield();
    job->requestCancel();
    finish(*job);
    EXPECT_EQ(status.notSentTo.size(), 1u);
}

TEST_F(OutMailSendTest, LogsInAtTheRelay) {
    settings.route.useRelaySmtpAuth = true;
    settings.route.relayUser = "user";
    settings.route.relayPass.text = "pass";
    const std::string_view refused = "SMTP Auth login details were not accepted by the destination SMTP.";
    struct Case {
        std::vector<std::pair<std::string_view, std::vector<std::string>>> answers;
        std::vector<std::string> said;  // after EHLO, up to MAIL
        std::string_view reason;
    };
    const Case cases[] = {
        {{}, {"AUTH PLAIN", "AHVzZXIAcGFzcw=="}, ""},
        {{{"AUTH PLAIN", {"504 no"}}, {"(credentials)", {"334 password?", "235 hello"}}},
         {"AUTH PLAIN", "AUTH LOGIN", "dXNlcg==", "cGFzcw=="},
         ""},
        {{{"(credentials)", {"535 wrong"}}}, {"AUTH PLAIN", "AHVzZXIAcGFzcw=="}, refused},
        {{{"AUTH", {"504 no"}}},
         {"AUTH PLAIN", "AUTH LOGIN"},
         "SMTP Authentication is not supported by the destination SMTP."},
        {{{"EHLO", {"502 what?"}}},
         {},
         "ESMTP (required for SMTP Authentication) is not supported by the destination SMTP."},
    };
    for (const auto& [answers, said, reason] : cases) {
        for (const auto& [to, replies] : answers) server.answer(to, replies);
        deliver({"a@one.example"});
        EXPECT_EQ(reasonOf(0), reason);
        auto heard = server.takeCommands();
        heard.erase(heard.begin(), heard.begin() + 2);
        heard.resize(std::min(heard.size(), said.size()));
        EXPECT_EQ(heard, said);
        server.reset();
    }
    const std::string text = takeLog();
    EXPECT_THAT(text, AllOf(HasSubstr("***"), Not(HasSubstr("AHVzZXIAcGFzcw==")), Not(HasSubstr("cGFzcw=="))));
}

TEST_F(OutMailSendTest, ProtectsTheConversationAsTheRouteAsks) {
    const SSLCertificateControl::Subject subject{"localhost", "", "", "", "", "", ""};
    ASSERT_EQ(SSLCertificateControl::createKeyAndCertificate("own", folder.path(), subject, 30, 2048), "");
    const std::string_view fails = "Unable to start SSL or TLS with the destination SMTP.";
    enum TLS { refused, broken, works, fromTheStart };
    struct Case {
        TLS offered;
        bool isRequired, usesAuth;
        std::string_view talk, reason;
    };
    const Case cases[] = {
        {works, false, false, "(connection)|EHLO|STARTTLS|(TLS)|EHLO|MAIL|RCPT|DATA|QUIT", ""},
        {refused, false, false, "(connection)|EHLO|STARTTLS|MAIL|RCPT|DATA|QUIT", ""},
        {refused, true, false, "(connection)|EHLO|STARTTLS", fails},
        {refused, false, true, "(connection)|EHLO|STARTTLS", fails},  // no password in the clear
        {broken, false, false, "(connection)|EHLO|STARTTLS|(connection)|EHLO|MAIL|RCPT|DATA|QUIT", ""},
        {broken, true, false, "(connection)|EHLO|STARTTLS", fails},
        {broken, false, true, "(connection)|EHLO|STARTTLS", fails},
        {works, false, true, "(connection)|EHLO|STARTTLS|(TLS)|EHLO|AUTH|AHVzZXIAcGFzcw==|MAIL|RCPT|DATA|QUIT", ""},
        {fromTheStart, false, true, "(connection)|(TLS)|EHLO|AUTH|AHVzZXIAcGFzcw==|MAIL|RCPT|DATA|QUIT", ""},
    };
    settings.route.useSsl = true;
    settings.route.relayUser = "user";
    settings.route.relayPass.text = "pass";
    settings.route.implicitSslPort = server.port();
    for (const auto& [offered, isRequired, usesAuth, talk, reason] : cases) {
        SCOPED_TRACE(std::string(talk) + " " + std::to_string(offered));
        settings.route.requireSsl = isRequired;
        settings.route.useRelaySmtpAuth = usesAuth;
        settings.route.useImplicitSsl = offered == fromTheStart;
        const std::string name = offered >= works ? "own" : "missing";
        server.setCertificate(folder / (name + ".crt"), folder / (name + ".key"), offered == fromTheStart);
        if (offered == refused) server.answer("STARTTLS", {"454 not now"});
        deliver({"a@one.example"});
        EXPECT_EQ(talkOf(server), talk);
        EXPECT_EQ(reasonOf(0), reason);
        server.reset();
    }
    // A relay that must be protected must also be the one that the settings name.
    settings.route.requireSsl = true;
    settings.route.useImplicitSsl = false;
    server.setCertificate(folder / "own.crt", folder / "own.key");
    for (const auto& [host, isTrusted] :
         {std::pair("localhost", false), std::pair("localhost", true), std::pair("127.0.0.1", true)}) {
        settings.route.relayHost = host;
        if (isTrusted) ::setenv("SSL_CERT_FILE", platform::nativePath(folder / "own.crt").c_str(), 1);
        deliver({"a@one.example"});
        EXPECT_EQ(waiting().empty(), isTrusted && host == std::string_view("localhost")) << host;
    }
    ::unsetenv("SSL_CERT_FILE");
}

// --- Who is asked

class RouteTest : public OutMailSendTest {
protected:
    RouteTest() { settings.route.method.value = OutgoingRoute::toMXHosts; }

    DNSTestServer dns;
    NameServerInstead instead{dns.address()};
};

TEST_F(RouteTest, AsksTheServersOfADomainInTheirOrder) {
    SMTPTestServer second("127.0.0.2", server.port());
    dns.addMX("one.example", 20, "backup.one.example");
    dns.addMX("one.example", 10, "mx.one.example");
    dns.addAddress("mx.one.example", "127.0.0.1");
    dns.addAddress("backup.one.example", "127.0.0.2");
    server.answer("RCPT TO:<b@", {"550 nobody"});
    deliver({"a@one.example", "b@ONE.example"});
    EXPECT_THAT(waiting(), IsEmpty());
    EXPECT_EQ(server.takeMails().size(), 1u);
    EXPECT_THAT(second.takeCommands(), ElementsAre(_, _, _, "RCPT TO:<b@ONE.example>", "DATA", "QUIT"));

    settings.route.tryOnlyFirstMxHostThatConnects = true;
    deliver({"a@one.example", "b@one.example"});
    EXPECT_THAT(waiting(), ElementsAre("b@one.example: Rejected with: 550 nobody"));
    EXPECT_THAT(second.takeCommands(), IsEmpty());

    // What the second says in passing does not hide that the first has refused for good.
    settings.route.tryOnlyFirstMxHostThatConnects = false;
    second.answer("(connection)", {"421 busy"});
    deliver({"b@one.example"});
    EXPECT_THAT(waiting(), ElementsAre("b@one.example: Rejected with: 550 nobody"));
}

class TwoServersTest : public RouteTest {
protected:
    TwoServersTest() {
        dns.addMX("one.example", 10, "127.0.0.1");
        dns.addMX("one.example", 20, "127.0.0.2");
    }
    SMTPTestServer second{"127.0.0.2", server.port()};
};

// How an attempt ends for a recipient, whatever each of the two says wherever in the dialogue.
TEST_F(TwoServersTest, NobodyIsGivenUpWhoMayStillGetHisMail) {
    enum End { served, waits, refused };
    const auto ends = [&](SMTPTestServer& one, std::string_view at, std::string_view reply, SMTPTestServer& other,
                          std::string_view otherAt, std::string_view otherReply, End end) {
        SCOPED_TRACE(std::string(at) + " " + std::string(reply) + ", " + std::string(otherAt) + " " +
                     std::string(otherReply));
        const auto script = [](SMTPTestServer& host, std::string_view step, std::string_view says) {
            host.reset();
            host.answer(step, {std::string(says)});
            if (step == "EHLO") host.answer("HELO", {std::string(says)});
        };
        script(one, at, reply);
        script(other, otherAt, otherReply);
        timeout = std::chrono::milliseconds(reply.empty() || otherReply.empty() ? 200 : 60'000);
        deliver({"a@one.example"});
        EXPECT_EQ(status.isServed() ? served : status.hasRefused() ? refused : waits, end) << reasonOf(0);
    };
    const std::string_view busy = "451 not now", never = "550 never", silence = "", cut = "!";
    for (const std::string_view from : {"", "me@sender.example"})  // a list's post, or somebody's own
        for (const std::string_view step : {"(connection)", "EHLO", "MAIL", "RCPT", "DATA", "."})
            for (const std::string_view reply : {busy, never, silence, cut}) {
                sender = from;
                ends(server, step, reply, second, step, reply, reply == never ? refused : waits);
                if (reply == silence) continue;
                ends(server, step, reply, second, "QUIT", "221 bye!", served);
                ends(second, step, reply, server, "QUIT", "221 bye!", served);
            }
    const std::tuple<std::string_view, std::string_view, std::string_view, std::string_view, End> mixed[] = {
        {"(connection)", never, "(connection)", busy, waits},
        {"(connection)", never, "MAIL", busy, waits},
        {"(connection)", never, "(connection)", cut, waits},
        {"MAIL", never, "(connection)", silence, waits},
        {"(connection)", never, "RCPT", busy, waits},
        {"(connection)", never, ".", busy, waits},
        {"RCPT", never, "RCPT", busy, waits},
        {"RCPT", never, "(connection)", busy, refused},
        {"RCPT", never, "(connection)", silence, refused},
        {".", never, "MAIL", cut, refused},
    };
    for (const auto& [at, reply, otherAt, otherReply, end] : mixed) {
        ends(server, at, reply, second, otherAt, otherReply, end);
        ends(second, at, reply, server, otherAt, otherReply, end);
    }
}

// By a way that only a router knows. The mail must not come in again, nor go on to another backup that brings it back.
TEST_F(TwoServersTest, MailThatLeadsBackHereWaits) {
    SMTPTestServer third("127.0.0.3", server.port());
    dns.addMX("one.example", 30, "127.0.0.3");
    server.answer("(connection)", {"421 busy", "421 busy"});
    second.answer("(connection)", {"220 x ESMTP (" + systems.messages.getFullServerName() + ")"});
    second.answer("NOOP " + systems.selfQuestion, {"250 " + systems.selfAnswer, "250 OK"});
    deliver({"a@one.example"});
    EXPECT_THAT(waiting(), ElementsAre("a@one.example: Rejected with: 421 busy"));
    EXPECT_THAT(third.takeCommands(), IsEmpty());
    deliver({"a@one.example"});  // now it is another one of the same make
    EXPECT_THAT(waiting(), IsEmpty());
}

// Whatever way its mail goes.
TEST_F(TwoServersTest, ABackupGivesNothingBackToWhoeverBroughtIt) {
    TestAccounts company;
    company.domain("one.example", DomainMode::backup);
    company.load();
    systems.accounts = &company.accounts;
    enum Way { byMX, byOwnRoute, byGeneralRelay };
    for (const Way way : {byMX, byOwnRoute, byGeneralRelay}) {
        settings.route.method.value = way == byMX ? OutgoingRoute::toMXHosts : OutgoingRoute::toRelay;
        StaticRoute own;
        own.domain = "one.example";
        own.enabled = way == byOwnRoute;
        own.route = settings.route;
        settings.staticRoutes = {};
        ASSERT_TRUE(settings.staticRoutes.add(own));
        broughtBy = "127.0.0.1";
        deliver({"a@one.example"});
        EXPECT_THAT(waiting(), ElementsAre("a@one.example: The email would only come back to this server.")) << way;
        EXPECT_THAT(server.takeCommands(), IsEmpty());
        broughtBy = {};
        deliver({"a@one.example"});
        EXPECT_THAT(waiting(), IsEmpty());
        server.reset();
    }
    EXPECT_THAT(second.takeCommands(), IsEmpty());
}

// Its address may be on a black list for a day.
TEST_F(TwoServersTest, ABackupKeepsTheMailWhileTheFirstServerRefusesItself) {
    TestAccounts company;
    company.domain("one.example", DomainMode::backup);
    company.load();
    systems.accounts = &company.accounts;
    const auto isKept = [&](std::string_view at, std::string_view reply) {
        for (SMTPTestServer* const host : {&server, &second}) {
            host->reset();
            host->answer(at, {std::string(reply)});
        }
        deliver({"a@one.example"});
        EXPECT_EQ(status.notSentTo.size(), 1u);
        return !status.hasRefused();
    };
    EXPECT_TRUE(isKept("(connection)", "554 listed"));
    EXPECT_TRUE(isKept("MAIL", "550 listed"));
    EXPECT_TRUE(isKept("RCPT", "554 5.7.1 listed"));
    EXPECT_TRUE(isKept("RCPT", "550 listed"));
    EXPECT_FALSE(isKept("RCPT", "550 5.1.1 nobody"));
    EXPECT_FALSE(isKept("RCPT TO:<a@", "550 nobody"));
}

TEST_F(TwoServersTest, SlowAndSmallServersGetTheMailPieceByPiece) {
    server.answer("RCPT", {"250 OK", "452 too many", "250 OK", "552 too many", "452 he has no room"});
    deliver({"a@one.example", "b@one.example", "c@one.example"});
    EXPECT_EQ(talkOf(server),
              "(connection)|EHLO|MAIL|RCPT|RCPT|DATA|RSET|MAIL|RCPT|RCPT|DATA|RSET|MAIL|RCPT|"
              "(connection)|EHLO|MAIL|RCPT");
    EXPECT_EQ(second.takeMails().size(), 1u);
    EXPECT_THAT(waiting(), IsEmpty());
}

TEST_F(TwoServersTest, WhatIsTooMuchForOneConnectionComesWithTheNext) {
    const std::vector<std::string> enough{"250 OK", "452 too many", "452 too many", "250 OK"};
    for (const auto& [command, replies] : {std::pair("RCPT", enough), {"MAIL", {"250 OK", "421 enough", "250 OK"}}}) {
        settings.maxRcptPerTransaction = 1;
        server.answer(command, replies);
        deliver({"a@one.example", "b@one.example", "c@one.example"});
        EXPECT_EQ(server.takeMails().size(), 3u) << command;
        EXPECT_THAT(waiting(), IsEmpty());
        server.reset();
    }
    EXPECT_THAT(second.takeCommands(), IsEmpty());
}

TEST_F(TwoServersTest, AReplyThatNeverEndsCostsOneSession) {
    std::string endless;
    for (int i = 0; i < 1000; ++i) endless += "220-and more\r\n";
    server.answer("(connection)", {endless + "220 at last"});
    deliver({"a@one.example"});
    EXPECT_THAT(server.takeMails(), IsEmpty());
    EXPECT_EQ(second.takeMails().size(), 1u);

    // One that takes its time: each line comes within the time-out, the whole does not.
    TCPSocket slow, visitor;
    ASSERT_TRUE(slow.listenOn(server.port(), IPAddress("127.0.0.3")));
    dns.addMX("slow.example", 10, "127.0.0.3");
    dns.addMX("slow.example", 20, "127.0.0.2");
    timeout = std::chrono::seconds(2);
    queue({"a@slow.example"});
    const auto job = start();
    ASSERT_TRUE(waitUntil([&] { return slow.accept(visitor); }));
    while (visitor.send("220-wait\r\n") && !ended.wait(timeout / 4)) continue;
    finish(*job);
    EXPECT_EQ(second.takeMails().size(), 1u);
}

TEST_F(RouteTest, LooksFurtherOnlyWhereADomainHasNoServers) {
    const std::string dead = "127.0.0.1:1";
    const std::string_view noMX = "Unable to obtain any valid MX records for the domain.";
    enum Options { none = 0, tryDomain = 1, tryParent = 2, givenDead = 4, tryDetected = 8, givenAlive = 16 };
    struct Case {
        std::string_view recipient;
        int options;
        std::string_view reason;
    };
    const Case cases[] = {
        {"x@plain1.example", none, noMX},
        {"x@plain2.example", tryDomain, ""},
        {"x@plain3.example", tryDomain | givenDead, noMX},  // it may have servers: mail must not go astray
        {"x@plain4.example", tryDomain | givenDead | tryDetected, ""},
        {"x@plain5.example", tryDomain | givenAlive, ""},
        {"x@a.b.parent.example", none, noMX},
        {"x@c.d.parent.example", tryParent, ""},
        {"x@[127.0.0.1]", tryDomain, ""},
        {"nobody", none, "The domain is invalid."},
    };
    for (int i = 1; i <= 5; ++i) dns.addAddress("plain" + std::to_string(i) + ".example", "127.0.0.1");
    dns.addMX("d.parent.example", 10, "plain1.example");
    for (const auto& [recipient, options, reason] : cases) {
        OutgoingRoute& route = settings.route;
        route.tryDomainIfNoMxFound = options & tryDomain;
        route.tryParentDomainIfNoMxFound = options & tryParent;
        route.tryAutoDetectIfGivenDnsFail = options & tryDetected;
        route.useDns = options & (givenDead | givenAlive);
        route.dns = ExtensionList(options & givenAlive ? dead + ";" + dns.address() : dead);
        deliver({recipient});
        EXPECT_EQ(reasonOf(0), reason) << recipient;
        EXPECT_EQ(server.takeMails().size(), reason.empty() ? 1u : 0u) << recipient;
    }
}

TEST_F(RouteTest, GivesUpDomainsThatDoNotExistOrTakeNoMail) {
    settings.route.tryDomainIfNoMxFound = true;
    dns.addMX("quiet.example", 0, "");
    dns.addEmpty("empty.example");
    dns.setCode("broken.example", 2);
    struct Case {
        std::string_view recipient;
        unsigned attempts;
        bool mayArrive;
    };
    for (const auto& [recipient, attempts, mayArrive] :
         {Case{"nobody", 1, false}, Case{"x@quiet.example", 1, false}, Case{"x@missing.example", 1, true},
          Case{"x@missing.example", 2, false}, Case{"x@empty.example", 2, true}, Case{"x@broken.example", 2, true}}) {
        queue({recipient}, "Subject: hello\r\n\r\n", attempts - 1);
        finish(*start());
        EXPECT_NE(status.hasRefused(), mayArrive) << recipient << " " << attempts;
        EXPECT_NE(reasonOf(0).starts_with("The domain "), mayArrive) << recipient;
    }
}

TEST_F(RouteTest, GivesDomainsAndSendersWaysOfTheirOwn) {
    SMTPTestServer second("127.0.0.2", server.port());
    dns.addMX("own.example", 10, "mx.own.example");
    dns.addAddress("mx.own.example", "127.0.0.2");
    StaticRoute own, off;
    own.domain = "own.example";
    off.domain = "off.example";
    off.enabled = false;
    ASSERT_TRUE(settings.staticRoutes.add(own) && settings.staticRoutes.add(off));
    ASSERT_TRUE(settings.localIps.add({"SENDER.example", "127.0.0.7"}));
    settings.useDefaultLocalIp = true;
    settings.defaultLocalIp = "127.0.0.8";
    settings.route.method.value = OutgoingRoute::toRelay;
    deliver({"a@one.example", "b@Own.example", "c@off.example"});
    EXPECT_THAT(waiting(), IsEmpty());
    EXPECT_THAT(second.takeCommands(), ElementsAre("(connection) 127.0.0.7", _, _, "RCPT TO:<b@Own.example>", _, _));
    EXPECT_THAT(server.takeCommands(), ElementsAre("(connection) 127.0.0.8", _, _, "RCPT TO:<a@one.example>",
                                                   "RCPT TO:<c@off.example>", _, _));

    SMTPTestServer sixth("::1", server.port());
    settings.route.relayHost = "::1";
    deliver({"a@one.example"});
    EXPECT_THAT(sixth.takeCommands(), testing::Contains("(connection) ::1"));

    settings.route.relayHost = "127.0.0.1";
    settings.defaultLocalIp = "192.0.2.1";
    deliver({"a@one.example"});
    EXPECT_EQ(reasonOf(0), "Unable to connect to the destination SMTP due to a server IP binding error.");
    settings.useDefaultLocalIp = false;
    systems.set([](MailServerSettings& s) {
        s.useBindIPs = true;
        s.bindIPs = ExtensionList("::1;127.0.0.9");
    });
    deliver({"a@one.example"});
    EXPECT_THAT(server.takeCommands(), testing::Contains("(connection) 127.0.0.9"));
    const std::pair<std::string, std::string_view> hosts[] = {
        {"", "The email servers relay settings are invalid."},
        {"nowhere.example", "Unable to connect to the destination SMTP."},
        {"127.0.0.3", "Unable to connect to the destination SMTP."}};
    for (const auto& [host, reason] : hosts) {
        settings.route.relayHost = host;
        deliver({"a@one.example"});
        EXPECT_EQ(reasonOf(0), reason) << host;
    }
    EXPECT_THAT(takeLog(), HasSubstr("Failed: Action=[Relay Connect], Details=[127.0.0.3:"));
}

}  // namespace
