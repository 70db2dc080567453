#pragma once
#include "records/ldap/ldap_settings.h"
#include "service/service_listening.h"
namespace ovx {

// Lets mail programs look up addresses in the directories that `LDAPToolCompile` has made.
class LDAP : public WithSettings<ServiceListening, LDAPSettings> {
public:
    explicit LDAP(GenSystems& systems);
    ~LDAP() override { deinit(); }  // before the settings that its connections use

    Status init() override;  // takes TLS out of the settings: it is never offered

private:
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override;
};

}  // namespace ovx
