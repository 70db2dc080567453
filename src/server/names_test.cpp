#include <gmock/gmock.h>

#include "accounts/edit_session.h"
#include "accounts/following.h"
#include "accounts/lists/mailing_list.h"
#include "accounts/registry/registry.h"
#include "accounts/user_edit.h"
#include "server/mail_server.h"
#include "testing/test_folder.h"

// Walks over the table of references: every row of it names somebody, who gets another name, moves or goes.
namespace ovx {
namespace {

struct Named {
    RecordKind kind;
    std::string name, domain = "old.test";
    std::string address() const { return kind == RecordKind::domains ? "ann@" + name : joinAddress(name, domain); }
};

std::string nameFor(Names what, const Named& named) {
    switch (what) {
        case Names::domain: return named.kind == RecordKind::domains ? named.name : "other.test";
        case Names::group: return named.kind == RecordKind::groups ? named.name : "others";
        case Names::sharedAddressBook: return named.kind == RecordKind::sharedAddressBooks ? named.name : "others";
        case Names::address:
        case Names::account: return named.domain.empty() ? "bob@other.test" : named.address();
        case Names::member:
            return named.kind == RecordKind::users || named.kind == RecordKind::mailingLists ? named.name : "ann";
        case Names::certificate: return "";
    }
    return "";
}

// Every field that can name somebody names this one, and its option is on.
template <class Record>
void fill(Record& record, const Named& named, bool withNeeds = true) {
    eachReference(record, [&](Names what, auto& value, const WhenGone& whenGone) {
        if (what == Names::certificate) return;
        const std::string name =
            whenGone.what == WhenGone::refuses && !withNeeds ? "bob@other.test" : nameFor(what, named);
        if constexpr (requires { setItems(value, itemsOf(value)); }) {
            auto items = itemsOf(value);
            items.resize(1);
            naming::setName(items.front(), name);
            setItems(value, items);
        } else {
            naming::setName(value, name);
        }
        if (whenGone.option) *whenGone.option = true;
    });
}

class NamesTest : public testing::Test {
protected:
    NamesTest() { start(); }
    void start() {
        server.reset();
        server = std::make_unique<MailServer>(pool);
        server->setBaseFolder(folder.path());
        MailServer::Errors errors;
        EXPECT_TRUE(server->load(errors));
        EXPECT_TRUE(server->save(errors));
    }
    Accounts& accounts() { return server->getAccounts(); }

    template <class Edit>
    void edit(Edit&& make) {
        Accounts::Errors errors;
        EditHandle session = accounts().beginEdit(true, errors);
        ASSERT_TRUE(session);
        make(*session);
        ASSERT_TRUE(accounts().endEdit(session, errors));
    }
    static void expectDone(const AccountChange& change) {
        EXPECT_TRUE(change) << int(change.error()) << " " << change.detail << change.status.cause();
        EXPECT_FALSE(change.warning);
    }

    void makeRecords(const Named& named) {
        edit([&](EditSession& session) {
            for (const auto* name : {"old.test", "other.test", "alias.test"})
                expectDone(session.addDomain(initNewDomain(accounts(), name)));
            for (const auto* name : {"staff", "others"}) {
                Group group;
                group.name = name;
                expectDone(session.addGroup(group));
                SharedAddressBook book;
                book.name = name;
                expectDone(session.addSharedAddressBook(book));
            }
            for (const auto* address : {"ann@old.test", "cy@old.test", "bob@other.test"}) {
                const EmailAddress of(address);
                UserEdit user = initNewUser(accounts(), of.getLocalPart(), of.getDomain());
                user.user.password = std::string(of.getLocalPart()) + "secret";
                expectDone(session.addUser(user));
            }
            for (const auto* domain : {"old.test", "other.test"}) {
                MailingList list = initNewMailingList(accounts(), "news", domain);
                expectDone(session.addMailingList(domain, list));
            }
        });
        edit([&](EditSession& session) {
            Domain domain = *accounts().getDomain("old.test");
            fill(domain, named);
            expectDone(session.saveDomain("old.test", domain));
            Domain alias = *accounts().getDomain("alias.test");
            alias.mode = DomainMode::alias;
            alias.convertDomain = "old.test";
            expectDone(session.saveDomain("alias.test", alias));
            Group group = *accounts().getGroup("others");
            fill(group, named);
            expectDone(session.saveGroup("others", group));
            MailingList list = *accounts().getMailingList("news", "other.test");
            fill(list.settings, named);
            fill(list.editMembers(), named);
            expectDone(session.saveMailingList("news", "other.test", "other.test", list));
            UserEdit bob = *accounts().getUser("bob", "other.test");
            fill(bob.user, named);
            ASSERT_TRUE(bob.addAlias(EmailAddress(named.address() + ".example")));
            bob.settings.filter.customFilters.resize(1);
            fill(bob.settings, named);
            bob.settings.options.useWebMailDefaultFromAddress = false;
            expectDone(session.saveUser("bob", "other.test", bob));
        });
        fillSettings(named, true);
    }
    void fillSettings(const Named& named, bool withNeeds) {
        const auto change = [&]<class Record>(std::type_identity<Record>, auto&& prepare) {
            const Status changed = server->changeSettings<Record>([&](Record& settings) {
                prepare(settings);
                fill(settings, named, withNeeds);
                return server->updateSettings(settings);
            });
            EXPECT_TRUE(changed) << typeid(Record).name() << int(changed.error());
        };
        FilterActionSettings copy;
        copy.type = FilterActionType::sendCopyTo;
        change(std::type_identity<MailServerSettings>(), [](auto&) {});
        change(std::type_identity<SMTPSettings>(), [](auto&) {});
        change(std::type_identity<WebMailSettings>(), [](auto&) {});
        change(std::type_identity<LDAPSettings>(), [](LDAPSettings& s) {
            s.databases.resize(1);
            s.databases.front().name = "everybody";
            s.databases.front().filePath = "everybody.ldap";
        });
        change(std::type_identity<POP3RetrSettings>(), [](POP3RetrSettings& s) {
            s.retrievals.resize(1);
            auto& connection = s.retrievals.front().connection;
            connection.host = "pop.example";
            connection.user = connection.password = "all";
            (void)s.retrievals.front().addHeaderDomain({"pop.example", false, {}});
        });
        change(std::type_identity<OutMailSettings>(),
               [](OutMailSettings& s) { (void)s.localIps.add({.domain = "ip.example", .ip = "127.0.0.1"}); });
        change(std::type_identity<ContentFilteringSettings>(), [&](ContentFilteringSettings& s) {
            s.enabled = true;
            s.rules.items.resize(1);
            s.rules.items.front().name = "copies";
            s.rules.items.front().conditions.resize(1);
            s.rules.items.front().conditions.front().condition.type = ConditionType::smtpSender;
            s.rules.items.front().actions = {ContentFilterActionSettings{copy}};
        });
        change(std::type_identity<AntivirusFilteringSettings>(), [&](AntivirusFilteringSettings& s) {
            s.scanners.items.resize(1);
            s.scanners.items.front().name = "none";
            s.scanners.items.front().enabled = false;
            s.scanners.items.front().actions = {AntivirusFilterActionSettings{copy}};
        });
    }

    // Calls `work(record)` for everybody who can name somebody.
    template <class Work>
    void eachRecord(Work&& work) {
        const auto registry = accounts().getRegistry();
        for (const Group& group : registry->groups) work(group);
        for (const RegistryDomain& domain : registry->domains) {
            work(*domain.settings);
            for (const User& user : domain.users) {
                work(user);
                work(accounts().getUser(user.name.str(), domain->name.str())->settings);
            }
            for (const MailingListSettings& list : domain.mailingLists) {
                work(list);
                work(accounts().getMailingList(list.name.str(), domain->name.str())->getMembers());
            }
        }
        work(*server->getSettings<MailServerSettings>());
        work(*server->getSettings<SMTPSettings>());
        work(*server->getSettings<WebMailSettings>());
        work(*server->getSettings<LDAPSettings>());
        work(*server->getSettings<POP3RetrSettings>());
        work(*server->getSettings<OutMailSettings>());
        work(*server->getSettings<ContentFilteringSettings>());
        work(*server->getSettings<AntivirusFilteringSettings>());
    }
    // Every name in every row, whether its option is on, who can log in and which addresses take mail.
    std::string describe() {
        std::string text;
        eachRecord([&](const auto& record) {
            auto copy = record;
            text += "\n";
            eachReference(copy, [&](Names, const auto& value, const WhenGone& whenGone) {
                naming::holds(value, [&](const std::string& name) {
                    text += name + " ";
                    return false;
                });
                text += whenGone.option ? (*whenGone.option ? "on; " : "off; ") : "; ";
            });
        });
        for (const std::string domain : {"old.test", "new.test", "other.test", "alias.test"})
            for (const std::string user : {"ann", "anna", "bob", "cy", "news", "nobody"}) {
                const EmailAddress address(joinAddress(user, domain));
                if (accounts().isLocalAddress(address)) text += "\n" + address.getAddress() + " takes mail";
                for (const std::string password : {"annsecret", "bobsecret", "cysecret"})
                    if (accounts().logIn("TEST", address.getAddress(), password, true))
                        text += "\n" + address.getAddress() + " logs in with " + password;
            }
        return text;
    }

    AccountChange apply(EditSession& session, const NameChange& change) {
        const auto& [kind, oldDomain, oldName, newDomain, newName] = change;
        switch (kind) {
            case RecordKind::domains: {
                if (change.isRemoval()) return session.deleteDomains({oldName}, false);
                Domain domain = *accounts().getDomain(oldName);
                domain.name = newName;
                return session.saveDomain(oldName, domain);
            }
            case RecordKind::groups: {
                if (change.isRemoval()) return session.deleteGroup(oldName);
                Group group = *accounts().getGroup(oldName);
                group.name = newName;
                return session.saveGroup(oldName, group);
            }
            case RecordKind::sharedAddressBooks: {
                if (change.isRemoval()) return session.deleteSharedAddressBook(oldName);
                SharedAddressBook book = *accounts().getSharedAddressBook(oldName);
                book.name = newName;
                return session.saveSharedAddressBook(oldName, book);
            }
            case RecordKind::mailingLists: {
                if (change.isRemoval()) return session.deleteMailingLists({oldName}, oldDomain, false);
                MailingList list = *accounts().getMailingList(oldName, oldDomain);
                list.settings.name = newName;
                return session.saveMailingList(oldName, oldDomain, newDomain, list);
            }
            case RecordKind::users: {
                if (change.isRemoval()) return session.deleteUsers({oldName}, oldDomain, false);
                UserEdit user = *accounts().getUser(oldName, oldDomain);
                user.user.name = newName;
                user.domain = newDomain;
                return session.saveUser(oldName, oldDomain, user);
            }
            case RecordKind::aliases: break;
        }
        return {};
    }

    TestFolder folder;
    ThreadPool pool;
    std::unique_ptr<MailServer> server;
};

class EveryReference : public NamesTest, public testing::WithParamInterface<NameChange> {};

TEST_P(EveryReference, FollowsAndIsTheSameAfterARestart) {
    const NameChange& change = GetParam();
    const Named named{change.kind, change.oldName, change.oldDomain.empty() ? "old.test" : change.oldDomain};
    makeRecords(named);
    const std::string before = describe();
    Accounts::Errors errors;
    EditHandle session = accounts().beginEdit(true, errors);
    const AccountChange made = apply(*session, change);
    const bool hasMail = change.kind != RecordKind::groups && change.kind != RecordKind::sharedAddressBooks;
    if (change.isRemoval() && hasMail) {
        EXPECT_EQ(made.status.cause(), "Content Filtering");
        accounts().cancelEdit(session);
        fillSettings(named, false);
    } else {
        expectDone(made);
        EXPECT_NE(describe(), before);
        accounts().cancelEdit(session);
        EXPECT_EQ(describe(), before);
    }
    edit([&](EditSession& session) { expectDone(apply(session, change)); });

    const NameChanges changes(change);
    eachRecord([&](const auto& record) {
        auto copy = record;
        eachReference(copy, [&](Names what, const auto& value, const WhenGone& whenGone) {
            bool isEmpty = true;
            naming::holds(value, [&](const std::string& name) {
                isEmpty = isEmpty && name.empty();
                const bool isFormer = changes.follow(what, name, naming::domainOf(record)).has_value();
                EXPECT_TRUE(!isFormer || (change.isRemoval() && whenGone.what == WhenGone::stays))
                    << typeid(record).name() << " names " << name;
                return false;
            });
            EXPECT_FALSE(isEmpty && whenGone.option && *whenGone.option) << typeid(record).name();
        });
    });
    if (change.kind == RecordKind::domains && change.isRemoval()) {  // its addresses are another server's now
        const EmailAddress ann("ann@old.test");
        EXPECT_TRUE(accounts().getMailingList("news", "other.test")->getMembers().addresses.contains(ann.getAddress()));
        const Redirection redirection = accounts().getUser("bob", "other.test")->settings.redirection;
        EXPECT_TRUE(redirection.enabled && redirection.addresses.contains(ann.getAddress()));
    }
    const std::string after = describe();
    start();
    EXPECT_EQ(describe(), after);
}

// clang-format off
INSTANTIATE_TEST_SUITE_P(Of, EveryReference, testing::Values(
    NameChange{RecordKind::domains,            {},         "old.test", {},           "new.test"},
    NameChange{RecordKind::domains,            {},         "old.test"},
    NameChange{RecordKind::groups,             {},         "staff",    {},           "crew"},
    NameChange{RecordKind::groups,             {},         "staff"},
    NameChange{RecordKind::sharedAddressBooks, {},         "staff",    {},           "crew"},
    NameChange{RecordKind::sharedAddressBooks, {},         "staff"},
    NameChange{RecordKind::users,              "old.test", "ann",      "old.test",   "anna"},
    NameChange{RecordKind::users,              "old.test", "ann",      "other.test", "ann"},
    NameChange{RecordKind::users,              "old.test", "ann"},
    NameChange{RecordKind::mailingLists,       "old.test", "news",     "old.test",   "letters"},
    NameChange{RecordKind::mailingLists,       "old.test", "news",     "other.test", "letters"},
    NameChange{RecordKind::mailingLists,       "old.test", "news"}));
// clang-format on

}  // namespace
}  // namespace ovx
