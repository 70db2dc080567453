#include "records/retrieval/pop3_retr_settings.h"

#include <gmock/gmock.h>

#include "testing/test_records.h"
using namespace ovx;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

namespace {

POP3RetrAuto retrievalFrom(std::string_view host) {
    POP3RetrAuto retrieval;
    retrieval.connection.host = host;
    retrieval.connection.password = "secret";
    EXPECT_TRUE(retrieval.addForAddress(EmailAddress("ann@example.com")));
    return retrieval;
}

TEST(POP3RetrSettings, ComeBackFromTheirFile) {
    POP3RetrSettings settings;
    settings.useDkimForUsers = true;
    POP3RetrAuto& retrieval = settings.retrievals.emplace_back(retrievalFrom("pop.example.org"));
    ASSERT_TRUE(retrieval.addForAddress(EmailAddress("Aaron@example.com")));
    ASSERT_TRUE(retrieval.addHeaderDomain({"example.org", true, "example.com"}));
    retrieval.checkHeaders.clear();
    const std::string text = textOf(settings, true);
    EXPECT_THAT(text, HasSubstr("-=Aaron@example.com"));
    EXPECT_THAT(text, ::testing::Not(HasSubstr("secret")));
    EXPECT_EQ(recordFrom<POP3RetrSettings>(text), settings);

    EXPECT_TRUE(recordFrom<POP3RetrAuto>("useonlydelivertoexistantusers=1").useOnlyDeliverToExistentUsers);
    EXPECT_FALSE(recordFrom<POP3RetrAuto>("useonlydelivertoexistentusers=0\nuseonlydelivertoexistantusers=1")
                     .useOnlyDeliverToExistentUsers);
}

TEST(POP3RetrSettings, NameTheirFirstFault) {
    POP3RetrSettings settings;
    settings.maxQueueSize = settings.pollFrequencyMins = settings.maxHopCount = 0;
    settings.maxMailsPerConnection = 4;
    EXPECT_TRUE(settings.validate());
    settings.enabled = true;
    EXPECT_EQ(settings.validate().error(), MessageId::pop3RetrMaxQueueSizeIsZero);
    settings.maxQueueSize = 1;
    EXPECT_EQ(settings.validate().error(), MessageId::pollingTooFrequent);
    settings.pollFrequencyMins = 1;
    EXPECT_EQ(settings.validate().error(), MessageId::maxMailsPerConnectionTooLow);
    settings.useMaxMailsPerConnection = false;
    EXPECT_EQ(settings.validate().error(), MessageId::pop3RetrMaxHopCountTooLow);
    settings.maxHopCount = 2;

    POP3RetrAuto& retrieval = settings.retrievals.emplace_back();
    retrieval.connection.host = "pop.example.org";
    EXPECT_EQ(settings.validate().error(), MessageId::noDeliveryInformation);
    retrieval.useHeaderAddresses = true;
    retrieval.checkHeaders.clear();
    EXPECT_EQ(settings.validate().error(), MessageId::noAddressHeaders);
    retrieval.checkHeaders.add("To");
    EXPECT_EQ(settings.validate().error(), MessageId::noDeliveryInformation);
    EXPECT_EQ(retrieval.addHeaderDomain({"example.org", true, ""}).error(), MessageId::invalidPop3RetrConvertDomain);
    ASSERT_TRUE(retrieval.addHeaderDomain({"example.org", false, ""}));
    EXPECT_TRUE(settings.validate());
}

TEST(POP3RetrSettings, DeliverToAddressesAlone) {
    for (const std::string_view text : {"ann", "a@mail.test;b@mail.test", "####ADMINEMAIL####"}) {
        POP3RetrAuto retrieval = retrievalFrom("pop.example.org");
        retrieval.setForAddresses({EmailAddress(text)});
        EXPECT_EQ(POP3RetrSettings().addRetrieval(retrieval).error(), MessageId::invalidEmailAddressFormat) << text;
    }
}

TEST(POP3RetrSettings, HoldARemoteAccountOnce) {
    POP3RetrSettings settings;
    ASSERT_TRUE(settings.addRetrieval(retrievalFrom("a.example")));
    ASSERT_TRUE(settings.addRetrieval(retrievalFrom("b.example")));
    EXPECT_EQ(settings.addRetrieval(retrievalFrom("A.example")).error(), MessageId::pop3RetrAlreadyExists);
    EXPECT_EQ(settings.updateRetrieval(1, retrievalFrom("a.example")).error(), MessageId::pop3RetrAlreadyExists);
    EXPECT_TRUE(settings.updateRetrieval(1, retrievalFrom("B.example")));
    EXPECT_TRUE(settings.removeRetrieval(0));
    EXPECT_EQ(settings.retrievalListText(0, true), "1 - Enabled: @B.example");
}

TEST(POP3RetrAuto, ConvertsDomainsAlongItsRules) {
    POP3RetrAuto retrieval;
    for (const auto& [from, to] :
         {std::pair{"a.org", "b.org"}, {"b.org", "c.org"}, {"x.org", "y.org"}, {"y.org", "x.org"}})
        ASSERT_TRUE(retrieval.addHeaderDomain({from, true, to}));
    std::vector<std::string> accepted;
    for (EmailAddress address : {EmailAddress("1@A.org"), EmailAddress("2@c.org"), EmailAddress("3@x.org")})
        if (retrieval.convertHeaderAddress(address)) accepted.push_back(address.getAddress());
    EXPECT_THAT(accepted, ElementsAre("1@c.org", "3@x.org"));
}

}  // namespace
