#include "delivery/outgoing/out_mail_send.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "delivery/outgoing/smtp_client_session.h"
#include "net/dns/dns_resolver.h"
#include "net/dns/name_resolution.h"
namespace ovx {
namespace {
constexpr int mostLookups = 10;  // for one domain and its parents, of each name server
constexpr std::size_t mostAddresses = 10;
constexpr unsigned mostSilentHosts = 5;  // in one attempt at a domain, which may name thousands

constexpr std::string_view noMXRecords = "Unable to obtain any valid MX records for the domain.";
constexpr std::string_view noNameServers = "Unable to obtain any valid DNS records.";
}  // namespace

std::shared_ptr<OutMailTransfer> makeOutMailSend(OutMailOrder order) {
    return std::make_shared<OutMailSend>(std::move(order));
}

OutMailSend::OutMailSend(OutMailOrder order, std::uint16_t mxPort, std::chrono::milliseconds timeout)
    : OutMailTransfer(std::move(order), timeout), mxPort_(mxPort) {}

void OutMailSend::deliver() {
    const std::string domain(recipients().front().getDomain());
    const OutgoingRoute* const own = settings().findStaticRoute(domain);
    Errand errand{.domain = domain,
                  .recipients = recipients(),
                  .route = own ? *own : settings().route,
                  .localIp = settings().useDefaultLocalIp ? settings().defaultLocalIp : "",
                  .mostTogether = mostTogether()};
    if (domain.empty()) {
        log().logResult("Validate Domain", "Domain=", false);
        errand.whyNever = "The domain is invalid.";
        return fail(errand, errand.whyNever);
    }
    const bool isToGeneralRelay = !own && errand.route.isRelay();
    if (isToGeneralRelay || !std::ranges::all_of(recipients(), [&](const auto& one) { return one.hasDomain(domain); }))
        errand.domain = "<any>";
    const auto* const binding = settings().findLocalIp(mail().getEnvelope().from.getDomain());
    if (binding && !isToGeneralRelay) errand.localIp = binding->ip;
    errand.route.isRelay() ? deliverToRelay(errand) : deliverToDomainServers(errand);
    logOutcomes(errand);
}

void OutMailSend::deliverToRelay(Errand& errand) {
    const OutgoingRoute& route = errand.route;
    if (const Status valid = route.validate(); !valid) {
        log().logError("Relay Settings Test", "Domain=" + errand.domain, valid);
        return fail(errand, "The email servers relay settings are invalid.");
    }
    if (tryHost(errand, route.relayHost, route.relayPort) || shouldStop()) return;
    const auto tell = [&](int port) {
        log().logResult("Relay Connect", route.relayHost + ":" + intToString(port), false);
    };
    if (route.useSsl && route.useImplicitSsl && route.implicitSslPort != route.relayPort) tell(route.implicitSslPort);
    tell(route.relayPort);
}

void OutMailSend::deliverToDomainServers(Errand& errand) {
    const OutgoingRoute& route = errand.route;
    const MXHosts mx = findMXHosts(errand);
    // Some routers say so of every name while they are offline: it counts when it is said again.
    if (mx.isMissing && isRepeated()) errand.whyNever = "The domain does not exist.";
    if (mx.records.size() == 1 && mx.records.front().text.empty()) {
        errand.whyNever = "The domain takes no mail.";
        return fail(errand, errand.whyNever);
    }
    if (!mx.records.empty()) return deliverToExchangers(errand, {systems(), mx.records, circumstancesOf(errand)});
    // A name server that is out of reach says nothing about the domain, whose mail must not go astray meanwhile.
    if (mx.isKnown && route.tryDomainIfNoMxFound)
        (void)tryHost(errand, errand.domain, mxPort_, true);
    else if (!mx.failure.empty())
        fail(errand, mx.failure);
}

void OutMailSend::deliverToExchangers(Errand& errand, MailExchangers exchangers) {
    bool isAnybodyThere = false;
    while (!errand.recipients.empty() && !shouldStop() && errand.silentHosts < mostSilentHosts) {
        const auto host = exchangers.next();
        if (!host && !isAnybodyThere) refuseToReturn(errand);
        if (!host) return;
        isAnybodyThere = true;
        const bool connected = tryAddresses(errand, host->name, host->addresses, mxPort_);
        if (errand.leadsHere)
            exchangers.wasThisServer();
        else if (connected && errand.route.tryOnlyFirstMxHostThatConnects)
            return;
    }
}
MailExchangers::Circumstances OutMailSend::circumstancesOf(const Errand& errand) const {
    const Accounts* const accounts = systems().accounts;
    const bool isBackedUp = accounts && accounts->isBackupDomain(errand.recipients.front().getDomain());
    const OutMailEnvelope& envelope = mail().getEnvelope();
    return {.isBackedUp = isBackedUp,
            .broughtBy = isBackedUp && envelope.isFromHost ? envelope.originalFromIp : IPAddress(),
            .port = mxPort_};
}

OutMailSend::MXHosts OutMailSend::findMXHosts(const Errand& errand) {
    using Outcome = DNSAnswer::Outcome;
    const OutgoingRoute& route = errand.route;
    MXHosts out;
    const auto ask = [&](std::string_view server) {
        DNSAnswer answer = lookUpMX(route, errand.domain, server);
        out.isKnown |= answer.outcome != Outcome::failed;
        if (answer.outcome != Outcome::failed) out.isMissing = answer.outcome == Outcome::noSuchName;
        out.records = std::move(answer.records);
        return answer.outcome == Outcome::found;
    };
    if (route.useDns) {
        for (const std::string& server : route.dns.items())
            if (!shouldStop() && ask(server)) return out;
        out.failure = noMXRecords;
        if (!route.tryAutoDetectIfGivenDnsFail) return out;
    }
    const std::size_t servers = systems().dns.getDetectedNameServers().size();
    log().logResult("Detect DNS's", "Found " + uintToString(servers) + " entries.", servers > 0);
    const bool found = servers > 0 && ask({});
    if (found)
        out.failure = {};
    else if (out.failure.empty())
        out.failure = servers > 0 ? noMXRecords : noNameServers;
    return out;
}

// Asks the given name server, or those of the machine when that is empty. Where a domain has no MX hosts, those of its
// parents may do.
DNSAnswer OutMailSend::lookUpMX(const OutgoingRoute& route, std::string domain, std::string_view server) {
    const DNSOptions options{.useCache = true, .stop = &stopSignal()};
    const std::string_view name = server.empty() ? "Using automatically detected DNS's" : server;
    DNSAnswer answer;
    for (int lookups = 0; lookups < mostLookups; ++lookups) {
        answer = server.empty() ? systems().dns.queryMXAnyServer(domain, options)
                                : systems().dns.queryMX(domain, server, options);
        std::string details = "DNS=" + std::string(name) + ", Domain=" + domain;
        if (answer) details += ": Found " + uintToString(answer.records.size()) + " records";
        log().logResult("MX Lookup", details, bool(answer));
        const bool mayAskParent = !answer && answer.outcome != DNSAnswer::Outcome::failed;
        if (!mayAskParent || !route.tryParentDomainIfNoMxFound || !toParentDomain(domain)) break;
    }
    return answer;
}

void OutMailSend::refuseToReturn(const Errand& errand) {
    logTransfer(errand, {}, 0, {}, leadsBack, false);
    fail(errand, leadsBack);
}

bool OutMailSend::tryHost(Errand& errand, std::string host, int port, bool everyAddress) {
    std::erase_if(host, [](char c) { return c == '[' || c == ']'; });  // of an address in place of a domain
    const auto addresses = resolveHostAddresses(getLookupMode(), host);
    if (std::ranges::find(addresses, circumstancesOf(errand).broughtBy) == addresses.end())
        return tryAddresses(errand, host, addresses, port, everyAddress);
    refuseToReturn(errand);
    return true;
}
bool OutMailSend::tryAddresses(Errand& errand, const std::string& host, const std::vector<IPAddress>& addresses,
                               int port, bool everyAddress) {
    if (addresses.empty()) {
        logTransfer(errand, host, port, {}, "Host IP lookup failed.", false);
        fail(errand, "Unable to connect to the destination SMTP.");
        return false;
    }
    bool connected = false, wasSilent = false;
    errand.leadsHere = errand.isContinued = false;
    for (std::size_t i = 0; i < std::min(addresses.size(), mostAddresses); i += !errand.isContinued) {
        const bool isOver = connected && !everyAddress && !errand.isContinued;
        if (errand.recipients.empty() || shouldStop() || isOver || !mayConnect(addresses[i])) break;
        const std::chrono::milliseconds begin = platform::steadyNow(),
                                        limit = std::min(getTimeout(), ConnectOptions().limit);
        const bool isThere = Session(*this, errand, host, addresses[i], port).run();
        connected |= isThere;
        if (!errand.isContinued)
            std::ranges::move(std::exchange(errand.refusedHere, {}), std::back_inserter(errand.recipients));
        wasSilent |= hasTimedOut() || (!isThere && platform::steadyNow() - begin >= limit);
        touch();  // a time-out ends that session only
    }
    errand.silentHosts += wasSilent;
    return connected;
}

void OutMailSend::logTransfer(const Errand& errand, std::string_view host, int port, std::string_view ip,
                              std::string_view text, bool success) const {
    std::string details = "Domain=" + errand.domain;
    if (!host.empty()) details.append(", Host=").append(host).append(":" + intToString(port));
    if (!ip.empty()) details.append(", IP=").append(ip);
    log().logResult("SMTP Transfer", details.append(": ").append(text), success);
}
void OutMailSend::logFailure(const Errand& errand, std::string_view text) const {
    failureLog().logResult("SMTP Transfer", "Domain=" + errand.domain + ": " + std::string(text), false);
}

void OutMailSend::logOutcomes(const Errand& errand) {
    if (!log().isDebug()) return;
    for (const QueuedMail::Waiting& one : mail().getWaiting(errand.recipients))
        log().logDebugResult(
            "SMTP Transfer",
            "Recipient=" + one.address.getAddress() + ", Host=" + one.outcome.host + ": " + one.outcome.text.str(),
            false);
}

void OutMailSend::note(const Errand& errand, const std::vector<EmailAddress>& recipients, std::size_t start,
                       const RecipientOutcome& word) {
    for (std::size_t i = start; i < recipients.size(); ++i) {
        mail().note(recipients[i], word);
        if (!word.isTemporaryReply())
            logFailure(errand, "Recipient Rejected: " + recipients[i].getAddress() + " (" + word.text.str() + ")");
    }
}
void OutMailSend::fail(const Errand& errand, std::string_view text) {
    using Verdict = RecipientOutcome::Verdict;
    const bool isOver = !errand.whyNever.empty();
    note(errand, errand.recipients, 0,
         isOver ? RecipientOutcome{Verdict::hostRefuses, errand.whyNever} : RecipientOutcome{Verdict::hostFails, text});
}

}  // namespace ovx
