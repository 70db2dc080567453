// The process is killed while mail comes in: whoever was told that a message is accepted finds it afterwards.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <random>
#include <set>

#include "core/text/strings.h"
#include "testing/delivery/test_delivery.h"

namespace ovx {
namespace {

// Parts every mail: the first recipient has his own.
struct PartingFilters : NoFilters {
    FilterResult filterEmail(EmailPtr& mail, std::vector<EmailPtr>&, std::vector<EmailPtr>& parts) override {
        parts.push_back(mail->takeOut({true, false}));
        return parts[0] ? FilterResult::passed : (parts.clear(), FilterResult::notNow);
    }
};

class KilledServer : public ::testing::Test, protected TestDelivery {
protected:
    static constexpr unsigned mails = 1000, senders = 8;

    KilledServer() {
        change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
        changeOutMail([](OutMailSettings& settings) { settings.maxQueueSize = 2 * mails; });
        nextHop.writeTo(config() + "sink.txt");
        sorter.setBaseFolder(config());
    }
    void start() {
        (void)outMail.init();
        (void)sorter.init();
    }
    // Hands in the mails that nobody has yet and tells each that was accepted, until somebody ends the process.
    void acceptAndTell(const std::set<unsigned>& accepted, int pipe) {
        start();
        std::vector<std::thread> all;
        for (unsigned sender = 0; sender < senders; ++sender)
            all.emplace_back([&, sender] {
                for (unsigned number = sender; number < mails; number += senders) {
                    if (accepted.contains(number)) continue;
                    const std::string subject = "Number " + std::to_string(number) + ".";
                    if (sorter.addEmail("SMTP", number % 4 > 1,
                                        makeMail({number % 2 ? "ann@a.com" : "bob@a.com", "x@far.org"}, "", subject)))
                        (void)!::write(pipe, &number, sizeof number);
                }
            });
        for (std::thread& thread : all) thread.join();
        ::pause();
    }

    PartingFilters filters;
    Sorter sorter{systems, outMail, filters, filters};
};

unsigned count(const std::string& text, unsigned number) {
    const std::string subject = "Subject: Number " + std::to_string(number) + ".\r\n";
    unsigned found = 0;
    for (auto at = text.find(subject); at != text.npos; at = text.find(subject, at + 1)) ++found;
    return found;
}

TEST_F(KilledServer, LosesNothingThatItAccepted) {
    std::mt19937 random{std::random_device{}()};
    std::set<unsigned> accepted;
    unsigned kills = 0;
    while (accepted.size() < mails) {
        int ends[2];
        ASSERT_EQ(::pipe(ends), 0);
        const pid_t server = ::fork();
        ASSERT_GE(server, 0);
        if (server == 0) acceptAndTell(accepted, ends[1]);
        ::close(ends[1]);
        const std::size_t last = std::min<std::size_t>(mails, accepted.size() + 1 + random() % 400);
        unsigned number;
        while (accepted.size() < last && ::read(ends[0], &number, sizeof number) == sizeof number)
            accepted.insert(number);
        ::kill(server, SIGKILL);
        ::waitpid(server, nullptr, 0);
        while (::read(ends[0], &number, sizeof number) == sizeof number) accepted.insert(number);
        ::close(ends[0]);
        ++kills;
    }
    start();
    EXPECT_TRUE(waitUntil([&] { return listSpool().empty() && listQueue().empty(); }))
        << ::testing::PrintToString(listSpool()) << ::testing::PrintToString(listQueue()) << logOf("outmail");
    std::string local;
    for (const char* user : {"ann", "bob"})
        for (const std::string& text : inbox(user)) local += text;
    const std::string remote = platform::readFile(config() + "sink.txt").value_or("");
    EXPECT_FALSE(containsText(remote, "(no file)"));
    unsigned repeated = 0;
    for (unsigned i = 0; i < mails; ++i) {
        const unsigned here = count(local, i), there = count(remote, i);
        EXPECT_GE(here, 1u) << i;
        EXPECT_GE(there, 1u) << i;
        repeated += (here > 1) + (there > 1);
    }
    EXPECT_LE(repeated, kills * 2 * 120) << "more than was under way";
}

// Whoever has the mail does not get it again, but for those whom it was on its way to.
TEST_F(KilledServer, GoesOnWithAMailToManyWhereItWas) {
    constexpr std::size_t domains = 400, connections = 20;
    const EmailPtr mail = makeMail({});
    for (std::size_t i = 0; i < domains; ++i)
        (void)mail->addRecipient(EmailAddress("x@" + std::to_string(i) + ".org"), domains, false);
    ASSERT_EQ(outMail.addToQueue(*mail), OutMail::Queued::yes);
    const auto served = [&] {
        std::multiset<std::string> recipients;
        const std::string all = platform::readFile(config() + "sink.txt").value_or("");
        for (auto at = all.find("x@"); at != all.npos; at = all.find("\nx@", at), at += at != all.npos)
            recipients.insert(all.substr(at, all.find('\n', at) - at));
        return recipients;
    };
    constexpr std::size_t kills = 5;
    for (std::size_t i = 1; i <= kills; ++i) {
        const pid_t server = ::fork();
        ASSERT_GE(server, 0);
        if (server == 0) {
            (void)outMail.init();
            ::pause();
        }
        EXPECT_TRUE(waitUntil([&] { return served().size() >= i * domains / (kills + 1); }));
        ::kill(server, SIGKILL);
        ::waitpid(server, nullptr, 0);
    }
    (void)outMail.init();
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    const auto recipients = served();
    EXPECT_EQ(std::set<std::string>(recipients.begin(), recipients.end()).size(), domains);
    EXPECT_LE(recipients.size(), domains + kills * connections);
}

}  // namespace
}  // namespace ovx
