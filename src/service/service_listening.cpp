#include "service/service_listening.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/text/strings.h"
#include "net/local_address.h"
#include "net/tls_context.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "service/service_listening_acceptor.h"
namespace ovx {
namespace {

constexpr std::chrono::milliseconds closingLimit = std::chrono::seconds(20);  // the loader ends the server after 30

// Where a service listens on the given ports.
void addEndpoints(ListenEndpoints& all, const ExtensionList& ports, bool implicitTLS,
                  const ServiceSettingsListening& settings, const MailServerSettings& general) {
    using Family = IPAddress::Family;
    const ExtensionList* named = findBindAddresses(settings, general);
    const ExtensionList addresses = named ? *named : ExtensionList();
    const IPLookupMode mode = ipLookupModeFromSetting(general.ipLookupMode.value);

    for (const std::string& text : ports.items()) {
        const auto port = std::uint16_t(textToInt(text));
        for (const std::string& address : addresses.items()) all.push_back({port, address, Family::v4, implicitTLS});
        if (!addresses.empty()) continue;
        for (const Family family : familiesToListenOn(mode)) all.push_back({port, {}, family, implicitTLS});
    }
}

// "25;587 of 192.0.2.7 and 25 of 192.0.2.8"; without an address where it is all of them.
std::string listPorts(const ListenEndpoints& endpoints) {
    std::map<std::string, ExtensionList> byAddress;
    for (const ListenEndpoint& endpoint : endpoints) {
        const std::string port = uintToString(endpoint.port);
        const bool isIPv6Alone = endpoint.family == IPAddress::Family::v6 && !byAddress[""].contains(port);
        byAddress[isIPv6Alone ? "::" : endpoint.address].add(port);
    }
    std::string text;
    for (const auto& [address, ports] : byAddress) {
        if (ports.empty()) continue;
        text.append(text.empty() ? "" : " and ").append(ports.join());
        if (!address.empty()) text.append(" of ").append(address);
    }
    return text;
}

}  // namespace

const ExtensionList* findBindAddresses(const ServiceSettingsListening& settings, const MailServerSettings& general) {
    if (settings.bindMethod.value == settings.ownAddresses) return &settings.bindIPs;
    return settings.bindMethod.value == settings.asGeneral && general.useBindIPs ? &general.bindIPs : nullptr;
}

ServiceListening::ServiceListening(const Identity& identity, GenSystems& systems, MessageId portNotOpened)
    : Service(identity, systems), portNotOpened_(portNotOpened), connections_(std::make_shared<ServiceConnections>()) {}

ServiceListening::~ServiceListening() { ServiceListening::deinit(); }

std::shared_ptr<const ServiceSettingsListening> ServiceListening::listeningSettings() const {
    return std::static_pointer_cast<const ServiceSettingsListening>(commonSettings());
}

Status ServiceListening::init() {
    const auto settings = listeningSettings();
    const auto general = systems().general.get();
    if (!settings->enabled) {
        deinit();
        return {};
    }
    connections_->setMaximum(settings->maxConnections);
    const Status certificate = loadCertificate();
    const bool offersTLS = !certificateInForce().certificate.empty();
    startTLSAllowed_ = settings->useSSLExplicit && offersTLS;
    const Status opened = openPorts(*settings, *general, offersTLS);
    return opened ? certificate : opened;
}

Status ServiceListening::openPorts(const ServiceSettingsListening& settings, const MailServerSettings& general,
                                   bool offersTLS) {
    ListenEndpoints wanted;
    addEndpoints(wanted, settings.ports, false, settings, general);
    std::string ports = settings.ports.join();
    if (settings.useSSLImplicit && offersTLS) {
        addEndpoints(wanted, settings.sslPorts, true, settings, general);
        ports += " and " + settings.sslPorts.join();
    }
    std::sort(wanted.begin(), wanted.end());

    std::scoped_lock hold(lock_);
    ListeningPorts open = acceptor_ ? acceptor_->ports() : ListeningPorts();
    if (acceptor_ && acceptor_->isRunning() && std::ranges::equal(wanted, open, {}, {}, &ListeningPort::endpoint)) {
        portTrouble_.clear();
        return {};
    }
    acceptor_ = {};  // what is open stays so, and whoever connects now waits a moment
    const auto mode = ipLookupModeFromSetting(general.ipLookupMode.value);
    const auto [closed, why] = changePorts(open, wanted, mode);
    if (closed.empty() || !open.empty())
        acceptor_ = makePoolJob<ServiceListeningAcceptor>(*this, mode, std::move(open));
    const bool accepts = acceptor_ && acceptor_->start();
    if (!accepts) acceptor_ = {};
    const bool ranBefore = std::exchange(initialised_, initialised_ || accepts);
    if (!closed.empty() || !accepts) {
        const std::string which = "port " + (closed.empty() ? ports : listPorts(closed));
        tellTrouble(portTrouble_, "Init Listening Ports", "Unable to listen on " + which + ".");
        return {portNotOpened_, withCause(which, why)};
    }
    if (ranBefore) log().logResult("Init Listening Ports", "Closed current listening ports.", true);
    portTrouble_.clear();
    log().logResult("Init Listening Ports", "Listening on port " + ports + ".", true);
    return {};
}

ServiceListening::CertificateFiles ServiceListening::chosenCertificate() const {
    const std::string name = listeningSettings()->sslCertificate;
    if (name.empty()) return {};
    const std::string path = baseFolder() + "certs\\" + name;
    return {platform::findAnyCase(path + ".crt"), platform::findAnyCase(path + ".key")};
}
ServiceListening::CertificateFiles ServiceListening::certificateInForce() const {
    std::scoped_lock hold(lock_);
    return certificate_;
}

Status ServiceListening::loadCertificate() {
    const auto settings = listeningSettings();
    CertificateFiles files = settings->usesTLS() ? chosenCertificate() : CertificateFiles();
    std::string trouble, whyNot, ignored;
    TLSContext inForce;
    if (!files.certificate.empty()) {
        inForce = serverTLSContext(files.certificate, files.key, whyNot);
        if (!inForce) files = certificateInForce();
        if (!inForce && !files.certificate.empty()) inForce = serverTLSContext(files.certificate, files.key, ignored);
    } else if (settings->usesTLS()) {
        whyNot = "none is chosen";
    }
    if (!whyNot.empty())
        trouble = (inForce ? "The former certificate stays in force: "
                           : "TLS is not offered, since the certificate cannot be used: ") +
                  whyNot + ".";
    if (inForce && hasExpired(inForce))
        trouble += std::string(trouble.empty() ? "" : " ") + "The certificate has expired.";
    std::scoped_lock hold(lock_);
    certificate_ = std::move(files);
    tellTrouble(certificateTrouble_, "Load Certificate", trouble);
    return whyNot.empty() ? Status() : settings->noCertificate(whyNot);
}
void ServiceListening::checkCertificate() { (void)loadCertificate(); }

// The log tells each trouble once.
void ServiceListening::tellTrouble(std::string& known, std::string_view action, const std::string& trouble) {
    if (std::exchange(known, trouble) != trouble && !trouble.empty()) log().logResult(action, trouble, false);
}

void ServiceListening::closeListeningPorts() {
    std::scoped_lock hold(lock_);
    acceptor_ = {};
}

void ServiceListening::requestStop() {
    {
        std::scoped_lock hold(lock_);
        if (acceptor_) acceptor_->requestStop();
    }
    connections_->requestStop();
}

void ServiceListening::deinit() {
    {
        std::scoped_lock hold(lock_);
        acceptor_ = {};
        if (initialised_) log().logResult("Init Listening Ports", "Closed all ports and connections.", true);
        initialised_ = false;
        portTrouble_.clear();
        certificateTrouble_.clear();
    }
    // Without the lock: connections may ask for it on their way out.
    (void)connections_->stopAll(closingLimit, ServiceListeningHandler::ofThisThread());
}

bool ServiceListening::isInitialised() const {
    std::scoped_lock hold(lock_);
    return initialised_;
}

bool ServiceListening::isReachedAt(const IPAddress& address, std::uint16_t port) const {
    const auto settings = listeningSettings();
    const auto general = systems().general.get();
    if (!settings->enabled || !settings->ports.contains(uintToString(port))) return false;
    const ExtensionList* const own = findBindAddresses(*settings, *general);
    if (!own) return isOfThisMachine(address);
    const IPLookupMode sameKind = address.isIPv4() ? IPLookupMode::ip4 : IPLookupMode::ip6;
    return std::ranges::any_of(own->items(), [&](const std::string& one) {
        const auto bound = resolveHostAddress(sameKind, one);
        const bool isAny = bound == IPAddress("0.0.0.0") || bound == IPAddress("::");
        return bound == address || (isAny && isOfThisMachine(address));
    });
}

void ServiceListening::settingsChanged() { connections_->wakeAll(); }

std::vector<int> ServiceListening::listeningPorts() const {
    std::scoped_lock hold(lock_);
    std::set<std::pair<bool, int>> ports;
    if (!acceptor_) return {};
    for (const ListeningPort& port : acceptor_->ports()) ports.emplace(port.endpoint.implicitTLS, port.number);
    std::vector<int> numbers;
    for (const auto& [implicitTLS, number] : ports) numbers.push_back(number);
    return numbers;
}

std::optional<ListenEndpoint> ServiceListening::plainEndpoint() const {
    std::scoped_lock hold(lock_);
    if (!acceptor_) return {};
    for (const ListeningPort& port : acceptor_->ports()) {
        if (port.endpoint.implicitTLS) continue;
        ListenEndpoint endpoint = port.endpoint;
        endpoint.port = port.number;
        return endpoint;
    }
    return {};
}

Service::Traffic ServiceListening::getTraffic() const {
    const auto totals = connections_->getTotals();
    const auto toKB = [](std::uint64_t bytes) { return (bytes + 512) / 1024; };
    return {toKB(totals.bytesIn), toKB(totals.bytesOut), totals.connections};
}

std::string ServiceListening::statusText() const {
    std::string text;
    if (isInitialised()) {
        for (const int port : listeningPorts()) text += (text.empty() ? "" : "/") + intToString(port);
        text = (text.empty() ? "Closed" : text) + " - ";
    }
    text += Service::statusText();
    if (connections_->isFull())
        text += " Full: \"Maximum connections\" is " + uintToString(listeningSettings()->maxConnections) + ".";
    std::scoped_lock hold(lock_);
    for (const std::string& trouble : {portTrouble_, certificateTrouble_})
        if (!trouble.empty()) text += " " + trouble;
    return text;
}

}  // namespace ovx
