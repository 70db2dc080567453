#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "access/imap4.h"
#include "accounts/test_accounts.h"
#include "core/certificates.h"
#include "core/strings.h"
#include "net/tcp_command.h"
namespace ovx {

// For tests: a mail program whose conversation is written down, "> " before what it says and "< " before what it hears.
class IMAP4Dialogue {
public:
    explicit IMAP4Dialogue(int port) {
        (void)socket->connect("127.0.0.1", std::uint16_t(port));
        greeting = hear();
    }
    // Says the client's lines of the script, hears as many as it has of the server's, and answers what was said: the
    // same script when all is well.
    std::string follow(std::string_view script) {
        std::string said;
        for (const std::string& line : splitString(script, '\n')) {
            if (line.starts_with("> ")) {
                say(line.substr(2) + "\r\n");
                said += line + "\n";
            } else {
                said += "< " + hear() + "\n";
            }
        }
        return said;
    }
    // One command with all that it is answered, a line each, the tagged one last and without its tag.
    std::vector<std::string> ask(std::string_view command) {
        say("t " + std::string(command) + "\r\n");
        std::vector<std::string> lines;
        do lines.push_back(hear());
        while (!lines.back().starts_with("t ") && lines.back() != "(gone)");
        if (lines.back().starts_with("t ")) lines.back().erase(0, 2);
        return lines;
    }
    void say(std::string_view text) { (void)socket->send(text); }
    std::string hear() {
        std::string line;
        return socket->receiveLine(line, 100000, std::chrono::seconds(30)) ? line : "(gone)";
    }
    std::string greeting;
    std::unique_ptr<TCPCommand> socket = std::make_unique<TCPCommand>();
};

// For tests: the IMAP4 service of a server with the domain "example.com" and the users "ann" and "bob", whose password
// is "secret". It listens on free ports of this machine.
class TestIMAP4 : public TestAccounts, private RetrievalTrigger {
public:
    TestIMAP4() {
        Group group = *registry.findGroup(defaultGroupName);
        group.useDefaultDirs = group.usePermanentDirs = false;  // the inbox alone
        registry.groups.put(group);
        domain("example.com");
        user("ann", "example.com");
        user("bob", "example.com");
        load();
        imap4.setBaseFolder(emails.folder().path());
        (void)platform::makeFolder(emails.folder() / "logs");
        (void)platform::makeFolder(emails.folder() / "certs");
        imap4.applyLogSettings(0, 5000, LogFile::Level::normal, 0);
        set([](IMAP4Settings& s) {
            s.enabled = true;
            s.ports = s.sslPorts = ExtensionList("0");
            s.bindMethod.value = ServiceSettingsListening::ownAddresses;
            s.bindIPs.add("127.0.0.1");
        });
    }
    ~TestIMAP4() { imap4.deinit(); }

    template <class Change>
    void set(Change&& change) {
        IMAP4Settings settings = *imap4.settings().get();
        change(settings);
        imap4.applySettings(std::move(settings));
    }
    void useTLS() {
        SSLCertificateControl::Subject subject;
        subject.commonName = "localhost";
        (void)SSLCertificateControl::createKeyAndCertificate("own", emails.folder() / "certs\\", subject, 30, 2048);
        set([](IMAP4Settings& s) {
            s.sslCertificate = "own";
            s.useSSLImplicit = s.useSSLExplicit = true;
        });
    }
    int port(std::size_t index = 0) {  // the one for TLS comes second
        if (!imap4.isInitialised()) (void)imap4.init();
        return imap4.listeningPorts().at(index);
    }
    std::string log() const { return platform::readFile(emails.folder() / "logs\\imap4_0.txt").value_or(""); }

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
    // A client that has logged in and maybe selected a folder.
    IMAP4Dialogue connect(std::string_view user, std::string_view folder = {}) {
        IMAP4Dialogue client(port());
        client.ask("LOGIN " + std::string(user) + "@example.com secret");
        if (!folder.empty()) client.ask("SELECT \"" + std::string(folder) + "\"");
        return client;
    }

    IMAP4 imap4{systems, *this};
    std::vector<std::string> retrievalsTriggered;

private:
    Status triggerUserRetrievals(const IPAddress&, const EmailAddress& account, const POP3RetrUser&) override {
        retrievalsTriggered.push_back(account.getAddress());
        return {};
    }
};

}  // namespace ovx
