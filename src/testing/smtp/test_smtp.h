#pragma once
#include "smtp/smtp.h"
#include "testing/accounts/test_service.h"
#include "testing/message/kept_mails.h"
#include "testing/net/dialogue.h"
namespace ovx {

using SMTPDialogue = Dialogue;

struct TestSMTPParts {
    KeptMails mails;
};

// For tests: the SMTP service; "admin" has a mailbox too.
class TestSMTP : public TestSMTPParts, public TestService<SMTP> {
public:
    TestSMTP() : TestService(mails) {
        user("admin", "example.com");
        load();
    }
    SMTP& smtp = service;
};

}  // namespace ovx
