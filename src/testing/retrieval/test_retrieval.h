#pragma once
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <vector>

#include "records/retrieval/pop3_retr_user.h"
#include "retrieval/pop3_retr.h"
#include "testing/accounts/test_accounts.h"
#include "testing/message/kept_mails.h"
#include "testing/net/pop3_test_server.h"
#include "testing/test_waiting.h"
namespace ovx {

// For tests: what retrievals know of the SMTP service.
struct TestSpamService : SettingsOwner<SMTPSettings>, SpamScoring {
    const SettingsStoreIni<SMTPSettings>& settings() const override { return store; }
    void applySettings(SMTPSettings record) override { store.set(std::move(record)); }
    BayesianCheck checkBayesian(const EmailAddress&, Email&) override { return bayes; }
    void learnFrom(Email&) override { ++learned; }
    SettingsStoreIni<SMTPSettings> store;
    BayesianCheck bayes;
    std::atomic<int> learned = 0;  // so many messages
};

// For tests: the retrieval service with a remote mailbox, for the users "ann" and "bob" of the domain "example.com".
class TestRetrieval : public ::testing::Test, public TestAccounts {
protected:
    TestRetrieval() {
        domain("example.com");
        user("ann", "example.com");
        user("bob", "example.com");
        load();
        for (const char* name : {"logs", "pop3retr"}) (void)platform::makeFolder(emails.folder() / name);
        service.setBaseFolder(emails.folder().path());
        service.applyLogSettings(0, 50000, LogFile::Level::normal, 0);
        settings.enabled = true;
        settings.maxTriggersPerDayPerIP = settings.maxTriggersPerDay;
        mailbox.host = "127.0.0.1";
        mailbox.port = remote.port();
        mailbox.user = "far";
        mailbox.password = "away";
    }

    void apply() {
        service.applySettings(settings);
        ASSERT_TRUE(service.init());
    }
    Status trigger(const std::vector<POP3RetrConnection>& all, std::string_view client = "10.0.0.1") {
        POP3RetrUser list;
        for (const POP3RetrConnection& one : all) EXPECT_TRUE(list.addConnection(one));
        return service.triggerUserRetrievals(IPAddress(client), EmailAddress("ann@example.com"), list);
    }
    void awaitEnd() {
        ASSERT_TRUE(waitUntil([&] { return service.queuedCount() == 0; }));
    }
    // One whole session for Ann, or for a domain. Each answers what it has logged.
    std::string fetch() {
        apply();
        EXPECT_TRUE(trigger({mailbox}));
        awaitEnd();
        return takeLog();
    }
    std::string fetch(POP3RetrAuto retrieval) {
        apply();
        retrieval.connection = mailbox;
        EXPECT_TRUE(service.triggerAutomaticRetrieval(retrieval));
        awaitEnd();
        return takeLog();
    }

    // Messages whose subject is their id.
    void offer(const std::vector<std::string>& ids) {
        for (const std::string& id : ids) remote.add(id, "Subject: " + id + "\r\n\r\nHello\r\n");
    }
    std::vector<std::string> takeSubjects() {
        std::vector<std::string> all;
        for (const auto& kept : mails.take()) all.push_back(kept.mail->getReader().getDecodedSubject());
        return all;
    }
    std::string takeLog() {
        const std::string all = platform::readFile(emails.folder() / "logs\\pop3retr_0.txt").value_or("");
        return all.substr(std::exchange(logTaken_, all.size()));
    }

    POP3TestServer remote;
    POP3RetrConnection mailbox;
    POP3RetrSettings settings;
    KeptMails mails;
    TestSpamService spam;
    POP3Retr service{systems, mails, spam, spam};

private:
    std::size_t logTaken_ = 0;
};

}  // namespace ovx
