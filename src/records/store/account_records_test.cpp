#include <gmock/gmock.h>

#include "records/store/account_settings.h"
#include "testing/test_records.h"
using namespace ovx;
using ::testing::HasSubstr;
using ::testing::Not;

namespace {

TEST(AccountOptions, UnderstandsOlderFiles) {
    EXPECT_EQ(recordFrom<AccountOptions>(""), AccountOptions());
    const auto older = recordFrom<AccountOptions>(
        "usewebmailreplyto=0\nlanguage=en-US\nsendreadreceiptmode=5\npasswordresetanswer=Rex\n");
    EXPECT_FALSE(older.useSaveDraftsIntoDir);
    EXPECT_EQ(older.language, "en");
    EXPECT_EQ(older.sendReadReceiptMode.value, 0u);
    EXPECT_EQ(older.passwordResetAnswer.text, "Rex");
    EXPECT_THAT(textOf(older), Not(HasSubstr("Rex")));
    EXPECT_EQ(recordFrom<AccountOptions>(textOf(older)), older);
}

TEST(AccountOptions, NamesTheFirstFault) {
    const std::pair<MessageId, void (*)(AccountOptions&)> cases[] = {
        {MessageId::invalidOptionReplyTo, [](auto& o) { o.useWebMailReplyTo = true; }},
        {MessageId::invalidOptionDefaultFrom, [](auto& o) { o.useWebMailDefaultFromAddress = true; }},
        {MessageId::invalidOptionSentDirectory, [](auto& o) { o.saveCopiesOfSentToDir = ""; }},
        {MessageId::invalidOptionDeletedDirectory, [](auto& o) { o.putDeletedIntoDir = "INBOX"; }},
        {MessageId::optionAutoDeleteDaysIsZero, [](auto& o) { o.autoDeleteMailsAfterDays = 0; }},
        {MessageId::invalidOptionDraftsDirectory, [](auto& o) { o.saveDraftsIntoDir.clear(); }},
        {MessageId::invalidOptionResetQuestion, [](auto& o) { o.usePasswordReset = true; }},
        {MessageId::invalidOptionLanguage, [](auto& o) { o.language.clear(); }},
    };
    EXPECT_TRUE(AccountOptions().validate());
    for (const auto& [error, spoil] : cases) {
        AccountOptions options;
        spoil(options);
        const Status status = options.validate();
        ASSERT_FALSE(status) << int(error);
        EXPECT_EQ(status.error(), error);
    }
}

// Its limits are no change of what an account has, so nothing that stands is checked for them.
TEST(AccountSettings, AnotherGroupChangesNothing) {
    Group larger;
    larger.maxRedirectionEntries = larger.maxBlockListEntries = larger.maxCustomFilters = 300;
    larger.maxAddressBookEntries = larger.maxPOP3Retrs = 300;
    AccountSettings before;
    before.redirection.enabled = true;  // to nobody, as an older file has it
    AccountSettings moved = before;
    moved.redirection.applyGroupLimit(larger);
    moved.filter.applyGroupLimits(larger);
    moved.addressBook.applyGroupLimit(larger);
    moved.pop3Retrievals.applyGroupLimit(larger);
    EXPECT_EQ(moved, before);
    EXPECT_TRUE(moved.validate(&before));
}

TEST(PersonalData, KeepsSignUpFieldsOnce) {
    auto data = recordFrom<PersonalData>(
        "commonname=Ann\ncountrycode=UK\n{ othersignupfields\n{ -\nname=Team\nvalue=red\n}\n{ -\nname=Age\n}\n"
        "{ -\nname=Shoe\nvalue=40\n}\n{ -\nname=TEAM\nvalue=blue\n}\n}\n");
    EXPECT_EQ(data.card.countryCode.str(), "GB");
    ASSERT_EQ(data.signUpFields.size(), 2u);
    EXPECT_EQ(data.signUpFields[1], (PersonalData::SignUpField{"TEAM", "blue"}));
    EXPECT_EQ(recordFrom<PersonalData>(textOf(data)), data);

    while (data.signUpFields.size() < 200)
        ASSERT_TRUE(data.setSignUpField(std::to_string(data.signUpFields.size()), ""));
    EXPECT_FALSE(data.setSignUpField("new", ""));
    EXPECT_FALSE(data.setSignUpField("", "x"));
    EXPECT_TRUE(data.setSignUpField("shoe", "a\nb"));
    EXPECT_EQ(data.signUpFields.size(), 200u);
    EXPECT_EQ(data.validate().error(), MessageId::invalidPersonalOptions);
}

TEST(Signatures, KeepTheirLines) {
    const std::string text = "enabled=1\nsignature=Ann\\r\\nLee\nenablereplyforward=0\nsignaturereplyforward=\n";
    const auto signatures = recordFrom<Signatures>(text);
    EXPECT_EQ(signatures.signature.str(), "Ann\r\nLee");
    EXPECT_EQ(textOf(signatures), text);
}

}  // namespace
