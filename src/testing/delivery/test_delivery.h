#pragma once
#include <fstream>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "delivery/out_mail.h"
#include "delivery/out_mail_returns.h"
#include "delivery/sorter.h"
#include "testing/accounts/test_accounts.h"
#include "testing/test_waiting.h"
namespace ovx {

// Files of messages that the sorter has on their way; others in its folder wait for the next message.
inline std::vector<std::string> listAcceptedMails(const std::string& configurationRoot) {
    const std::string folder = configurationRoot + "accepted\\";
    std::vector<std::string> names;
    for (std::string& name : platform::listNames(folder).value_or(std::vector<std::string>())) {
        std::ifstream file(platform::nativePath(folder + name));  // takes no lock
        if (file.get() != '-') names.push_back(std::move(name));
    }
    return names;
}

// For tests: every mail passes.
struct NoFilters : EmailFiltering, EmailScanning {
    FilterResult filterEmail(EmailPtr&, std::vector<EmailPtr>&, std::vector<EmailPtr>&) override {
        return FilterResult::passed;
    }
    bool hasScanners() const override { return false; }
    FilterResult scanEmail(EmailPtr&, std::vector<EmailPtr>&, Circumstances) override { return FilterResult::passed; }
};

// For tests: all other servers in one. It takes every mail unless it is told otherwise.
class TestNextHop {
public:
    struct Delivery {
        std::string recipient, text;
    };
    static constexpr std::string_view silence = "(silence)";           // until the transfer is told to stop
    void answer(std::string_view recipient, std::string_view reply) {  // empty: takes it again
        const std::scoped_lock hold(lock_);
        replies_[std::string(recipient)] = reply;
    }
    // Each mail served is written to this file, for each recipient anew, which outlives a process that is killed.
    void writeTo(std::string_view path) { sink_ = path; }
    // Transfers hang in the middle, after the first recipient was served, until they are told to stop.
    void hang(bool on) {
        const std::scoped_lock hold(lock_);
        hangs_ = on;
    }
    std::vector<Delivery> deliveries() const {
        const std::scoped_lock hold(lock_);
        return deliveries_;
    }
    std::string recipients() const {  // in the order of their deliveries
        std::string all;
        for (const Delivery& one : deliveries()) all += one.recipient + " ";
        return all;
    }
    unsigned attempts() const {
        const std::scoped_lock hold(lock_);
        return attempts_;
    }

    MakeOutMailTransfer maker() {
        return [this](OutMailOrder order) { return std::make_shared<Transfer>(std::move(order), *this); };
    }

private:
    class Transfer : public OutMailTransfer {
    public:
        Transfer(OutMailOrder order, TestNextHop& hop) : OutMailTransfer(std::move(order)), hop_(hop) {}

    private:
        void deliver() override {
            const std::string text = platform::readFile(mail().getBodyPath()).value_or("(no file)");
            std::vector<EmailAddress> served;
            for (const EmailAddress& recipient : recipients()) {
                using Verdict = RecipientOutcome::Verdict;
                const std::string reply = hop_.take(recipient.getAddress(), text);
                if (reply == silence)
                    platform::waitForAny({&stopSignal()});
                else if (reply.empty())
                    served.push_back(recipient);
                else
                    mail().note(recipient, RecipientOutcome::rejected(
                                               reply[0] == '5' ? Verdict::refused : Verdict::postponed, reply));
                if (hop_.hangs()) {
                    platform::waitForAny({&stopSignal()});
                    break;
                }
            }
            noteServed(served);
            const std::scoped_lock hold(hop_.lock_);
            ++hop_.attempts_;
        }
        TestNextHop& hop_;
    };

    std::string take(const std::string& recipient, const std::string& text) {
        const std::scoped_lock hold(lock_);
        const auto reply = replies_.find(recipient);
        if (reply != replies_.end() && !reply->second.empty()) return reply->second;
        if (!sink_.empty())
            (void)platform::File(sink_, platform::File::Open::append)
                .write(recipient + "\n" + text.substr(0, 200) + "\n");
        deliveries_.push_back({recipient, text});
        return {};
    }
    bool hangs() const {
        const std::scoped_lock hold(lock_);
        return hangs_;
    }

    mutable std::mutex lock_;
    std::map<std::string, std::string> replies_;
    std::vector<Delivery> deliveries_;
    unsigned attempts_ = 0;
    bool hangs_ = false;
    std::string sink_;
};

// For tests: accounts "ann" and "bob" at "a.com", a way to other servers, and the folders of a server.
class TestDelivery : public TestAccounts {
public:
    TestDelivery() {
        for (const char* folder : {"config", "config\\logs"}) (void)platform::makeFolder(emails.folder() / folder);
        domain("a.com");
        user("ann", "a.com");
        user("bob", "a.com");
        load();
        outMail.setBaseFolder(config());
        changeOutMail([](OutMailSettings& settings) { settings.enabled = true; });
        outMail.applyLogSettings(0, 10'000, LogFile::Level::normal, 0);
    }
    std::string config() const { return emails.folder() / "config\\"; }
    std::string queueFile(std::string_view name) const { return config() + "outmail\\" + std::string(name); }
    std::vector<std::string> listQueue() const {
        return platform::listNames(config() + "outmail").value_or(std::vector<std::string>());
    }
    std::vector<std::string> listSpool() const { return listAcceptedMails(config()); }
    std::string logOf(std::string_view service) const {
        return platform::readFile(config() + "logs\\" + std::string(service) + "_0.txt").value_or("");
    }

    template <class Change>
    void changeOutMail(Change&& change) {
        OutMailSettings settings = *outMail.settings().get();
        change(settings);
        outMail.applySettings(std::move(settings));
    }

    // Of somebody who has logged in.
    static EmailPtr makeMail(std::initializer_list<std::string_view> recipients, std::string_view sender = "ann@a.com",
                             std::string_view subject = "Hello") {
        EmailPtr mail = TestEmails::make(
            "From: Ann <ann@a.com>\nMessage-ID: <1@a.com>\nSubject: " + std::string(subject) + "\n\nHow are you?",
            true);
        mail->setEnvelopeSender(EmailAddress(sender));
        for (const std::string_view recipient : recipients)
            (void)mail->addRecipient(EmailAddress(recipient), 1000, false);
        return mail;
    }
    std::vector<std::string> inbox(std::string_view user) {
        std::vector<std::string> texts;
        const auto account = accounts.openAccount("TEST", user, "a.com", false);
        if (!account) return texts;
        const auto listing = (*account)->viewDirectory("TEST", "Inbox");
        for (std::size_t i = 0; listing && i < listing->getCount(); ++i)
            texts.push_back(platform::readFile(listing->getMail(i).getPath()).value_or("(no file)"));
        return texts;
    }

    TestNextHop nextHop;
    OutMail outMail{systems, nextHop.maker()};
};

}  // namespace ovx
