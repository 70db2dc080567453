#include "core/text/base64.h"
#include "tools/diagnostics/smtp_way_in.h"
namespace ovx {
namespace {

constexpr std::string_view area = "Outgoing Email";

class RelayTest {
public:
    RelayTest(const TestRun& run, const OutgoingRoute& route, const std::string& prefix)
        : run_(run), route_(route), prefix_(prefix) {}

    void run() {
        using Failure = SMTPWayIn::Failure;
        const Failure failure = way_.open();
        const std::string relay = "relay " + way_.serverText(), other = way_.otherServerText();
        switch (failure) {
            case Failure::none: return logIn();
            case Failure::connect: cannotConnect(way_.serverText()); break;
            case Failure::ssl: cannotStartSSL(way_.serverText()); break;
            case Failure::reconnect:
                if (!other.empty()) cannotStartSSL(other);
                return find("Unable to re-connect to " + relay + " after SSL rejection.", supportsSSL);
            case Failure::greeting:
            case Failure::hello: return refused("EHLO", hasAccess);
            case Failure::startTLS: return refused("STARTTLS", "Check the relay supports TLS.");
            case Failure::tls:
                return find("Unable to start TLS with " + relay + ".", "Check the relay supports either SSL or TLS.");
        }
        if (!other.empty()) cannotConnect(other);
    }

private:
    static constexpr std::string_view hasAccess = "Check spelling and that this computer has access to the relay.";
    static constexpr std::string_view supportsSSL = "Check the relay supports SSL.";

    void cannotConnect(const std::string& server) { find("Unable to connect to relay " + server + ".", hasAccess); }
    void cannotStartSSL(const std::string& server) {
        find("Unable to start SSL with relay " + server + ".", supportsSSL);
    }

    void logIn() {
        if (!route_.usesAuth()) return;
        constexpr std::string_view supportsAuth = "Check the relay supports SMTP Auth.";
        const std::string &user = route_.relayUser, &password = route_.relayPass.text;
        int verdict = 0;
        if (probe_.ask("AUTH PLAIN") == 334) {
            verdict = probe_.ask(base64Encode('\0' + user + '\0' + password));
        } else {
            if (!probe_.isConnected()) return refused("AUTH PLAIN", supportsAuth);
            if (probe_.ask("AUTH LOGIN") != 334) return refused("AUTH LOGIN", supportsAuth);
            verdict = probe_.ask(base64Encode(user));
            if (verdict == 334) verdict = probe_.ask(base64Encode(password));
        }
        if (verdict != 235) refused("login details", "Check login details and that the relay supports SMTP Auth.");
    }

    void refused(std::string_view what, std::string_view solution) {
        if (!probe_.wasSent())
            return find("Unable to send " + std::string(what) + " to relay " + way_.serverText() + ".", hasAccess);
        find("Relay " + way_.serverText() + " rejected connection with '" + probe_.reply() + "'.", solution);
    }
    void find(const std::string& message, std::string_view solution) { run_.find(area, prefix_ + message, solution); }

    const TestRun& run_;
    const OutgoingRoute& route_;
    const std::string& prefix_;
    SMTPProbe probe_{run_.lookupMode(), run_.servers, run_.stop};
    SMTPWayIn way_{run_, probe_, route_, route_.relayHost, route_.relayPort};
};

void testNameServers(const TestRun& run, const OutgoingRoute& route, const std::string& prefix) {
    const auto noneWorks = [&](std::string_view why) {
        run.find(area, prefix + std::string(why), "Provide at least 1 valid DNS host.");
    };
    const DNSOptions options{.useCache = false, .stop = &run.stop};
    if (!route.useDns) {
        if (run.dns().getDetectedNameServers().empty()) return noneWorks("Unable to auto-detect any DNS's.");
        if (!run.dns().queryMXAnyServer(TestedServers::wellKnownDomain, options))
            noneWorks("Unable to query any of the auto-detected DNS's.");
        return;
    }
    if (route.dns.empty()) return noneWorks("No DNS's given.");
    bool oneWorks = false;
    for (const std::string& server : route.dns.items()) {
        if (run.isStopped()) return;
        if (run.dns().queryMX(TestedServers::wellKnownDomain, server, options))
            oneWorks = true;
        else
            run.find(area, prefix + "Unable to query DNS " + server + ".",
                     "Check spelling and that this computer has access to the DNS.");
    }
    if (!oneWorks) noneWorks("Unable to query any of the provided DNS's.");
}

}  // namespace

void testRoute(const TestRun& run, const OutgoingRoute& route, const std::string& prefix) {
    if (route.isRelay()) return RelayTest(run, route, prefix).run();
    testNameServers(run, route, prefix);
    if (route.useSsl && route.requireSsl)
        run.find(area, prefix + "Using SSL in Independent mode, some SMTP's do not support SSL.",
                 "Either set SSL mode 'None' or do not 'Only Allow Secure Connections'.");
}

}  // namespace ovx
