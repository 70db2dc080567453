#include "records/store/delivery_control.h"

#include <gmock/gmock.h>

#include "testing/test_folder.h"
#include "testing/test_records.h"
using namespace ovx;
using ::testing::ElementsAre;

namespace {

TEST(DeliveryControl, WritesItsFileAsItWasRead) {
    const std::string text =
        "{ autoresponses\n enabled=1\n subject=Away\n body=Back\\r\\nsoon\\\\\n bodyisfilepath=0\n bodyfilepath=\n"
        " usereplyto=1\n replyto=ann@example.com\n}\n"
        "{ redirection\n enabled=1\n stilldeliver=0\n cyclemode=1\n"
        " { redirections\n  -=a@example.com\n  -=B@example.com\n }\n}\n"
        "{ filter\n useflaggedasspam=1\n useflaggedasspamintodir=0\n flaggedasspamintodir=Junk E-mail\n"
        " useonlyifinaddressbook=0\n useonlyifinaddressbookintodir=1\n onlyifinaddressbookintodir=Junk E-mail\n"
        " useblocklist=1\n useblocklistintodir=1\n blocklistintodir=Spam\n"
        " { blocklist\n  -=*@bad.example\n  -=eve@example.com\n }\n"
        " { customfilters\n  { -\n   fromaddress=bob@\n   ifsubjectcontains=0\n   subjectcontains=\n"
        "   useintodir=1\n   intodir=Bob\n  }\n }\n}\n";
    EXPECT_EQ(textOf(recordFrom<DeliveryControl>(text)), text);
    EXPECT_EQ(recordFrom<DeliveryControl>("{ filter\n}\n"), DeliveryControl());
}

TEST(DeliveryControl, LimitsActOnlyWhenSomethingIsAdded) {
    std::string redirections, patterns;
    for (int i = 0; i < 300; ++i) {
        redirections += "-=r" + std::to_string(i) + "@example.com\n";
        patterns += "-=p" + std::to_string(i) + "\n";
    }
    auto read = recordFrom<DeliveryControl>("{ redirection\n{ redirections\n-=no address\n" + redirections +
                                            "}\n}\n{ filter\n{ blocklist\n-=a b\n" + patterns + "-=P1\n}\n}\n");
    EXPECT_EQ(read.redirection.addresses.size(), 300u);
    EXPECT_EQ(read.filter.blockList.size(), 300u);
    EXPECT_EQ(read.redirection.addAddress(EmailAddress("r1@example.com")).error(), MessageId::maxRedirectionsReached);
    EXPECT_EQ(read.filter.addBlockListAddress("p1").error(), MessageId::maxBlockAddressesReached);
    Group group;
    group.maxRedirectionEntries = group.maxBlockListEntries = 301;
    read.applyGroupLimits(group);
    EXPECT_TRUE(read.redirection.addAddress(EmailAddress("R1@example.com")));
    EXPECT_TRUE(read.filter.addBlockListAddress("P1"));
    EXPECT_EQ(read.redirection.addresses.size(), 300u);
    EXPECT_EQ(read.redirection.addresses.find("r1@example.com")->getAddress(), "R1@example.com");
    EXPECT_EQ(*read.filter.blockList.find("P1"), "p1");
}

TEST(AccountFilter, APatternLongerThanAnAddressBlocksNobodyAndCanBeDeleted) {
    const std::string pattern = std::string(300, '*');
    AccountFilter filter;
    EXPECT_EQ(filter.addBlockListAddress(pattern).error(), MessageId::invalidEmailAddressFormat);
    filter = recordFrom<DeliveryControl>("{ filter\n{ blocklist\n-=" + pattern + "\n}\n}\n").filter;
    EXPECT_FALSE(filter.blocks(EmailAddress("ann@example.org")));
    ASSERT_EQ(filter.blockList.size(), 1u);
    filter.removeBlockListAddress(*filter.blockList.begin());
    EXPECT_EQ(filter.blockList.size(), 0u);
}

std::string outcome(const AccountFilter& filter, const AccountFilter::Incoming& mail, const AddressBook* book) {
    const auto decision = filter.evaluate(mail, book);
    if (!decision) return "none";
    return (decision->junk ? "junk " : "") + (decision->deleteMessage ? "delete" : "-> " + decision->folder);
}

TEST(AccountFilter, TheFirstRuleThatMatchesDecides) {
    AccountFilter filter;
    AccountCustomFilter custom;
    ASSERT_TRUE(filter.addCustomFilter(custom));  // an empty text matches nothing
    custom.subjectContains = "INVOICE";
    custom.intoDir = "Money";
    ASSERT_TRUE(filter.addCustomFilter(custom));
    custom.ifSubjectContains = custom.useIntoDir = false;
    custom.fromAddress.setAddress("müller\" <");
    ASSERT_TRUE(filter.addCustomFilter(custom));
    filter.useFlaggedAsSpam = filter.useBlockList = filter.useOnlyIfInAddressBook = true;
    filter.useBlockListIntoDir = false;
    ASSERT_TRUE(filter.addBlockListAddress("*@Bad.example"));
    filter.onlyIfInAddressBookIntoDir = "Strangers";
    AddressBook book;
    AddressBookEntry ann;
    ann.commonName = "Ann";
    ann.setEmailAddress(EmailAddress("ann@example.com"));
    ASSERT_TRUE(book.addEntry(ann));

    const struct {
        AccountFilter::Incoming mail;
        const AddressBook* book;
        std::string expected;
    } cases[] = {
        {{EmailAddress("x@bad.example"), "Your invoice", true}, &book, "-> Money"},
        {{EmailAddress("x@bad.example", "Jo MÜLLER"), "Hi", true}, &book, "delete"},
        {{EmailAddress("x@bad.example"), "Hi", true}, &book, "junk -> Junk E-mail"},
        {{EmailAddress("x@bad.example"), "Hi"}, &book, "junk delete"},
        {{EmailAddress("x@good.example"), "Hi"}, &book, "junk -> Strangers"},
        {{EmailAddress(""), "Hi"}, &book, "junk -> Strangers"},
        {{EmailAddress(""), "Hi"}, nullptr, "none"},
        {{EmailAddress("ANN@example.com"), "Hi"}, &book, "none"},
    };
    for (const auto& c : cases) EXPECT_EQ(outcome(filter, c.mail, c.book), c.expected) << c.expected;
    EXPECT_EQ(filter.getCustomFilterText(1), "2 - If subject contains \"INVOICE\", place in \"Money\" directory.");
    EXPECT_EQ(filter.getCustomFilterText(2), "3 - If from contains \"müller\" <\", delete mail.");
}

TEST(AccountFilter, MovesFiltersRoundTheEnds) {
    AccountFilter filter;
    for (const char* text : {"1", "2", "3"}) {
        AccountCustomFilter custom;
        custom.subjectContains = text;
        ASSERT_TRUE(filter.addCustomFilter(custom));
    }
    const auto order = [&] {
        std::string all;
        for (const auto& custom : filter.customFilters) all += custom.subjectContains.str();
        return all;
    };
    EXPECT_EQ(filter.moveCustomFilterUp(0), 2u);
    EXPECT_EQ(order(), "231");
    EXPECT_EQ(filter.moveCustomFilterDown(2), 0u);
    EXPECT_EQ(filter.moveCustomFilterDown(0), 1u);
    EXPECT_EQ(order(), "213");
    filter.moveCustomFilterToTop(2);
    filter.moveCustomFilterToBottom(1);
    EXPECT_EQ(order(), "312");
}

TEST(DeliveryControl, NamesWhatIsWrong) {
    TestFolder folder;
    const std::pair<MessageId, void (*)(DeliveryControl&)> cases[] = {
        {MessageId::noRedirectionAddress, [](auto& d) { d.redirection.enabled = true; }},
        {MessageId::autoResponseBodyTooLarge, [](auto& d) { d.autoResponses.body = std::string(10241, 'x'); }},
        {MessageId::invalidAutoResponseSubject,
         [](auto& d) {
             d.autoResponses.enabled = true;
             d.autoResponses.subject = "a\r\nBcc: b";
         }},
        {MessageId::invalidAutoResponseReplyTo,
         [](auto& d) { d.autoResponses.enabled = d.autoResponses.useReplyTo = true; }},
        {MessageId::invalidSpamOptionDirectory,
         [](auto& d) {
             d.filter.useFlaggedAsSpam = true;
             d.filter.flaggedAsSpamIntoDir = "";
         }},
    };
    const auto firstError = [](const DeliveryControl& d) -> Status {
        for (const Status& status : {d.autoResponses.validate(), d.redirection.validate(), d.filter.validate()})
            if (!status) return status;
        return {};
    };
    EXPECT_TRUE(firstError({}));
    for (const auto& [error, spoil] : cases) {
        DeliveryControl delivery;
        spoil(delivery);
        const Status status = firstError(delivery);
        ASSERT_FALSE(status) << int(error);
        EXPECT_EQ(status.error(), error);
    }
    AutoResponses fromFile;
    fromFile.enabled = fromFile.bodyIsFilePath = true;
    fromFile.bodyFilePath = folder.path();  // a folder
    EXPECT_EQ(fromFile.validate().error(), MessageId::invalidAutoResponseFile);
}

}  // namespace
