// How many mails of 10 KB a second the SMTP service takes, each safe on disk before its "250", over some connections at
// once; and how many reach a hundred mailboxes, from the first byte that a client says to the file that a user finds.
// Once with all checks against spam that look things up or remember them; the answers of other servers are known by
// then. Beside it, how many files of that size as many threads write and flush, and rename for a mailbox, on the same
// disk in the same run.
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "core/crypto/certificates.h"
#include "delivery/outgoing/out_mail_send.h"
#include "seconds_for.h"
#include "smtp/smtp.h"
#include "testing/delivery/test_delivery.h"
#include "testing/net/dialogue.h"
#include "testing/net/dns_test_server.h"
using namespace ovx;

namespace {

// Measures an SMTP service that runs in this process, with clients that each keep one connection
// and one thread. The mail goes either to a spool that forgets it at once or through the real
// sorter to the mailboxes, depending on the Kind. Each round of mails is followed by a round of
// plain files with the same number of threads, and the sums of both give the printed rates. Any
// unexpected reply or failed step aborts the program, so a refused mail cannot pass for a fast
// one.
constexpr int rounds = 4, mailsPerRound = 1024, mailboxes = 100;

// A head of 63 bytes and 142 lines of 72 make 10,287 bytes. The text ends with a line end and has
// no line that begins with a dot, so a client can send it unchanged and add only the closing dot.
std::string makeMail() {
    std::string mail = "From: <eve@far.org>\r\nTo: <user@example.com>\r\nSubject: Hello\r\n\r\n";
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
        // The mail is written to the spool before the answer, and an empty result becomes false.
        // Removing its place straight away keeps the spool from growing over the rounds.
        auto places = spool_.add({{mail.get(), &record}});
        if (!places) return false;
        spool_.remove(std::move(places->front()));
        return true;
    }

private:
    AcceptedMailSpool spool_;
};

// The first two use the Spool above and differ only in the checks against spam; the third uses the
// real sorter, and its time runs until the spool is empty.
enum class Kind { taken, checked, delivered };

struct Server : TestAccounts {
    // The member smtp is declared last, so the sorter, the spool and the flag `delivers` exist
    // when its initialiser chooses between them.
    explicit Server(Kind kind)
        : delivers(kind == Kind::delivered),
          smtp(systems, delivers ? static_cast<MessageIntake&>(sorter) : spool, outMail.inquiry()) {
        domain("example.com");
        for (int i = 0; i < mailboxes; ++i) user("user" + std::to_string(i), "example.com");
        load();
        change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
        for (Service* service : {static_cast<Service*>(&smtp), static_cast<Service*>(&sorter)})
            service->setBaseFolder(folder);
        SSLCertificateControl::Subject subject;
        subject.commonName = "localhost";
        // The folders have to exist before the certificate is written into one of them further
        // down.
        for (const char* name : {"logs", "certs"}) (void)platform::makeFolder(folder + name);
        SMTPSettings settings;
        settings.enabled = settings.useSSLImplicit = true;
        settings.ports = settings.sslPorts = ExtensionList("0");
        settings.sslCertificate = "own";
        settings.bindMethod.value = SMTPSettings::ownAddresses;
        settings.bindIPs.add("127.0.0.1");
        if (kind == Kind::checked) switchChecksOn(settings.spam);
        smtp.applySettings(settings);
        smtp.applyLogSettings(64, 10'000, LogFile::Level::normal, 0);
        // The order matters: the certificate named in the settings is made before the service
        // starts with it, and the sorter is started only if mail is to be delivered.
        if (!SSLCertificateControl::createKeyAndCertificate("own", folder + "certs\\", subject, 30, 2048).empty() ||
            !smtp.init() || (delivers && !sorter.init()))
            std::abort();
    }
    ~Server() { smtp.deinit(); }
    void switchChecksOn(SPAMSettings& spam) {
        names.addTXT("far.org", "v=spf1 ip4:127.0.0.1 -all");
        spam.useSpam = spam.useDNS = true;
        spam.dns = ExtensionList(names.address());
        spam.useNeverSpamWhenRelaying = false;
        spam.useSPF = spam.useDKIM = spam.useSenderDomainCheck = spam.useSpamRBL = spam.useTarpitting = true;
        spam.useSpamWhiteList = spam.useSpamBlackList = true;
        // Neither list names the address of the clients, so both are searched without deciding
        // anything.
        spam.spamWhiteList = IPGate("10.1.2.3");
        spam.spamBlackList = IPGate("10.3.2.1");
        SPAMRBL list("black");
        list.dnsLookupStr = list.ip6DNSLookupStr = "####REVERSEFROMIP####.black.test";
        if (!spam.addSpamRBL(list)) std::abort();
    }
    void waitForMailboxes() const {
        while (!listAcceptedMails(folder).empty()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    const bool delivers;
    const std::string folder = emails.folder().path();
    DNSTestServer names;
    Spool spool{folder};
    OutMail outMail{systems, makeOutMailSend};
    NoFilters filters;
    Sorter sorter{systems, outMail, filters, filters};
    SMTP smtp;
};

class Client {
public:
    Client(int port, bool tls) : talk_(port) {
        if (tls && !talk_.socket->startClientTLS("")) std::abort();
        talk_.follow("<\n> HELO client\n<");
    }
    void send(int number) {
        const std::string recipient = "user" + std::to_string(number % mailboxes) + "@example.com";
        // All three commands go out in one piece and the three replies are read afterwards, which
        // saves two round trips for each mail. The recipients take turns: number 1023 goes to
        // user23.
        say("MAIL FROM:<eve@far.org>\r\nRCPT TO:<" + recipient + ">\r\nDATA\r\n", {"250", "250", "354"});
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
                // Threads take numbers in steps: of 8 threads, number 3 does 3, 11 and so on up to
                // 1019, 128 in all. The counts used here divide 1024 evenly, so no thread has more
                // to do than another.
                for (int i = t; i < mailsPerRound; i += threads) work(t, i);
            });
        for (std::thread& thread : all) thread.join();
    });
}

double secondsForFiles(int threads, bool rename) {
    // Removed only after the time has been taken, so the deletion of the files is not counted.
    const TestFolder folder;
    return secondsOfRound(threads, [&](int, int number) {
        const std::string name = folder / std::to_string(number);
        platform::File file(name, platform::File::Open::createNew);
        if (!file.write(mail) || !file.flush() || (rename && !platform::renameOver(name, name + ".txt"))) std::abort();
    });
}

void measure(const char* what, Kind kind, bool tls, std::initializer_list<int> connectionCounts) {
    Server server(kind);
    const bool delivers = server.delivers;
    for (const int connections : connectionCounts) {
        std::vector<std::unique_ptr<Client>> clients;
        // The flag serves as index: the port at 0 is the plain one, the port at 1 the one for TLS.
        for (int i = 0; i < connections; ++i)
            clients.push_back(std::make_unique<Client>(server.smtp.listeningPorts()[tls], tls));
        for (int i = 0; i < mailboxes; ++i) clients[0]->send(i);  // a mailbox is opened for its first mail
        double mails = 0, files = 0;
        for (int round = 0; round < rounds; ++round) {
            mails += secondsOfRound(connections, [&](int t, int i) { clients[std::size_t(t)]->send(i); });
            if (delivers) mails += secondsFor(1, [&] { server.waitForMailboxes(); });
            // Taken after every round of mails and not once at the end, so that both sums see the
            // disk in a similar state.
            files += secondsForFiles(connections, delivers);
        }
        constexpr double count = rounds * mailsPerRound;
        // The last column divides times, which is the same as mails/s by files/s: 4096 mails in 2
        // s beside 4096 files in 1 s give 2048, 4096 and 0.50.
        std::printf("%-16s %12d %10.0f %10.0f %8.2f\n", what, connections, count / mails, count / files, files / mails);
    }
}

}  // namespace

int main() {
    std::printf("%-16s %12s %10s %10s %8s\n", "", "connections", "mails/s", "files/s", "ratio");
    measure("taken", Kind::taken, false, {1, 8, 64});
    measure("taken over TLS", Kind::taken, true, {1, 8, 64});
    measure("checked", Kind::checked, false, {1, 8, 64});
    measure("in its mailbox", Kind::delivered, false, {8, 64});
}
