// How many mails of 10 KB a second the SMTP service takes, each safe on disk before its "250", over some connections at
// once; beside how many files of that size as many threads write and flush on the same disk in the same run.
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "accounts/test_accounts.h"
#include "core/certificates.h"
#include "delivery/accepted_mail_spool.h"
#include "net/testing/dialogue.h"
#include "seconds_for.h"
#include "smtp/smtp.h"
using namespace ovx;

namespace {

constexpr int rounds = 4, mailsPerRound = 1024;

std::string makeMail() {
    std::string mail = "From: <eve@far.org>\r\nTo: <ann@example.com>\r\nSubject: Hello\r\n\r\n";
    while (mail.size() < 10 * 1024) mail.append(70, 'x').append("\r\n");
    return mail;
}
const std::string mail = makeMail();

// Keeps each mail as the sorter does, but has brought it to its mailbox at once.
class Spool : public MessageIntake {
public:
    explicit Spool(const std::string& folder) : spool_(folder) {}
    bool addEmail(std::string_view source, bool filter, EmailPtr mail) override {
        SortingRecord record;
        record.source = source;
        record.filter = filter;
        auto places = spool_.add({{mail.get(), &record, true}});
        if (places.empty()) return false;
        spool_.remove(std::move(places.front()));
        return true;
    }

private:
    AcceptedMailSpool spool_;
};

struct Server : TestAccounts {
    Server() {
        domain("example.com");
        user("ann", "example.com");
        load();
        smtp.setBaseFolder(folder);
        SSLCertificateControl::Subject subject;
        subject.commonName = "localhost";
        for (const char* name : {"logs", "certs"}) (void)platform::makeFolder(folder + name);
        SMTPSettings settings;
        settings.enabled = settings.useSSLImplicit = true;
        settings.ports = settings.sslPorts = ExtensionList("0");
        settings.sslCertificate = "own";
        settings.bindMethod.value = SMTPSettings::ownAddresses;
        settings.bindIPs.add("127.0.0.1");
        smtp.applySettings(settings);
        smtp.applyLogSettings(64, 10'000, LogFile::Level::normal, 0);
        if (!SSLCertificateControl::createKeyAndCertificate("own", folder + "certs\\", subject, 30, 2048).empty() ||
            !smtp.init())
            std::abort();
    }
    ~Server() { smtp.deinit(); }

    const std::string folder = emails.folder().path();
    Spool intake{folder};
    SMTP smtp{systems, intake};
};

class Client {
public:
    Client(int port, bool tls) : talk_(port) {
        if (tls && !talk_.socket->startClientTLS("")) std::abort();
        talk_.follow("<\n> HELO client\n<");
    }
    void send() {
        say("MAIL FROM:<eve@far.org>\r\nRCPT TO:<ann@example.com>\r\nDATA\r\n", {"250", "250", "354"});
        say(mail + ".\r\n", {"250"});
    }

private:
    void say(std::string_view text, std::initializer_list<std::string_view> codes) {
        if (!talk_.socket->send(text)) std::abort();
        for (const std::string_view code : codes)
            if (!talk_.hear().starts_with(code)) std::abort();
    }
    Dialogue talk_;
};

// Each of the threads does its share of a round.
template <class Work>
double secondsOfRound(int threads, Work&& work) {
    return secondsFor(1, [&] {
        std::vector<std::thread> all;
        for (int t = 0; t < threads; ++t)
            all.emplace_back([&, t] {
                for (int i = t; i < mailsPerRound; i += threads) work(t);
            });
        for (std::thread& thread : all) thread.join();
    });
}

double secondsForFiles(int threads) {
    const TestFolder folder;
    std::atomic<int> number = 0;
    return secondsOfRound(threads, [&](int) {
        platform::File file(folder / std::to_string(++number), platform::File::Open::createNew);
        if (!file.write(mail) || !file.flush()) std::abort();
    });
}

}  // namespace

int main() {
    Server server;
    std::printf("%-6s %12s %10s %10s %8s\n", "", "connections", "mails/s", "files/s", "ratio");
    for (const bool tls : {false, true})
        for (const int connections : {1, 8, 64}) {
            std::vector<std::unique_ptr<Client>> clients;
            for (int i = 0; i < connections; ++i)
                clients.push_back(std::make_unique<Client>(server.smtp.listeningPorts()[tls], tls));
            double mails = 0, files = 0;
            for (int round = 0; round < rounds; ++round) {
                mails += secondsOfRound(connections, [&](int t) { clients[std::size_t(t)]->send(); });
                files += secondsForFiles(connections);
            }
            constexpr double count = rounds * mailsPerRound;
            std::printf("%-6s %12d %10.0f %10.0f %8.2f\n", tls ? "TLS" : "plain", connections, count / mails,
                        count / files, files / mails);
        }
}
