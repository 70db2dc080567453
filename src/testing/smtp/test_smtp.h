#pragma once
#include <map>

#include "smtp/smtp.h"
#include "testing/accounts/test_service.h"
#include "testing/message/kept_mails.h"
#include "testing/net/dialogue.h"
namespace ovx {

using SMTPDialogue = Dialogue;

// For tests: the first server of every domain that is backed up.
struct TestFirstServer : RecipientInquiry {
    std::map<std::string, std::string> refusals;
    std::optional<std::string> findRefusal(const EmailAddress&, const EmailAddress& recipient, const Logging&,
                                           const platform::WakeUp&) override {
        const auto found = refusals.find(recipient.getAddress());
        return found == refusals.end() ? std::nullopt : std::optional(found->second);
    }
};

struct TestSMTPParts {
    KeptMails mails;
    TestFirstServer firstServer;
};

// For tests: the SMTP service; "admin" has a mailbox too.
class TestSMTP : public TestSMTPParts, public TestService<SMTP> {
public:
    TestSMTP() : TestService(mails, firstServer) {
        user("admin", "example.com");
        load();
    }
    SMTP& smtp = service;
};

}  // namespace ovx
