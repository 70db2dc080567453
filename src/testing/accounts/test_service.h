#pragma once
#include <string>
#include <utility>

#include "core/crypto/certificates.h"
#include "testing/accounts/test_accounts.h"
namespace ovx {

// For tests: a listening service for the users "ann" and "bob" of the domain "example.com", whose password is "secret".
// It listens on free ports of this machine.
template <class Service>
class TestService : public TestAccounts {
public:
    template <class... Around>
    explicit TestService(Around&... around) : service(systems, around...) {
        domain("example.com");
        user("ann", "example.com");
        user("bob", "example.com");
        load();
        service.setBaseFolder(emails.folder().path());
        (void)platform::makeFolder(emails.folder() / "logs");
        (void)platform::makeFolder(emails.folder() / "certs");
        service.applyLogSettings(0, 5000, LogFile::Level::normal, 0);
        set([](auto& s) {
            s.enabled = true;
            s.ports = s.sslPorts = ExtensionList("0");
            s.bindMethod.value = s.ownAddresses;
            s.bindIPs.add("127.0.0.1");
        });
    }
    ~TestService() { service.deinit(); }

    template <class Change>
    void set(Change&& change) {  // the service's settings
        auto settings = *service.settings().get();
        change(settings);
        service.applySettings(std::move(settings));
    }
    void useTLS() {  // before it listens
        SSLCertificateControl::Subject subject;
        subject.commonName = "localhost";
        (void)SSLCertificateControl::createKeyAndCertificate("own", emails.folder() / "certs\\", subject, 30, 2048);
        set([](auto& s) {
            s.sslCertificate = "own";
            s.useSSLImplicit = s.useSSLExplicit = true;
        });
    }
    int port(std::size_t index = 0) {  // the one for TLS comes second
        if (!service.isInitialised()) (void)service.init();
        return service.listeningPorts().at(index);
    }
    std::string log() const {
        return platform::readFile(emails.folder() / "logs\\" + service.getName() + "_0.txt").value_or("");
    }

    Accounts::OpenAccount open(std::string_view user) {
        auto account = accounts.openAccount("TEST", user, "example.com", false);
        return account ? *account : nullptr;
    }
    // A new message; answers its UID.
    std::uint32_t deliver(std::string_view user, std::string_view folder, std::string_view text, MailFlags flags = {}) {
        const std::string path = emails.folder() / "mail.txt";
        (void)platform::replaceFile(path, text);
        const auto uid = open(user)->insertFinishedFile("TEST", path, folder, flags);
        return uid ? *uid : 0;
    }

    Service service;
};

}  // namespace ovx
