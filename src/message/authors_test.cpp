#include "message/authors.h"

#include <gmock/gmock.h>

#include "testing/message/test_emails.h"
namespace ovx {
namespace {

TEST(Authors, AreAllWhomAnyProgramMayShow) {
    const TestEmails emails;
    struct Case {
        std::string_view header, authors;  // empty: nobody can say
    };
    const Case cases[] = {
        {"From: Ann <ann@a.com>", "ann@a.com"},
        {"From: \"Ann @ work\" <ann@a.com>", "ann@a.com"},
        {"From: =?utf-8?q?Ann_=40_work?= <ann@a.com>", "ann@a.com"},
        {"from : ann@a.com (Ann),\n bob@b.com", "ann@a.com bob@b.com"},
        {"From: All: ann@a.com, Bob <bob@b.com>;", "ann@a.com bob@b.com"},
        {"From: ann@a.com\nSubject: x\nFrom: bob@b.com", "ann@a.com bob@b.com"},
        {"From: \"bob@b.com\" <ann@a.com>", "bob@b.com ann@a.com"},
        {"From: =?utf-8?q?bob=40b.com?= <ann@a.com>", "ann@a.com bob@b.com"},
        {"From: <ann@a.com> bob@b.com", "ann@a.com bob@b.com"},
        {"From: ann@a.com, bob @ b.com", ""},
        {"From: ann@a.com, bob@b (x) .com", ""},
        {"From: ann@a.com, bob@b.com . uk", ""},
        {"From: Ann", ""},
        {"Subject: x", ""},
    };
    for (const auto& [header, authors] : cases) {
        const auto all = findAuthors(*TestEmails::make(std::string(header) + "\n\nHello"));
        std::string found;
        for (const EmailAddress& one : all ? *all : std::vector<EmailAddress>())
            found += (found.empty() ? "" : " ") + one.getAddress();
        EXPECT_EQ(found, authors) << header;
    }
}

}  // namespace
}  // namespace ovx
