#pragma once
#include <map>
#include <string>

#include "core/message_store.h"
#include "core/thread_pool.h"
#include "net/dns_resolver.h"
#include "net/service/anti_hammering.h"
#include "net/service/connection_monitoring.h"
#include "net/service/login_passwords.h"
#include "net/service/mail_send_usage.h"
#include "server/records/gen_systems.h"
namespace ovx::testing {

// The surroundings of a service, real and empty. Tests of higher floors put the account registry in:
//
//     TestSystems systems;
//     Accounts accounts{systems};
//     systems.accounts = systems.loginPasswords = &accounts;
class TestSystemsParts {
public:
    ThreadPool                           ownPool;
    MessageStore                         ownMessages;
    SettingsStoreIni<MailServerSettings> ownGeneral;
    DNSResolver                          ownDNS;
    AntiHammering                        ownAntiHammering{ownDNS};
    ConnectionMonitoring                 ownConnections;
    MailSendUsage                        ownSendUsage;
};
class TestSystems : private TestSystemsParts, public GenSystems {
public:
    TestSystems()
        : GenSystems{ownPool, ownMessages, ownGeneral, ownDNS, ownAntiHammering, ownConnections, ownSendUsage} {
        loginPasswords = &passwords;
    }

    struct Passwords : LoginPasswords {
        std::multimap<std::string, std::string, std::less<>> all;  // login, password
        std::vector<std::string> getLoginPasswords(std::string_view login) const override {
            std::vector<std::string> found;
            for (auto [i, end] = all.equal_range(login); i != end; ++i) found.push_back(i->second);
            return found;
        }
    } passwords;
};

}  // namespace ovx::testing
