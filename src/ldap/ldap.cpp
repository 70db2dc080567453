#include "ldap/ldap.h"

#include "core/crypto/digests.h"
#include "ldap/protocol/ldap_session.h"
namespace ovx {
namespace {

// Joins a session to its socket. LDAP has neither a greeting nor last words.
class LDAPHandler : public ServiceListeningHandler, private LDAPConnection {
public:
    LDAPHandler(const LDAP& service, Connection connection)
        : ServiceListeningHandler(std::move(connection), 1024, Reading::blocks), ldap_(service) {}

private:
    void replyIpBlocked() override { session_.refuseClient(); }
    void replyTooManyConnections() override { session_.refuseClient(); }
    void sendGreeting() override {}
    void handleBytes(std::string_view bytes) override { session_.handleBytes(bytes); }
    void sendClosing() override {}

    std::shared_ptr<const LDAPSettings> ldapSettings() const override { return ldap_.settings().get(); }
    bool send(std::string_view bytes) override { return sendBytes(bytes); }
    bool isRightPassword(const LDAPDatabaseSettings& database, std::string_view given) override {
        const SaslLogin login{"LDAP: " + database.name, std::string(given)};  // no mailbox has that name
        const Status tried = systems().antiHammering.tryLogin(loginPlace(), login, [&]() -> Result<std::string> {
            if (!equalSecrets(given, database.pass.text)) return MessageId::incorrectPassword;
            return login.user;
        });
        if (!tried) makeGuesserPay(login.user);
        return bool(tried);
    }
    bool isEnding() const override { return shouldStop() || !isConnected(); }
    void close() override { closeConnection(); }

    const LDAP& ldap_;
    LDAPSession session_{*this, log()};
};

}  // namespace

LDAP::LDAP(GenSystems& systems)
    : WithSettings({"ldap", "LDAP", MessageId::ldapSettingsNotLoaded, MessageId::ldapSettingsNotSaved}, systems,
                   MessageId::ldapPortNotOpened) {}

Status LDAP::init() {
    if (const auto now = settings().get(); now->useSSLExplicit || now->useSSLImplicit) {
        LDAPSettings plain = *now;
        plain.useSSLExplicit = plain.useSSLImplicit = false;
        applySettings(std::move(plain));
    }
    return ServiceListening::init();
}

std::shared_ptr<ServiceListeningHandler> LDAP::createHandler(ServiceListeningHandler::Connection connection) {
    return std::make_shared<LDAPHandler>(*this, std::move(connection));
}

}  // namespace ovx
