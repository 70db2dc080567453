#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/catalogue/message_store.h"
#include "core/jobs/thread_pool.h"
#include "message/server_mails.h"
#include "net/dns/dns_resolver.h"
#include "service/anti_hammering.h"
#include "service/connection_monitoring.h"
#include "service/gen_systems.h"
#include "service/login_passwords.h"
#include "service/mail_send_usage.h"
namespace ovx {

// Logins for tests that have no account registry.
class KnownPasswords : public LoginPasswords {
public:
    std::multimap<std::string, std::string, std::less<>> all;  // by login
    std::string customerOf(std::string_view) const override { return {}; }
    std::vector<std::string> getLoginPasswords(std::string_view login) const override {
        std::vector<std::string> found;
        for (auto [i, end] = all.equal_range(login); i != end; ++i) found.push_back(i->second);
        return found;
    }
    std::vector<std::string> getLoginAccounts(std::string_view login) const override {
        return all.contains(login) ? std::vector{std::string(login)} : std::vector<std::string>();
    }
};

// clang-format off
struct TestSystemsParts {
    ThreadPool                           ownPool;
    MessageStore                         ownMessages;
    SettingsStoreIni<MailServerSettings> ownGeneral;
    DNSResolver                          ownDNS;
    AntiHammering                        ownAntiHammering{ownDNS};
    ConnectionMonitoring                 ownConnections;
    MailSendUsage                        ownSendUsage;
    AutomaticAnswers                     ownAutomaticAnswers;
    KnownPasswords                       passwords;
};
// clang-format on

// The surroundings of a service, real and empty. Declare it before what uses it. Tests of higher floors put the account
// registry in:
//
//     TestSystems systems;
//     Accounts accounts{systems, ...};
//     systems.loginPasswords = systems.accounts = &accounts;
class TestSystems : private TestSystemsParts, public GenSystems {
public:
    TestSystems()
        : GenSystems{.pool = ownPool,
                     .messages = ownMessages,
                     .general = ownGeneral,
                     .dns = ownDNS,
                     .antiHammering = ownAntiHammering,
                     .connections = ownConnections,
                     .sendUsage = ownSendUsage,
                     .automaticAnswers = ownAutomaticAnswers,
                     .loginPasswords = &passwords} {
        wrongPasswordDelay = std::chrono::milliseconds(50);
        antiHammering.setAccounts(passwords);
    }
    using TestSystemsParts::passwords;

    // Changes the general settings: systems.set([](auto& s) { s.primaryDomain = "example.org"; });
    template <class Change>
    void set(Change&& change) {
        MailServerSettings settings = *general.get();
        change(settings);
        general.set(std::move(settings));
    }
};

}  // namespace ovx
