#include <gtest/gtest.h>

#include "accounts/edit_session.h"
#include "accounts/lists/mailing_list.h"
#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/record_files.h"
#include "accounts/user_edit.h"
#include "core/files/folders.h"
#include "core/files/lock_file.h"
#include "core/text/strings.h"
#include "testing/accounts/test_accounts.h"
#include "testing/accounts/test_database.h"
#include "testing/power_cut.h"

namespace ovx {
namespace {

class AccountsEditing : public ::testing::Test, protected TestAccounts {
protected:
    AccountsEditing() {
        domain("a.com");
        domain("b.com");
        Group staff;
        staff.name = "staff";
        registry.groups.put(staff);
        user("ann", "a.com", "one", "staff");
        user("bob", "a.com", "two");
        registry.aliases.add({"info", "a.com", "ann", "a.com"});
        EXPECT_EQ(load(), std::vector<MessageId>());
    }
    EditHandle begin() {
        EditHandle session = accounts.beginEdit(true, errors);
        EXPECT_TRUE(session);
        return session;
    }
    UserEdit get(std::string_view name, std::string_view at = "a.com") {
        auto edit = accounts.getUser(name, at);
        EXPECT_TRUE(edit) << name;
        return edit ? std::move(*edit) : UserEdit();
    }
    UserEdit newUser(std::string_view name, std::string_view at = "a.com") const {
        UserEdit edit = initNewUser(accounts, name, at);
        edit.user.password = "new" + std::string(name);
        return edit;
    }
    std::string users(std::string_view at = "a.com") const {
        std::string all;
        for (const UserListEntry& user : accounts.listUsers(at)) all += user.name + "/" + user.group + " ";
        return all;
    }
    std::string files() const {
        std::string all;
        for (const std::string_view name :
             {"domains.ini", "groups.ini", "users.ini", "aliases.ini", "mailinglists.ini"})
            all += read(name);
        return all;
    }
    // A refusal's number and detail; empty when it was made without a warning.
    static std::string told(const AccountChange& change) {
        if (!change) return std::to_string(int(change.error())) + " " + change.detail;
        return change.warning ? "made, " + std::to_string(int(*change.warning)) + " " + change.detail : "";
    }
    std::vector<MessageId> errors;
};

TEST_F(AccountsEditing, SavesWithEverySuccessfulEnd) {
    EditHandle first = begin(), second = begin();
    EXPECT_EQ(accounts.getEditHandleCount(), 2u);
    EXPECT_EQ(told(first->addUser(newUser("eve"))), "");
    EXPECT_EQ(users(), "ann/staff bob/<Default> eve/<Default> ");
    ASSERT_TRUE(accounts.endEdit(first, errors));
    EXPECT_FALSE(first);
    EXPECT_NE(read("users.ini").find("pass=neweve"), std::string::npos);
    for (const auto* name : {"users.ini", "a.com", "a.com\\eve"}) EXPECT_TRUE(outlivesPowerCut(file(name))) << name;
    EXPECT_TRUE(accounts.isEditLockHeld());
    LockFileGateway other(root() + "editsync");
    EXPECT_FALSE(other.acquire(std::chrono::seconds(0)));
    ASSERT_TRUE(accounts.endEdit(second, errors));
    EXPECT_FALSE(accounts.isEditLockHeld());
    EXPECT_TRUE(other.acquire(std::chrono::seconds(0)));
}

// A flush for each file of each takes minutes. But once the session has ended, all of them are there for good.
TEST_F(AccountsEditing, ManyNewMailboxesAreFlushedTogether) {
    EditHandle session = begin();
    const std::vector<std::string> names{"carl", "dora", "fred"};
    const std::string settings = "signtr.ini";
    const auto isSafe = [&](const std::string& name) {
        return outlivesPowerCut(file("a.com\\" + name)) && outlivesPowerCut(file("a.com\\" + name + "\\" + settings));
    };
    {
        const EditSession::ManyUsers many(*session);
        for (const std::string& name : names) EXPECT_EQ(told(session->addUser(newUser(name))), "");
    }
    for (const std::string& name : names) {
        EXPECT_TRUE(platform::fileExists(file("a.com\\" + name + "\\" + settings)));
        EXPECT_FALSE(isSafe(name));
    }
    EXPECT_EQ(told(session->deleteUsers({"fred"}, "a.com", true)), "");
    ASSERT_TRUE(accounts.endEdit(session, errors));
    EXPECT_TRUE(isSafe("carl") && isSafe("dora"));
    EXPECT_TRUE(platform::folderIsAbsent(file("a.com\\fred")));
}

TEST_F(AccountsEditing, RefusesSessionsThatCannotBeSafe) {
    {
        const Accounts::LoadHold hold(accounts);
        EXPECT_FALSE(accounts.beginEdit(false, errors));
    }
    {
        LockFileGateway other(root() + "editsync");
        ASSERT_TRUE(other.acquire(std::chrono::seconds(0)));
        EXPECT_FALSE(accounts.beginEdit(false, errors));
    }
    EXPECT_EQ(errors, (std::vector{MessageId::accountsDirectoryLocked, MessageId::accountsDirectoryLocked}));
    EXPECT_FALSE(accounts.isEditLockHeld());

    write("users.ini", read("users.ini") + " ");
    {
        const platform::File busy(file("users.ini"), platform::File::Open::write);
        errors.clear();
        EXPECT_FALSE(accounts.beginEdit(true, errors));
        EXPECT_EQ(errors, std::vector{MessageId::usersNotLoaded});
        EXPECT_FALSE(accounts.isEditLockHeld());
        EXPECT_TRUE(accounts.beginEdit(false, errors));
        EXPECT_EQ(users(), "ann/staff bob/<Default> ");
    }

    TestSystems others;
    Accounts neverLoaded(others);
    others.set([&](MailServerSettings& settings) { settings.accountPath = FolderPath(root()); });
    errors.clear();
    EXPECT_FALSE(neverLoaded.beginEdit(false, errors));
    EXPECT_EQ(errors, std::vector{MessageId::accountDirectoryAccessFailed});
}

TEST_F(AccountsEditing, StaysOpenWhenItCannotSave) {
    const std::string before = files();
    EditHandle session = begin();
    EXPECT_EQ(told(session->addUser(newUser("eve"))), "");
    change([](MailServerSettings& settings) { settings.accountPath = {}; });
    EXPECT_FALSE(accounts.endEdit(session, errors));
    EXPECT_EQ(errors, std::vector{MessageId::accountDirectoryAccessFailed});
    ASSERT_TRUE(session);
    accounts.cancelEdit(session);
    EXPECT_FALSE(session);
    EXPECT_FALSE(accounts.isEditLockHeld());
    EXPECT_EQ(users(), "ann/staff bob/<Default> ");
    EXPECT_EQ(files(), before);
}

// Whatever a session did, also when another one has saved it meanwhile.
TEST_F(AccountsEditing, TakesBackWhatItDid) {
    MailingList list = initNewMailingList(accounts, "news", "a.com");
    {
        EditHandle session = begin();
        ASSERT_TRUE(list.addAddress(EmailAddress("x@x.com")));
        EXPECT_EQ(told(session->addMailingList("a.com", list)), "");
        EXPECT_TRUE(accounts.endEdit(session, errors));
    }
    const std::string before = files();
    const UserEdit ann = get("ann");
    for (const bool savedByOthers : {false, true}) {
        EditHandle session = begin(), other = begin();
        UserEdit edit = ann;
        edit.user.name = "anna";
        edit.domain = "b.com";
        edit.aliases.clear();
        ASSERT_TRUE(edit.addAlias(EmailAddress("ann@a.com")));
        edit.settings.signatures.signature = "Anna";
        EXPECT_EQ(told(session->saveUser("ann", "a.com", edit)), "");
        EXPECT_EQ(get("anna", "b.com").settings.signatures.signature.str(), "Anna");
        EXPECT_EQ(told(session->deleteUsers({"bob"}, "a.com", false)), "");
        Group staff = *accounts.getGroup("staff");
        staff.name = "crew";
        staff.allowPOP3 = false;
        EXPECT_EQ(told(session->saveGroup("staff", staff)), "");
        EXPECT_EQ(users("b.com"), "anna/crew ");
        Domain domain = *accounts.getDomain("a.com");
        domain.name = "c.com";
        EXPECT_EQ(told(session->saveDomain("a.com", domain)), "");
        EXPECT_EQ(told(session->moveUsersToGroup("crew", "")), "");
        EXPECT_EQ(told(session->deleteGroup("crew")), "");
        EXPECT_EQ(told(session->addDomain(initNewDomain(accounts, "new.com"))), "");
        EXPECT_EQ(told(session->addUser(newUser("eve", "new.com"))), "");
        MailingList changed = *accounts.getMailingList("news", "c.com");
        changed.removeAddress(EmailAddress("x@x.com"));
        ASSERT_TRUE(changed.addAddress(EmailAddress("y@x.com")));
        EXPECT_EQ(told(session->saveMailingList("news", "c.com", "c.com", changed)), "");
        EXPECT_EQ(told(session->deleteDomains({"c.com"}, false)), "");

        if (savedByOthers) {
            EXPECT_TRUE(accounts.endEdit(other, errors));
            EXPECT_NE(files(), before);
        }
        accounts.cancelEdit(session);
        EXPECT_EQ(files(), before);
        EXPECT_EQ(users(), "ann/staff bob/<Default> ");
        EXPECT_EQ(get("ann"), ann);
        EXPECT_EQ(accounts.getMailingList("news", "a.com")->getMembers(), list.getMembers());
    }
    EditHandle session = begin();
    EXPECT_TRUE(accounts.endEdit(session, errors));
    EXPECT_EQ(files(), before);
}

TEST_F(AccountsEditing, ADomainThatNeverCameTakesNoAliasAlong) {
    const auto aliases = [&] { return accounts.getReceivingAddresses(EmailAddress("ann@a.com")); };
    {
        EditHandle session = begin();
        UserEdit ann = get("ann");
        ASSERT_TRUE(ann.addAlias(EmailAddress("ann@new.com")) && ann.addAlias(EmailAddress("ann@b.com")));
        EXPECT_EQ(told(session->saveUser("ann", "a.com", ann)), "");
        EXPECT_TRUE(accounts.endEdit(session, errors));
    }
    const auto before = aliases();
    EditHandle session = begin();
    EXPECT_EQ(told(session->addDomain(initNewDomain(accounts, "new.com"))), "");
    EXPECT_EQ(told(session->deleteDomains({"b.com"}, false)), "");
    EXPECT_EQ(aliases().size(), 2u);
    accounts.cancelEdit(session);
    EXPECT_EQ(aliases(), before);
}

TEST_F(AccountsEditing, OnlyTheServersAdministratorCallsSomebodyAsAnAdministrator) {
    {
        EditHandle session = begin();
        Domain domain = *accounts.getDomain("b.com");
        domain.useDomainAdmins = true;
        domain.domainAdmins = ExtensionList("Eve;bob");
        EXPECT_EQ(told(session->saveDomain("b.com", domain)), "");
        EXPECT_EQ(told(session->addUser(newUser("bob", "b.com"))), "");
        EXPECT_TRUE(accounts.endEdit(session, errors));
    }
    EditHandle session = begin();
    session->editor = EditSession::Editor::visitor;
    const auto save = [&](const UserEdit& was, auto&& change) {
        UserEdit edit = was;
        change(edit);
        const std::string name = was.asRead.value ? was.user.name : "",
                          domain = was.asRead.value ? was.domain.str() : "";
        return told(session->saveUser(name, domain, edit));
    };
    const auto nothing = [](UserEdit&) {};
    EXPECT_EQ(save(newUser("eve", "b.com"), nothing), "222 eve@b.com");
    EXPECT_EQ(save(newUser("bob", "b.com"), nothing), "193 ");
    EXPECT_EQ(save(get("ann"), [](UserEdit& e) { e.user.name = "eve", e.domain = "b.com"; }), "222 eve@b.com");
    EXPECT_EQ(save(get("ann"), [](UserEdit& e) { (void)e.addAlias(EmailAddress("EVE@b.com")); }), "222 EVE@b.com");
    EXPECT_EQ(save(get("bob", "b.com"), [](UserEdit& e) { e.user.name = "Bob"; }), "");
    session->editor = EditSession::Editor::serverAdministrator;
    EXPECT_EQ(save(newUser("eve", "b.com"), nothing), "");
}

TEST_F(AccountsEditing, WhoAdministersADomainHasAllItsNames) {
    domain("old.com");
    user("eve", "old.com");
    user("sam", "b.com");
    for (const char* name : {"info", "sales", "news", "shop"}) registry.aliases.add({name, "b.com", "eve", "old.com"});
    registry.aliases.add({"own", "b.com", "sam", "b.com"});
    load();
    EditHandle session = begin();
    session->editor = EditSession::Editor::visitor;
    EXPECT_EQ(told(session->addUser(newUser("info", "b.com"))), "196 In account: eve@old.com");
    session->editor = EditSession::Editor::domainAdministrator;
    EXPECT_EQ(told(session->addUser(newUser("own", "b.com"))), "196 In account: sam@b.com");
    EXPECT_EQ(told(session->addUser(newUser("info", "b.com"))), "");
    UserEdit sam = get("sam", "b.com");
    ASSERT_TRUE(sam.addAlias(EmailAddress("sales@b.com")));
    EXPECT_EQ(told(session->saveUser("sam", "b.com", sam)), "");
    MailingList news = initNewMailingList(accounts, "news", "b.com");
    EXPECT_EQ(told(session->addMailingList("b.com", news)), "");
    EXPECT_EQ(accounts.getReceivingAddresses(EmailAddress("eve@old.com")), std::vector{EmailAddress("shop@b.com")});
    // His people in another domain are his own.
    Domain linked = *accounts.getDomain("b.com");
    linked.useDomainAdmins = linked.useMultiDomainAdmin = true;
    linked.domainAdmins.add("sam");
    linked.multiDomainAdmin.add("old.com");
    EXPECT_EQ(told(session->saveDomain("b.com", linked)), "");
    EXPECT_EQ(told(session->addUser(newUser("shop", "b.com"))), "196 In account: eve@old.com");
    accounts.cancelEdit(session);
    EXPECT_EQ(accounts.getReceivingAddresses(EmailAddress("eve@old.com")).size(), 4u);
}

TEST_F(AccountsEditing, LeavesWhatOthersDidSince) {
    EditHandle session = begin(), other = begin();
    UserEdit ann = get("ann"), bob = get("bob");
    ann.user.group = "<Default>";
    ann.user.name = "anna";
    EXPECT_EQ(told(session->saveUser("ann", "a.com", ann)), "");
    EXPECT_EQ(told(session->deleteUsers({"bob"}, "a.com", false)), "");
    EXPECT_EQ(told(session->addUser(newUser("eve"))), "");
    Domain domain = *accounts.getDomain("a.com");
    domain.name = "c.com";
    EXPECT_EQ(told(session->saveDomain("a.com", domain)), "");

    EXPECT_TRUE(accounts.changePassword("anna", "c.com", "one", "three", "three"));
    EXPECT_TRUE(accounts.changePassword("eve", "c.com", "neweve", "four", "four"));
    EXPECT_EQ(told(other->addUser(newUser("bob", "c.com"))), "");
    EXPECT_EQ(told(other->addUser(newUser("sam", "c.com"))), "");
    EXPECT_TRUE(accounts.endEdit(other, errors));

    accounts.cancelEdit(session);
    EXPECT_EQ(users(), "ann/staff bob/<Default> eve/<Default> sam/<Default> ");
    EXPECT_TRUE(accounts.logIn("TEST", "ann@a.com", "three", true));
    EXPECT_TRUE(accounts.logIn("TEST", "bob@a.com", "newbob", true));
}

// A password that waits for its file belongs to the user, whatever the name is meanwhile.
TEST_F(AccountsEditing, AChangedPasswordOutlivesARenamingThatIsTakenBack) {
    EditHandle session = begin();
    UserEdit ann = get("ann");
    ann.user.name = "anna";
    EXPECT_EQ(told(session->saveUser("ann", "a.com", ann)), "");
    EXPECT_TRUE(accounts.changePassword("anna", "a.com", "one", "three", "three"));
    EXPECT_TRUE(accounts.changePassword("bob", "a.com", "two", "four", "four"));
    EXPECT_TRUE(accounts.saveChangedPasswords(errors));  // nobody waits until an edit ends
    EXPECT_TRUE(containsText(read("users.ini"), "pass=four"));
    accounts.cancelEdit(session);
    ASSERT_TRUE(accounts.hasChangedPasswords());
    EXPECT_TRUE(accounts.saveChangedPasswords(errors));
    EXPECT_NE(read("users.ini").find("user=ann\r\n pass=three"), std::string::npos);
}

TEST_F(AccountsEditing, WhoIsRenamedOrMovesHasSentWhatHeHasSent) {
    const auto mayGoOn = [&](std::string_view who) { return !systems.sendUsage.checkSendingOn(who, {.mails = 2}); };
    for (int i = 0; i < 2; ++i) systems.sendUsage.record({}, "ann@a.com", 0, 1);
    EditHandle session = begin();
    UserEdit ann = get("ann");
    ann.user.name = "anna";
    ann.domain = "b.com";
    EXPECT_EQ(told(session->saveUser("ann", "a.com", ann)), "");
    EXPECT_EQ(std::pair(mayGoOn("ann@a.com"), mayGoOn("anna@b.com")), std::pair(true, false));
    Domain domain = *accounts.getDomain("b.com");
    domain.name = "c.com";
    EXPECT_EQ(told(session->saveDomain("b.com", domain)), "");
    EXPECT_EQ(std::pair(mayGoOn("anna@b.com"), mayGoOn("anna@c.com")), std::pair(true, false));
    accounts.cancelEdit(session);
    EXPECT_FALSE(mayGoOn("ann@a.com"));
}

// Whoever is logged in never ends up in the account of another who took the old name.
TEST_F(AccountsEditing, ATakenNameStaysWithItsNewOwner) {
    EditHandle session = begin(), other = begin();
    UserEdit ann = get("ann");
    ann.user.name = "anna";
    EXPECT_EQ(told(session->saveUser("ann", "a.com", ann)), "");
    const auto open = accounts.openAccount("TEST", "anna", "a.com", false);
    ASSERT_TRUE(open);
    EXPECT_EQ(told(other->addUser(newUser("ann"))), "");
    accounts.cancelEdit(session);
    ASSERT_TRUE((*open)->checkUsable());
    EXPECT_EQ((*open)->getUserName(), "anna");
}

TEST_F(AccountsEditing, WritesOnlyTheFilesWhoseRecordsChanged) {
    // What a save writes loses the remark that stands at the end of each file.
    const auto writtenBy = [&](const std::function<void(EditSession&)>& work) {
        const std::string names[] = {"domains", "groups", "users", "aliases", "mailinglists", "addressbooks"};
        for (const std::string& name : names) write(name + ".ini", read(name + ".ini") + "remark=1\r\n");
        EditHandle session = begin();
        work(*session);
        EXPECT_TRUE(accounts.endEdit(session, errors));
        std::string written;
        for (const std::string& name : names)
            if (!containsText(read(name + ".ini"), "remark")) written += name + " ";
        return written;
    };
    const auto nothing = [](EditSession&) {};
    EXPECT_EQ(writtenBy([&](EditSession& s) { s.saveUser("ann", "a.com", get("ann")); }), "");
    Group guests;
    guests.name = "guests";
    EXPECT_EQ(writtenBy([&](EditSession& s) { s.addGroup(guests); }), "groups ");
    EXPECT_EQ(writtenBy([&](EditSession& s) { s.addUser(newUser("eve")); }), "users ");
    EXPECT_EQ(writtenBy([&](EditSession& s) {
                  Domain domain = *accounts.getDomain("a.com");
                  domain.name = "c.com";
                  s.saveDomain("a.com", domain);
              }),
              "domains users aliases ");

    // What was mended while it was read, and passwords that are to be kept in another way.
    write("groups.ini", "");
    EXPECT_EQ(writtenBy(nothing), "users ");
    change([](MailServerSettings& settings) { settings.encryptPasswords = true; });
    EXPECT_EQ(writtenBy(nothing), "users ");
    EXPECT_EQ(writtenBy(nothing), "");
}

TEST_F(AccountsEditing, APasswordThatIsSetBackIsSaved) {
    ASSERT_TRUE(accounts.changePassword("bob", "a.com", "two", "three", "three"));
    ASSERT_TRUE(accounts.saveChangedPasswords(errors));
    EditHandle session = begin();
    UserEdit bob = get("bob");
    bob.user.password = "two";
    EXPECT_EQ(told(session->saveUser("bob", "a.com", bob)), "");
    ASSERT_TRUE(accounts.endEdit(session, errors));
    EXPECT_TRUE(containsText(read("users.ini"), "pass=two"));
}

TEST_F(AccountsEditing, ACancelledUserLeavesNoFolderUnlessMailCame) {
    EditHandle session = begin();
    for (const char* name : {"eve", "sam"}) EXPECT_EQ(told(session->addUser(newUser(name))), "");
    EmailPtr mail = TestEmails::make("Subject: Early\n\nText");
    (void)mail->addRecipient(EmailAddress("sam@a.com"), 10, false);
    std::vector<EmailPtr> made;
    EXPECT_TRUE(accounts.deliverLocal("SMTP", *mail, made).empty());
    accounts.cancelEdit(session);
    EXPECT_EQ(users(), "ann/staff bob/<Default> ");
    EXPECT_FALSE(platform::folderExists(file("a.com\\eve")));
    EXPECT_TRUE(platform::folderExists(file("a.com\\sam\\Inbox")));
}

TEST_F(AccountsEditing, AUserWhoWasDeletedMeanwhileIsNotSaved) {
    EditHandle session = begin();
    const UserEdit bob = get("bob");
    EXPECT_EQ(told(session->deleteUsers({"bob"}, "a.com", true)), "");
    EXPECT_EQ(told(session->saveUser("bob", "a.com", bob)), "206 ");
}

TEST_F(AccountsEditing, ADeletionThatCannotBeSavedLeavesNoTrace) {
    const std::string before = read("users.ini");
    EditHandle session = begin();
    ASSERT_TRUE(platform::removeFile(file("aliases.ini")));
    ASSERT_TRUE(platform::makeFolder(file("aliases.ini")));
    EXPECT_EQ(told(session->deleteUsers({"bob"}, "a.com", true)), "175 ");
    accounts.cancelEdit(session);
    EXPECT_EQ(users(), "ann/staff bob/<Default> ");
    EXPECT_EQ(read("users.ini"), before);
    EXPECT_FALSE(containsText(read("formernames.ini"), "bob")) << "his mail would be lost";
}

TEST_F(AccountsEditing, AClockThatIsSetBackTakesNobodysMailAway) {
    const UserEdit bob = get("bob");
    EditHandle session = begin();
    {
        const platform::ClockShift ahead(std::chrono::hours(2));
        EXPECT_EQ(told(session->deleteUsers({"ann", "bob"}, "a.com", true)), "");
        EXPECT_EQ(told(session->addUser(bob)), "");
    }
    EXPECT_EQ(accounts.getRegistry()->formerNames.addressNowOf("ann@a.com"), "");
    const EmailPtr mail = TestEmails::make("Subject: hello\n\n");
    EXPECT_TRUE(accounts.wouldTake(EmailAddress("bob@a.com"), mail.get()));
}

TEST_F(AccountsEditing, KeepsWhatTheEditorDidNotChange) {
    UserEdit edit = get("ann"), other = get("ann");
    ASSERT_TRUE(accounts.changePassword("ann", "a.com", "one", "three", "three"));
    EditHandle session = begin();
    other.settings.options.language = "de";
    ASSERT_TRUE(other.addAlias(EmailAddress("sales@a.com")));
    EXPECT_EQ(told(session->saveUser("ann", "a.com", other)), "");

    edit.user.group = defaultGroupName;
    edit.settings.options.autoDeleteMailsAfterDays = 7;
    edit.removeAlias(EmailAddress("info@a.com"));
    EXPECT_EQ(told(session->saveUser("ann", "a.com", edit)), "");
    const UserEdit now = get("ann");
    EXPECT_EQ(now.user.password.str(), "three");
    EXPECT_EQ(now.user.group.str(), defaultGroupName);
    EXPECT_EQ(now.settings.options.language, other.settings.options.language);
    EXPECT_EQ(now.settings.options.autoDeleteMailsAfterDays, 7u);
    EXPECT_EQ(now.getAliases(), std::vector{EmailAddress("sales@a.com")});
}

TEST_F(AccountsEditing, LeavesTheServersOwnPlacesAlone) {
    const std::string queue = emails.folder() / "config\\outmail\\";
    accounts.setBaseFolder(emails.folder() / "config");
    ASSERT_TRUE(createFilePath(queue + "waiting"));
    User bob = *registry.findUser("bob", "a.com");
    bob.setDir(queue);  // somebody wrote that into the file
    registry.putUser("a.com", bob);
    load();

    EditHandle session = begin();
    EXPECT_TRUE(session->deleteUsers({"bob"}, "a.com", true));
    EXPECT_TRUE(platform::fileExists(queue + "waiting"));
    UserEdit eve = newUser("eve");
    eve.user.dir = queue;
    EXPECT_EQ(session->addUser(eve).error(), MessageId::invalidAccountDirectory);
    MailingList list = initNewMailingList(accounts, "news", "a.com");
    list.settings.file = file("users.ini");
    EXPECT_EQ(session->addMailingList("a.com", list).error(), MessageId::noMailingListFile);
}

TEST_F(AccountsEditing, KnowsWhoseAFolderIsInEveryStateOfTheRegistry) {
    const std::string ann = root() + "a.com\\ann\\", elsewhere = root() + "elsewhere\\ann\\";
    const auto before = accounts.getRegistry();
    EXPECT_TRUE(isAccountFolder(*before, ann));
    EXPECT_FALSE(isAccountFolder(*before, root() + "a.com\\an"));
    EditHandle session = begin();
    UserEdit edit = get("ann");
    edit.user.dir = elsewhere;
    edit.domain = "b.com";
    EXPECT_EQ(told(session->saveUser("ann", "a.com", edit)), "");
    const auto after = accounts.getRegistry();
    EXPECT_FALSE(isAccountFolder(*after, ann));
    EXPECT_TRUE(isAccountFolder(*after, root() + "x\\..\\ELSEWHERE"));
    EXPECT_FALSE(isAccountFolder(*after, elsewhere + "Inbox", {"b.com", "ann"}));
    EXPECT_TRUE(isAccountFolder(*before, ann + "Inbox"));
    EXPECT_FALSE(isAccountFolder(*before, elsewhere));
}

TEST_F(AccountsEditing, GivesEachAccountAFolderOfItsOwn) {
    const std::string folder = root() + "a.com\\";
    EditHandle session = begin();
    // What was offered before there was a name.
    UserEdit edit = newUser("");
    edit.user.name = "eve";
    edit.user.password = "x";
    for (const std::string& offered : {std::string(), folder, root()}) {
        edit.user.dir = offered;
        EXPECT_EQ(told(session->addUser(edit)), "");
        EXPECT_EQ(accounts.getUserRecord("eve", "a.com")->dir, folder + "eve\\") << offered;
        EXPECT_EQ(told(session->deleteUsers({"eve"}, "a.com", true)), "");
    }
    Domain domain = initNewDomain(accounts, "");
    domain.name = "d.com";
    EXPECT_EQ(told(session->addDomain(domain)), "");
    EXPECT_EQ(accounts.getDomain("d.com")->dirs.join(), root() + "d.com\\");

    for (const std::string& taken : {folder + "ann", folder + "ANN\\sub"}) {
        edit.user.setDir(taken);
        EXPECT_EQ(told(session->addUser(edit)), "230 ") << taken;
    }
    UserEdit bob = get("bob");
    bob.user.setDir(folder + "ann");
    EXPECT_EQ(told(session->saveUser("bob", "a.com", bob)), "230 ");
    EXPECT_EQ(initNewUser(accounts, "ann", "a.com").user.dir, folder + "ann_1\\");

    // A stored one may be longer than what anybody can enter.
    User sam = *accounts.getUserRecord("bob", "a.com");
    sam.name = "sam";
    sam.dir = folder + std::string(200, 'x') + "\\" + std::string(200, 'y') + "\\";
    registry.putUser("a.com", sam);
    accounts.cancelEdit(session);
    load();
    session = begin();
    EXPECT_EQ(told(session->saveUser("sam", "a.com", get("sam"))), "");
    EXPECT_EQ(accounts.getUserRecord("sam", "a.com")->dir, sam.dir);
}

TEST_F(AccountsEditing, ANewMailboxGivesNoNumberOfAFormerOne) {
    const auto nextUid = [&] { return (*accounts.openAccount("TEST", "bob", "a.com", false))->getNextMailUid(); };
    UserEdit bob = get("bob");
    EditHandle session = begin();
    const auto renew = [&] {
        EXPECT_EQ(told(session->deleteUsers({"bob"}, "a.com", true)), "");
        EXPECT_EQ(told(session->addUser(bob)), "");
    };
    std::uint32_t former = nextUid();
    renew();
    EXPECT_GT(nextUid(), former);
    former = nextUid();
    renew();  // within the same second
    EXPECT_GT(nextUid(), former);

    former = nextUid();
    UserEdit rob = get("bob");
    rob.user.name = "rob";
    EXPECT_EQ(told(session->saveUser("bob", "a.com", rob)), "");
    bob.user.dir.clear();
    EXPECT_EQ(told(session->addUser(bob)), "");
    EXPECT_GT(nextUid(), former);
    former = nextUid();
    EXPECT_EQ(told(session->deleteUsers({"bob"}, "a.com", true)), "");
    rob = get("rob");
    rob.user.name = "bob";
    EXPECT_EQ(told(session->saveUser("rob", "a.com", rob)), "");
    EXPECT_GT(nextUid(), former);

    // They stay near the clock, by which they go after a restart, whatever somebody has written into a mailbox.
    write("a.com\\ann\\config.ini", "nextmailuid=4294000000\r\n");
    EXPECT_EQ(told(session->deleteUsers({"ann"}, "a.com", true)), "");
    renew();
    EXPECT_LT(nextUid(), former + 100);
}

// Whoever edits it would save an empty one over the real one.
TEST_F(AccountsEditing, ShowsNoUserWhoseSettingsCannotBeRead) {
    EditHandle session = begin();
    EXPECT_EQ(told(session->saveUser("ann", "a.com", get("ann"))), "");
    write("a.com\\ann\\addrbook.ini", read("a.com\\ann\\addrbook.ini") + " ");
    const platform::File busy(file("a.com\\ann\\addrbook.ini"), platform::File::Open::write);
    EXPECT_EQ(accounts.getUser("ann", "a.com").error(), MessageId::accountAccessFailed);
}

TEST_F(AccountsEditing, DeletesFilesOfWhoeverGoesAlone) {
    user("twin", "b.com");
    User twin = *registry.findUser("twin", "b.com");
    twin.setDir(root() + "a.com\\ann\\twin");
    registry.putUser("b.com", twin);
    load();
    for (const std::string_view name : {"ann", "bob"}) {
        auto account = accounts.openAccount("TEST", name, "a.com", false);
        ASSERT_TRUE(account && (*account)->checkUsable());
        EXPECT_TRUE((*account)->viewDirectoryListing("TEST"));
    }
    EditHandle session = begin();
    EXPECT_TRUE(session->deleteUsers({"ann"}, "a.com", true).filesNotDeleted);
    EXPECT_TRUE(platform::folderExists(root() + "a.com\\ann"));
    EXPECT_FALSE(session->deleteUsers({"bob"}, "a.com", true).filesNotDeleted);
    EXPECT_FALSE(platform::folderExists(root() + "a.com\\bob"));
    EXPECT_EQ(read("users.ini").find("user=bob"), std::string::npos);  // before its mail went
    accounts.cancelEdit(session);
    EXPECT_EQ(users(), "");
    session = begin();
    EXPECT_FALSE(session->deleteDomains({"b.com"}, true).filesNotDeleted);
    EXPECT_FALSE(platform::folderExists(root() + "a.com\\ann\\twin"));
    EXPECT_TRUE(platform::folderExists(root()));
}

TEST_F(AccountsEditing, ClonesAnAccountWithItsMail) {
    UserEdit ann = get("ann");
    ann.settings.options.useWebMailDefaultFromAddress = true;
    ann.settings.options.webMailDefaultFromAddress = EmailAddress("info@a.com");
    ann.settings.signatures.signature = "Ann";
    ann.settings.options.usePasswordReset = true;
    ann.settings.options.passwordResetQuestion = "Pet?";
    ann.settings.options.passwordResetAnswer.text = "Rex";
    ann.settings.redirection.enabled = true;
    ASSERT_TRUE(ann.settings.redirection.addAddress(EmailAddress("ann@home.example")));
    POP3RetrConnection home;
    home.host = "home.example";
    home.user = "ann";
    home.password = "secret";
    ASSERT_TRUE(ann.settings.pop3Retrievals.addConnection(home));
    EditHandle session = begin();
    EXPECT_EQ(told(session->saveUser("ann", "a.com", ann)), "");
    {
        auto account = accounts.openAccount("TEST", "ann", "a.com", false);
        ASSERT_TRUE(account);
        const EmailPtr mail = TestEmails::make("Subject: hi\n\nx");
        ASSERT_TRUE((*account)->insertEmail("TEST", *mail, "Inbox", {}));
    }
    PersonalData card;
    card.card.givenName = "Eve";
    EXPECT_EQ(
        told(session->cloneUser(
            "ann", "a.com",
            {.newUser = "eve", .newDomain = "b.com", .newGroup = "staff", .newPassword = "pw", .personalData = &card})),
        "");
    const UserEdit eve = get("eve", "b.com");
    EXPECT_EQ(eve.user.dir, root() + "b.com\\eve\\");
    EXPECT_EQ(eve.settings.personalData.card.givenName.str(), "Eve");
    EXPECT_EQ(eve.settings.signatures.signature.str(), "Ann");
    EXPECT_FALSE(eve.settings.options.useWebMailDefaultFromAddress);
    EXPECT_FALSE(eve.settings.options.usePasswordReset);
    EXPECT_EQ(eve.settings.options.passwordResetAnswer.text, "");
    EXPECT_EQ(eve.settings.redirection, Redirection());
    EXPECT_EQ(eve.settings.pop3Retrievals, POP3RetrUser());
    EXPECT_EQ(get("ann").settings.pop3Retrievals.connections().size(), 1u);
    auto account = accounts.logIn("TEST", "eve@b.com", "pw", true);
    ASSERT_TRUE(account);
    const auto inbox = (*account)->viewDirectory("TEST", "Inbox");
    ASSERT_TRUE(inbox);
    EXPECT_EQ(inbox->getCount(), 1u);
    EXPECT_EQ(get("ann").aliases.size(), 1u);
    EXPECT_EQ(told(session->cloneUser("ann", "a.com", {.newUser = "eve", .newDomain = "nosuch.com"})), "207 ");
}

TEST_F(AccountsEditing, WhatWasSomebodysIsNoVisitorsName) {
    const auto isFree = [&](std::string_view name) {
        const Status free =
            accounts.checkVisitorName(EmailAddress(joinAddress(name, "a.com")), Accounts::Look::intoRegistry);
        EXPECT_TRUE(free || free.error() == MessageId::userAlreadyExists);
        return bool(free);
    };
    EditHandle session = begin();
    EXPECT_EQ(told(session->addUser(newUser("eve"))), "");
    accounts.cancelEdit(session);
    EXPECT_TRUE(isFree("eve")) << "she has never been there";
    session = begin();
    EXPECT_EQ(told(session->deleteUsers({"bob"}, "a.com", false)), "");
    UserEdit ann = get("ann");
    ann.user.name = "anna";
    ann.removeAlias(EmailAddress("info@a.com"));
    EXPECT_EQ(told(session->saveUser("ann", "a.com", ann)), "");
    ASSERT_TRUE(accounts.endEdit(session, errors));
    for (const char* name : {"Bob", "ann", "anna", "No-Reply"}) EXPECT_FALSE(isFree(name)) << name;
    EXPECT_EQ(read("formeraddresses.txt"), "ann@a.com\r\nbob@a.com\r\ninfo@a.com\r\n");

    write("users.ini", "{ -\ndomain=b.com\nuser=cy\npass=x\n}\n");  // whoever edits the file deletes as well
    accounts.load(errors);
    EXPECT_FALSE(isFree("anna"));
    write("formeraddresses.txt", "ann@a.com\n");
    EXPECT_TRUE(isFree("bob"));
    ASSERT_TRUE(platform::removeFile(file("formeraddresses.txt")) && platform::makeFolder(file("formeraddresses.txt")));
    EXPECT_EQ(accounts.checkVisitorName(EmailAddress("bob@a.com"), Accounts::Look::intoRegistry).error(),
              MessageId::accountAccessFailed);
}

TEST_F(AccountsEditing, ListsKeepTheirFilesApart) {
    EditHandle session = begin();
    MailingList news = initNewMailingList(accounts, "news", "a.com");
    ASSERT_TRUE(news.addAddress(EmailAddress("x@x.com")));
    EXPECT_EQ(told(session->addMailingList("nosuch.com", news)), "207 ");
    EXPECT_FALSE(platform::fileExists(news.settings.file.str()));
    EXPECT_EQ(told(session->addMailingList("a.com", news)), "");
    MailingList other = initNewMailingList(accounts, "other", "a.com");
    other.settings.file = news.settings.file;
    EXPECT_EQ(told(session->addMailingList("a.com", other)), "233 In mailing list: news@a.com");
    EXPECT_EQ(accounts.getMailingList("news", "a.com")->getAddresses().size(), 1u);
    EXPECT_FALSE(session->deleteMailingLists({"news"}, "a.com", true).filesNotDeleted);
    EXPECT_FALSE(platform::fileExists(news.settings.file.str()));
}

TEST_F(AccountsEditing, UsersOfADatabaseFollow) {
    const TestDatabase database;
    change([&](MailServerSettings& settings) {
        database.describeIn(settings);
        settings.useODBC = true;
        settings.encryptPasswords = true;
        EXPECT_EQ(createODBCUserTable(settings), "");
    });
    const auto reread = [&] {
        errors.clear();
        EXPECT_TRUE(accounts.load(errors));
        return users();
    };
    EXPECT_EQ(reread(), "");
    EditHandle session = begin();
    for (const std::string_view name : {"o'hara", "a_b", "axb"}) EXPECT_EQ(told(session->addUser(newUser(name))), "");
    EXPECT_TRUE(accounts.endEdit(session, errors));
    EXPECT_EQ(reread(), "a_b/<Default> axb/<Default> o'hara/<Default> ");
    EXPECT_TRUE(accounts.changePassword("o'hara", "a.com", "newo'hara", "other", "other"));
    reread();
    EXPECT_TRUE(accounts.logIn("TEST", "O'Hara@a.com", "other", true));

    session = begin();
    UserEdit edit = get("o'hara");
    edit.user.name = "o'neil";
    edit.user.group = "staff";
    EXPECT_EQ(told(session->saveUser("o'hara", "a.com", edit)), "");
    Group staff = *accounts.getGroup("staff");
    staff.name = "crew";
    EXPECT_EQ(told(session->saveGroup("staff", staff)), "");
    EXPECT_EQ(told(session->deleteUsers({"a_b"}, "a.com", false)), "");
    EXPECT_EQ(reread(), "axb/<Default> o'neil/crew ");
    accounts.cancelEdit(session);
    EXPECT_EQ(reread(), "a_b/<Default> axb/<Default> o'hara/<Default> ");

    // A database that is down: the change is made, and its administrator told. A password stays as it was.
    session = begin();
    change([](MailServerSettings& settings) { settings.odbcTable = "NOSUCH"; });
    EXPECT_EQ(accounts.changePassword("o'hara", "a.com", "other", "new", "new").error(),
              MessageId::odbcRecordNotUpdated);
    EXPECT_TRUE(accounts.logIn("TEST", "o'hara@a.com", "other", true));
    EXPECT_EQ(told(session->addUser(newUser("eve"))).substr(0, 9), "made, 180");
    AccountChange deleted = session->deleteUsers({"axb"}, "a.com", true);
    EXPECT_EQ(told(deleted).substr(0, 9), "made, 180");
    EXPECT_TRUE(deleted.filesNotDeleted);
}

// He may have been dismissed, or his password stolen: that does not wait for a database.
TEST_F(AccountsEditing, WhoIsDisabledWhileTheDatabaseIsAwayStaysSo) {
    const TestFolder place;
    ASSERT_TRUE(platform::makeFolder(place / "db"));
    change([&](MailServerSettings& settings) {
        settings.odbcConnectString = "Driver=SQLite3;Database=" + platform::nativePath(place / "db\\users.db");
        settings.useODBC = true;
        EXPECT_EQ(createODBCUserTable(settings), "");
    });
    EXPECT_TRUE(accounts.load(errors));
    EditHandle session = begin();
    for (const std::string_view name : {"ann", "bob", "dan", "eve"})
        EXPECT_EQ(told(session->addUser(newUser(name))), "");
    EXPECT_TRUE(accounts.endEdit(session, errors));

    ASSERT_TRUE(platform::moveFile(place / "db", place / "away"));
    session = begin();
    ASSERT_TRUE(session);
    UserEdit ann = get("ann");
    ann.user.enabled = false;
    EXPECT_EQ(told(session->saveUser("ann", "a.com", ann)), "");
    EXPECT_TRUE(accounts.endEdit(session, errors));
    EXPECT_TRUE(accounts.changePassword("bob", "a.com", "newbob", "other", "other"));
    EXPECT_TRUE(accounts.changePassword("dan", "a.com", "newdan", "other", "other"));
    session = begin();
    UserEdit eve = get("eve");
    eve.user.enabled = false;
    EXPECT_EQ(told(session->saveUser("eve", "a.com", eve)), "");
    EXPECT_EQ(told(session->addUser(newUser("new"))).substr(0, 9), "made, 177");
    accounts.cancelEdit(session);
    const auto logins = [](Accounts& from) {
        std::string text;
        for (const auto& [login, password] : {std::pair("ann", "newann"), std::pair("bob", "other"),
                                              std::pair("dan", "other"), std::pair("eve", "neweve")})
            if (from.logIn("TEST", std::string(login) + "@a.com", password, true)) text.append(login).append(" ");
        return text;
    };
    EXPECT_EQ(logins(accounts), "bob dan eve ");
    EXPECT_FALSE(accounts.saveChangedPasswords(errors));
    EXPECT_TRUE(accounts.hasChangedPasswords());

    // What has changed there meanwhile stays: one got another password, and one was disabled.
    MailServerSettings there = *systems.general.get();
    there.odbcConnectString = "Driver=SQLite3;Database=" + platform::nativePath(place / "away\\users.db");
    ODBCAccess table(there);
    ASSERT_EQ(table.open(), "");
    ASSERT_EQ(table.openTable(false), "");
    EXPECT_EQ(table.updatePassword("ann", "a.com", "there"), "");
    ODBCUserRow was, dan;
    was.domain = dan.domain = "a.com";
    was.user = dan.user = "dan";
    was.enabled = true;
    EXPECT_EQ(table.updateUser(was, dan), "");
    table.close();

    // A new start knows it, and so does the database once it is back.
    ASSERT_TRUE(platform::moveFile(place / "away", place / "db"));
    errors.clear();
    Accounts restarted(systems);
    EXPECT_TRUE(restarted.load(errors));
    EXPECT_EQ(logins(restarted), "bob eve ");
    EXPECT_TRUE(accounts.saveChangedPasswords(errors));
    EXPECT_FALSE(accounts.hasChangedPasswords());
    EXPECT_TRUE(accounts.load(errors));
    EXPECT_EQ(logins(accounts), "bob eve ");
    EXPECT_EQ(get("ann").user.password.str(), "there");
}

TEST_F(AccountsEditing, ChecksAWholeUser) {
    UserEdit edit = newUser("eve");
    ASSERT_TRUE(edit.addAlias(EmailAddress("B@x.com")));
    ASSERT_TRUE(edit.addAlias(EmailAddress("a@x.com")));
    ASSERT_TRUE(edit.addAlias(EmailAddress("b@x.com")));
    EXPECT_EQ(edit.addAlias(EmailAddress("nobody")).error(), MessageId::invalidEmailAddressFormat);
    EXPECT_EQ(edit.getAliases(), (std::vector{EmailAddress("a@x.com"), EmailAddress("b@x.com")}));
    edit.settings.options.webMailDefaultFromAddress = EmailAddress("A@x.com");
    EXPECT_TRUE(edit.validate());
    edit.settings.options.useWebMailDefaultFromAddress = true;
    EXPECT_EQ(edit.validate().error(), MessageId::webmailFromMustBeAlias);
    edit.user.password = "";
    EXPECT_EQ(edit.validate().error(), MessageId::invalidPassword);
}

}  // namespace
}  // namespace ovx
