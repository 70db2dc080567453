/*
 * Saves account settings through a test account, reads them back and compares, once record by
 * record and once as a whole set. Several tests open the account a second time between saving and
 * loading, so that what is compared has outlived the first opening. The rest check the rules
 * around that round trip: limits taken from the group, folder names inside settings that follow
 * renamed and deleted folders, and failed saves that must leave the earlier values in force.
 */
#include "records/store/account_settings.h"

#include <gmock/gmock.h>

#include "records/retrieval/pop3_retr_server_state.h"
#include "testing/store/test_account.h"
using namespace ovx;
using ::testing::HasSubstr;
using ::testing::Not;

namespace {

// The address is the same for whoever is named, so only the name tells two contacts apart.
AddressBookEntry contact(std::string_view name) {
    AddressBookEntry entry;
    entry.commonName = name;
    entry.setEmailAddress(EmailAddress("x@example.com"));
    return entry;
}

TEST(AccountSettings, EachRecordIsWhatWasSavedLast) {
    TestAccount a;
    // Limits belong to the group and are set before the account is opened. The 7 must show up in a
    // filter record that was never saved, and the 1 makes the second contact fail.
    a.group.maxCustomFilters = 7;
    a.group.maxAddressBookEntries = 1;
    a.open();
    std::uint32_t seen = 0;
    // The answer is dropped here. The call after the saves is the one that must report a change.
    a->checkForChanges(seen);

    AccountFilter filter = *a->load<AccountFilter>();
    EXPECT_EQ(filter.maxCustomFilters.value, 7u);
    filter.useBlockList = true;
    ASSERT_TRUE(a->save(filter));
    Redirection redirection = *a->load<Redirection>();
    redirection.cycleMode = true;
    ASSERT_TRUE(a->save(redirection));
    AddressBook book = *a->load<AddressBook>();
    ASSERT_TRUE(book.addEntry(contact("Ann")));
    EXPECT_EQ(book.addEntry(contact("Bea")).error(), MessageId::maxContactsReached);
    ASSERT_TRUE(a->save(book));
    PersonalData personal;
    personal.card.givenName = "Ann";
    // A foreign address in the card must not stick: after reopening, the card carries the
    // account's own address.
    personal.card.setEmailAddress(EmailAddress("somebody@else.example"));
    ASSERT_TRUE(a->save(personal));
    EXPECT_TRUE(a->checkForChanges(seen));

    // With the block list switched on, an empty folder for it is refused. The old name is then put
    // back into the local copy, because that copy is compared with the stored record after
    // reopening.
    filter.blockListIntoDir = "";
    EXPECT_EQ(a->save(filter).error(), MessageId::invalidBlockListDirectory);
    filter.blockListIntoDir = "Junk E-mail";

    a.open();
    EXPECT_EQ(*a->load<AccountFilter>(), filter);
    EXPECT_EQ(*a->load<Redirection>(), redirection);
    EXPECT_EQ(*a->load<AddressBook>(), book);
    EXPECT_EQ(a->load<PersonalData>()->card.getEmailAddress(), EmailAddress("ann@example.com", "Ann"));
    EXPECT_EQ(*a->load<Signatures>(), Signatures());  // no file yet
}

TEST(AccountSettings, FollowTheirFolders) {
    TestAccount a;
    a.group.usePermanentDirs = false;
    a.open();
    // Results are ignored, so a folder that cannot be created does not end the test here.
    for (const char* name : {"Work.Bills", "News", "Drafts", "Deleted"}) (void)a->createDirectory("TEST", name);
    AccountFilter filter;
    // The first name is written in lower case on purpose: renaming has to find it although the
    // folder is called Work.Bills.
    for (const char* folder : {"work.bills", "News", "Inbox"}) {
        AccountCustomFilter custom;
        custom.intoDir = folder;
        filter.customFilters.push_back(custom);
    }
    ASSERT_TRUE(a->save(filter));
    // Loads both records anew at each call and joins the three filter folders, the drafts folder
    // and the folder for deleted messages, in that order.
    const auto folders = [&] {
        std::string all;
        const auto filters = a->load<AccountFilter>();
        for (const AccountCustomFilter& custom : filters->customFilters) all += custom.intoDir.str() + " ";
        const auto options = a->load<AccountOptions>();
        return all + options->saveDraftsIntoDir + " " + options->putDeletedIntoDir.str();
    };
    // Renaming a parent changes the names below it too: work.bills becomes Job.Old.Bills.
    ASSERT_TRUE(a->renameDirectory("TEST", "Work", "Job.Old"));
    ASSERT_TRUE(a->renameDirectory("TEST", "Drafts", "Begun"));
    EXPECT_EQ(folders(), "Job.Old.Bills News Inbox Begun Deleted");
    ASSERT_TRUE(a->deleteDirectory("TEST", "Begun", true));  // the next draft makes it anew
    // A filter whose folder is deleted falls back to Inbox, while the drafts option keeps the name
    // of its deleted folder.
    ASSERT_TRUE(a->deleteDirectory("TEST", "News", true));
    EXPECT_EQ(folders(), "Job.Old.Bills Inbox Inbox Begun Deleted");
    // Moving a folder below the one for deleted messages counts as deleting it, so its filter goes
    // to Inbox as well.
    ASSERT_TRUE(a->renameDirectory("TEST", "Job.Old.Bills", "Deleted.Bills"));
    EXPECT_EQ(folders(), "Inbox Inbox Inbox Begun Deleted");
    ASSERT_TRUE(a->renameDirectory("TEST", "Deleted", "Bin"));
    EXPECT_EQ(folders(), "Inbox Inbox Inbox Begun Bin");
}

TEST(AccountSettings, AllAtOnce) {
    TestAccount a;
    AccountSettings settings;
    ASSERT_TRUE(a->loadAllSettings(settings));
    settings.autoResponses.subject = "Away";
    settings.signatures.signature = "Ann";
    settings.options.language = "de";
    ASSERT_TRUE(settings.addressBook.addEntry(contact("Ann")));
    POP3RetrConnection remote;
    remote.host = "mail.example";
    remote.password = "secret";
    ASSERT_TRUE(settings.pop3Retrievals.addConnection(remote));
    ASSERT_TRUE(a->saveAllSettings(settings));
    // The password must not stand readable in the file, yet the comparison after reopening needs
    // it back unchanged.
    EXPECT_THAT(platform::readFile(a.file("pop3retr.ini")).value(), Not(HasSubstr("secret")));

    a.open();
    AccountSettings read;
    ASSERT_TRUE(a->loadAllSettings(read));
    EXPECT_EQ(read, settings);
    EXPECT_EQ(a->getLanguage(), "de");

    // One invalid record refuses the whole set: the valid new signature saved along with it must
    // not arrive, so Ann is still there.
    settings.options.language.clear();
    settings.signatures.signature = "Other";
    EXPECT_EQ(a->saveAllSettings(settings).error(), MessageId::invalidOptionLanguage);
    EXPECT_EQ(a->load<Signatures>()->signature.str(), "Ann");
}

// An editor that got empty lists would save them over the real ones.
TEST(AccountSettings, WhatCannotBeReadOrWrittenIsAFailure) {
    TestAccount a;
    AddressBook book;
    ASSERT_TRUE(book.addEntry(contact("Ann")));
    ASSERT_TRUE(a->save(book));
    a.open();
    AccountSettings settings;
    {
        // While this handle is open for writing the account cannot read the file. The end of the
        // block closes it, and the same load then succeeds.
        const platform::File writer(a.file("addrbook.ini"), platform::File::Open::write);
        EXPECT_EQ(a->loadAllSettings(settings).error(), MessageId::accountAccessFailed);
        EXPECT_EQ(a->load<AddressBook>().error(), MessageId::accountAccessFailed);
    }
    ASSERT_TRUE(a->loadAllSettings(settings));
    EXPECT_EQ(settings.addressBook, book);

    // What was not written is not in force.
    ASSERT_TRUE(platform::makeFolder(a.file("signtr.ini")));
    // A folder with the name of the record's file blocks both writing and reading. Once it is
    // gone, the load must give the defaults and not the enabled signature whose save failed.
    Signatures signatures;
    signatures.enabled = true;
    EXPECT_EQ(a->save(signatures).error(), MessageId::accountAccessFailed);
    EXPECT_EQ(a->load<Signatures>().error(), MessageId::accountAccessFailed);
    ASSERT_TRUE(platform::removeFolder(a.file("signtr.ini")));
    const auto inForce = a->load<Signatures>();
    ASSERT_TRUE(inForce);
    EXPECT_EQ(*inForce, Signatures());
}

TEST(AccountSettings, ADisabledAccountCanBeSetUpButItsOptionsAreItsOwn) {
    TestAccount a;
    // Being disabled blocks loading and saving the options, but not saving the filters.
    a.user.enabled = false;
    a.open();
    EXPECT_TRUE(a->save(AccountFilter()));
    EXPECT_EQ(a->save(AccountOptions()).error(), MessageId::accountDisabled);
    EXPECT_EQ(a->load<AccountOptions>().error(), MessageId::accountDisabled);
}

TEST(AccountSettings, DownloadHistoriesFollowTheRetrievals) {
    TestAccount a;
    POP3RetrUser list;
    POP3RetrConnection remote;
    EXPECT_EQ(a->savePop3RetrServerState(remote, {}).error(), MessageId::noHostAddress);
    remote.host = "mail.example";
    ASSERT_TRUE(list.addConnection(remote));
    ASSERT_TRUE(a->save(list));
    POP3RetrServerState state;
    state.markDownloaded("one", DateTime::now());
    ASSERT_TRUE(a->savePop3RetrServerState(remote, state));

    // A new password at the same place in the list must not cost the history, or messages fetched
    // before would count as new.
    remote.password = "new";
    ASSERT_TRUE(list.updateConnection(remote, 0));
    ASSERT_TRUE(a->save(list));
    EXPECT_TRUE(a->loadPop3RetrServerState(remote)->find("one"));
}

}  // namespace
