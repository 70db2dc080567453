#include <algorithm>
#include <list>

#include "net/local_address.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "tools/diagnostics/test_run.h"
namespace ovx {
namespace {

struct Listener {
    std::string name;
    std::shared_ptr<const ServiceSettingsListening> settings;
    bool isUsable = true;
};
struct Problem {
    std::string message, solution;
};

// Opens the ports of a service as it would itself, and holds them.
class HeldPorts {
public:
    HeldPorts(const TestRun& run, const ServiceSettingsListening& settings) : run_(run), settings_(settings) {
        if (settings.enabled) problem = open();
    }
    std::optional<Problem> problem;  // the first

private:
    std::optional<Problem> open() {
        const auto general = run_.general();
        const ExtensionList* addresses = findBindAddresses(settings_, *general);
        if (addresses && addresses->empty()) {
            const std::string where = addresses == &general->bindIPs ? " in General Settings." : ".";
            return Problem{"No bind IPs provided" + where, "Set at least 1 bind IP" + where};
        }
        for (const std::string& port : settings_.ports.items())
            if (settings_.useSSLImplicit && settings_.sslPorts.contains(port))
                return Problem{"Unable to listen on port " + port +
                                   " as both the normal and SSL ports are configured to use this port.",
                               "Please specify 2 different ports."};
        if (!addresses) return openEverywhere();
        for (std::size_t i = 0; i < addresses->getItemCount() && !run_.isStopped(); ++i)
            if (auto failure = openAt(addresses->getItem(i), i == 0)) return failure;
        return {};
    }

    std::optional<Problem> openAt(const std::string& entry, bool isFirst) {
        const auto address = resolveHostAddress(mode_, entry);
        if (!address)
            return Problem{"Unable to convert " + entry + " to a bind-able IP.",
                           "Check spelling and that this computer has access to the host address."};
        for (const Port& port : ports())
            if (!sockets_.emplace_back(mode_).listenOn(port.number(), *address))
                return Problem{"Unable to listen on " + port.kind + entry + ":" + port.text + ".",
                               isFirst
                                   ? "This port may be in use by another application or the bind IP is not a local IP."
                                   : "This port may be in use by another application, the bind IP is not a local IP or "
                                     "the port may already be in use by another bind IP in this list."};
        return {};
    }

    std::optional<Problem> openEverywhere() {
        using Family = IPAddress::Family;
        for (const Port& port : ports())
            for (const Family family : familiesToListenOn(mode_))
                if (!sockets_.emplace_back(mode_).listenAny(port.number(), family))
                    return Problem{(family == Family::v4 ? "Unable to listen on IP4 " : "Unable to listen on IP6 ") +
                                       port.kind + port.text + ".",
                                   "This port may be in use by another application."};
        return {};
    }

    struct Port {
        std::string kind, text;
        std::uint16_t number() const { return std::uint16_t(textToInt(text)); }
    };
    std::vector<Port> ports() const {
        std::vector<Port> all;
        for (const std::string& port : settings_.ports.items()) all.push_back({"port ", port});
        if (settings_.useSSLImplicit)
            for (const std::string& port : settings_.sslPorts.items()) all.push_back({"SSL port ", port});
        return all;
    }

    const TestRun& run_;
    const ServiceSettingsListening& settings_;
    const IPLookupMode mode_ = run_.lookupMode();
    std::list<TCPSocket> sockets_;
};

void testClosedPorts(const TestRun& run) {
    const MailServer& server = run.server;
    std::vector<Listener> listeners = {{"SMTP", server.getSettings<SMTPSettings>()},
                                       {"POP3", server.getSettings<POP3Settings>()},
                                       {"IMAP4", server.getSettings<IMAP4Settings>()},
                                       {"LDAP", server.getSettings<LDAPSettings>()},
                                       {"WebMail", server.getSettings<WebMailSettings>()}};
    if (server.getRemoteAdmin()) listeners.push_back({"Remote Admin", server.getSettings<RemoteAdminSettings>()});

    // Each by itself, and then each of those that work beside each other one.
    for (const bool besideOthers : {false, true})
        for (Listener& one : listeners) {
            if (!one.isUsable || run.isStopped()) continue;
            const HeldPorts held(run, *one.settings);
            if (held.problem) {
                one.isUsable = false;
                run.find(one.name, held.problem->message, held.problem->solution);
            }
            if (!besideOthers || !one.isUsable) continue;
            for (const Listener& other : listeners)
                if (&other != &one && other.isUsable && HeldPorts(run, *other.settings).problem)
                    run.find(one.name, "Port conflict with " + other.name, "Check settings.");
        }
}

}  // namespace

void testListeningPorts(const TestRun& run) {
    run.tell("Testing listening ports...");
    const bool wasRunning = run.server.isInitialised();
    if (wasRunning) run.server.closeListeningPorts();
    testClosedPorts(run);
    if (!wasRunning) return;
    MailServer::Errors errors;
    run.server.initAgain(errors);
    run.server.initRemoteAdmin(errors);
    // Also after a stop: a port that stays closed is no guess.
    for (const MessageId error : errors) run.add({"General", run.server.getMessage(error)});
}

}  // namespace ovx
