#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/test_accounts.h"
#include "core/certificates.h"
#include "message/message_intake.h"
#include "net/testing/dialogue.h"
#include "smtp/smtp.h"
namespace ovx {

// For tests: takes every mail that is handed over, unless it is told not to.
class KeptMails : public MessageIntake {
public:
    struct Kept {
        std::string source;
        bool filter;
        EmailPtr mail;
        std::string text() const { return platform::readFile(mail->getTempFilePath()).value_or(""); }
    };
    bool addEmail(std::string_view source, bool filter, EmailPtr mail) override {
        std::scoped_lock hold(lock_);
        if (refuses) return false;
        all_.push_back({std::string(source), filter, std::move(mail)});
        return true;
    }
    std::vector<Kept> take() {
        std::scoped_lock hold(lock_);
        return std::exchange(all_, {});
    }
    std::atomic<bool> refuses{false};

private:
    std::mutex lock_;
    std::vector<Kept> all_;
};

using SMTPDialogue = Dialogue;

// For tests: the SMTP service of a server with the domain "example.com" and the users "ann" and "bob", whose password
// is "secret". It listens on free ports of this machine.
class TestSMTP : public TestAccounts {
public:
    TestSMTP() {
        domain("example.com");
        user("admin", "example.com");
        user("ann", "example.com");
        user("bob", "example.com");
        load();
        smtp.setBaseFolder(emails.folder().path());
        (void)platform::makeFolder(emails.folder() / "logs");
        (void)platform::makeFolder(emails.folder() / "certs");
        smtp.applyLogSettings(0, 5000, LogFile::Level::normal, 0);
        set([](SMTPSettings& s) {
            s.enabled = true;
            s.ports = s.sslPorts = ExtensionList("0");
            s.bindMethod.value = ServiceSettingsListening::ownAddresses;
            s.bindIPs.add("127.0.0.1");
        });
    }
    ~TestSMTP() { smtp.deinit(); }

    template <class Change>
    void set(Change&& change) {
        SMTPSettings settings = *smtp.settings().get();
        change(settings);
        smtp.applySettings(std::move(settings));
    }
    void useTLS() {
        SSLCertificateControl::Subject subject;
        subject.commonName = "localhost";
        (void)SSLCertificateControl::createKeyAndCertificate("own", emails.folder() / "certs\\", subject, 30, 2048);
        set([](SMTPSettings& s) {
            s.sslCertificate = "own";
            s.useSSLImplicit = s.useSSLExplicit = true;
        });
    }
    int port(std::size_t index = 0) const { return smtp.listeningPorts().at(index); }  // the one for TLS comes second
    std::string log() const { return platform::readFile(emails.folder() / "logs\\smtp_0.txt").value_or(""); }

    KeptMails mails;
    SMTP smtp{systems, mails};
};

}  // namespace ovx
