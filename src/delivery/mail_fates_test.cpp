#include <gtest/gtest.h>

#include "accounts/lists/mailing_list.h"
#include "core/text/strings.h"
#include "records/store/redirection.h"
#include "testing/delivery/test_delivery.h"

namespace ovx {
namespace {

// Whatever keeps somebody from his mail, and however it came and went on: in the end it is in a mailbox, on its way, or
// its sender knows.
class MailFates : public ::testing::Test, protected TestDelivery {
protected:
    struct Weather {
        const char* name;
        const char* reply = "";  // of all other servers
        bool isOutgoingOff = false;
    };
    struct Sender {
        const char* address;
        bool isTrusted = false;
    };
    static constexpr const char* outside = "x@far.org";

    MailFates() {
        change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
        for (const char* name : {"keeps", "sends", "remote", "gone", "closed", "alone", "open", "chain"})
            user(name, "a.com");
        list("closed-list", "never in a subject", {"bob@a.com"});
        list("own-list", "", {"alone@a.com"});
        list("open-list", "", {outside});
        load();
        redirect("remote", outside);
        redirect("gone", "nobody@a.com");
        redirect("closed", "closed-list@a.com");
        redirect("alone", "own-list@a.com");
        redirect("open", "open-list@a.com");
        redirect("chain", "remote@a.com");
        start();
    }
    void list(const std::string& name, std::string_view trigger, std::initializer_list<std::string_view> members) {
        MailingList list;
        list.settings.enabled = true;
        list.settings.useOnlyMembersCanTrigger = list.settings.allowAutoAdd = false;
        list.settings.maxTriggersPerDay = 10'000;
        list.settings.name = name;
        list.settings.file = file(name + ".ini");
        list.settings.triggerText = trigger;
        for (const std::string_view member : members) ASSERT_TRUE(list.addAddress(EmailAddress(member)));
        ASSERT_TRUE(list.saveState());
        registry.putMailingList("a.com", list.settings);
    }
    void redirect(std::string_view from, std::string_view to) {
        Redirection redirection;
        redirection.enabled = true;
        ASSERT_TRUE(redirection.addAddress(EmailAddress(to)));
        ASSERT_TRUE((*accounts.openAccount("TEST", from, "a.com", false))->save(redirection));
    }

    void start() {
        sorter = std::make_unique<Sorter>(systems, outMail, filters, filters);
        sorter->setBaseFolder(config());
        returns = std::make_unique<OutMailReturns>(systems, *sorter, outMail);
        ASSERT_TRUE(outMail.init());
        ASSERT_TRUE(sorter->init());
        ASSERT_TRUE(returns->init());
    }
    void restart() {
        returns.reset();
        sorter.reset();
        outMail.deinit();
        start();
    }
    void later(int minutes) {
        clock.advance(std::chrono::minutes(minutes));
        (void)sorter->init();
        (void)outMail.init();
    }

    // Whatever leaves one of the two folders was put into the other one before.
    bool isQuiet() const { return listSpool().empty() && listQueue().empty() && listSpool().empty(); }
    // Where a message with this subject is, or a notice that quotes it.
    std::string find(const std::string& subject) {
        std::string places;
        const auto look = [&](const std::string& place, const std::string& text) {
            if (containsText(text, subject)) places += place + " ";
        };
        for (const User& one : registry.findDomain("a.com")->users)
            for (const std::string& text : inbox(one.name.str())) look(one.name.str(), text);
        for (const auto& delivery : nextHop.deliveries()) look(delivery.recipient, delivery.text);
        for (const std::string& name : listSpool())
            look("spool", platform::readFile(config() + "accepted\\" + name).value_or(""));
        for (const std::string& name : listQueue()) look("queue", platform::readFile(queueFile(name)).value_or(""));
        return places;
    }

    platform::ClockShift clock{std::chrono::milliseconds(0)};
    NoFilters filters;
    std::unique_ptr<Sorter> sorter;
    std::unique_ptr<OutMailReturns> returns;
};

TEST_F(MailFates, NoMailIsNowhere) {
    const Weather weathers[] = {{"fine"}, {"refused", "550 No"}, {"late", "450 Not now"}, {"off", "", true}};
    const Sender senders[] = {{"sends@a.com", true}, {"eve@other.org"}, {""}};
    for (const Weather& weather : weathers)
        for (const bool useNotices : {true, false})
            for (const bool restarts : {false, true}) {
                nextHop.answer(outside, weather.reply);
                changeOutMail([&](OutMailSettings& settings) {
                    settings.enabled = !weather.isOutgoingOff;
                    settings.useSendFailureMails = useNotices;
                });
                std::vector<std::string> subjects;
                for (const Sender& sender : senders)
                    for (const char* to : {"keeps", "remote", "gone", "closed", "alone", "open", "chain"}) {
                        const std::string subject = std::string("Subject ") + weather.name + (useNotices ? "+" : "-") +
                                                    (restarts ? "r" : "") + " " + sender.address + " to " + to + ";";
                        EmailPtr mail = makeMail({std::string(to) + "@a.com"}, sender.address, subject);
                        mail->setSenderTrusted(sender.isTrusted);
                        ASSERT_TRUE(sorter->addEmail("SMTP", false, std::move(mail)));
                        subjects.push_back(subject);
                    }
                if (restarts) restart();
                ASSERT_TRUE(waitUntil([&] { return later(10), isQuiet(); })) << weather.name;
                for (const std::string& subject : subjects) EXPECT_NE(find(subject), "") << subject;
            }
}

}  // namespace
}  // namespace ovx
