#pragma once
#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/registry/registry_files.h"
#include "records/store/redirection.h"
#include "store/account_control.h"
#include "testing/message/test_emails.h"
#include "testing/service/test_systems.h"
namespace ovx {

// For tests: the account registry of a server in a folder of its own. What a test enters into `registry` is on disk and
// known to `accounts` after `load`.
class TestAccounts {
public:
    TestAccounts() {
        systems.accounts = &accounts;
        systems.loginPasswords = &accounts;
        systems.antiHammering.setAccounts(accounts);
        registry.accountRoot = root();
        for (std::size_t i = 0; i < recordKinds; ++i) registry.setKnown(RecordKind(i), true);
        change([&](MailServerSettings& settings) {
            settings.accountPath = FolderPath(root());
            settings.adminEmail = EmailAddress("admin@example.com");
            settings.primaryDomain = "example.com";
            settings.encryptPasswords = false;
        });
    }
    std::string root() const { return emails.folder() / "accounts\\"; }
    std::string file(std::string_view name) const { return root() + std::string(name); }
    std::string read(std::string_view name) const { return platform::readFile(file(name)).value_or("(no file)"); }
    void write(std::string_view name, std::string_view text) const { (void)platform::replaceFile(file(name), text); }

    template <class Change>
    void change(Change&& change) {
        MailServerSettings settings = *systems.general.get();
        change(settings);
        systems.general.set(settings);
    }

    Domain domain(std::string_view name, DomainMode mode = DomainMode::standard) {
        Domain domain;
        domain.enabled = true;
        domain.name = name;
        domain.mode = mode;
        domain.setDirs(ExtensionList(root() + std::string(name)));
        registry.putDomain(domain);
        return domain;
    }
    void user(std::string_view name, std::string_view domain, std::string_view password = "secret",
              std::string_view group = defaultGroupName) {
        User user;
        user.enabled = true;
        user.name = name;
        user.password = password;
        user.group = group;
        user.setDir(root() + std::string(domain) + "\\" + std::string(name));
        registry.putUser(domain, user);
    }
    std::vector<MessageId> load() {
        std::vector<MessageId> errors;
        (void)platform::makeFolder(root());
        RegistryFiles(Logging(log, systems.messages)).save(registry, false, errors);
        accounts.load(errors);
        return errors;
    }
    // All mail of an account at "a.com", which is loaded.
    void redirect(std::string_view from, std::string_view to) {
        Redirection redirection;
        redirection.enabled = true;
        ASSERT_TRUE(redirection.addAddress(EmailAddress(to)));
        ASSERT_TRUE((*accounts.openAccount("TEST", from, "a.com", false))->save(redirection));
    }

    TestEmails emails;
    TestSystems systems;
    LogFile log;
    Accounts accounts{systems};
    Registry registry;
};

}  // namespace ovx
