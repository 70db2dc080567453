#include "service/service_listening.h"

#include <algorithm>

#include "core/text/strings.h"
#include "net/dns/name_resolution.h"
#include "platform/clock.h"
#include "service/service_listening_acceptor.h"
namespace ovx {
namespace {

constexpr std::chrono::milliseconds closingLimit = std::chrono::seconds(30);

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
        if (mode != IPLookupMode::ip6) all.push_back({port, {}, Family::v4, implicitTLS});
        if (mode != IPLookupMode::ip4) all.push_back({port, {}, Family::v6, implicitTLS});
    }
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
    startTLSAllowed_ = settings->useSSLExplicit;

    ListenEndpoints wanted;
    addEndpoints(wanted, settings->ports, false, *settings, *general);
    std::string ports = settings->ports.join();
    if (settings->useSSLImplicit) {
        addEndpoints(wanted, settings->sslPorts, true, *settings, *general);
        ports += " and " + settings->sslPorts.join();
    }
    std::sort(wanted.begin(), wanted.end());

    std::scoped_lock hold(lock_);
    if (acceptor_ && acceptor_->isRunning() && wanted == endpoints_) return {};
    if (initialised_) {
        acceptor_ = {};
        log().logResult("Init Listening Ports", "Closed current listening ports.", true);
    }
    if (!settings->useSSLImplicit) connections_->countAllAsPlain();

    const auto mode = ipLookupModeFromSetting(general->ipLookupMode.value);
    auto acceptor = makePoolJob<ServiceListeningAcceptor>(*this, mode);
    if (!acceptor->open(wanted) || !acceptor->start()) {
        log().logResult("Init Listening Ports", "Unable to listen on port " + ports + ".", false);
        return portNotOpened_;
    }
    acceptor_ = std::move(acceptor);
    endpoints_ = std::move(wanted);
    initialised_ = true;
    log().logResult("Init Listening Ports", "Listening on port " + ports + ".", true);
    return {};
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
    }
    // Without the lock: connections may ask for it on their way out.
    (void)connections_->stopAll(closingLimit, ServiceListeningHandler::ofThisThread());
}

bool ServiceListening::isInitialised() const {
    std::scoped_lock hold(lock_);
    return initialised_;
}

void ServiceListening::settingsChanged() { connections_->wakeAll(); }

std::vector<int> ServiceListening::listeningPorts() const {
    std::scoped_lock hold(lock_);
    std::vector<int> ports;
    if (!acceptor_ || !acceptor_->isRunning()) return ports;
    for (const bool implicitTLS : {false, true})
        for (const int port : acceptor_->ports(implicitTLS)) ports.push_back(port);
    return ports;
}

std::optional<ListenEndpoint> ServiceListening::plainEndpoint() const {
    std::scoped_lock hold(lock_);
    if (!acceptor_ || !acceptor_->isRunning()) return {};
    const auto found = std::ranges::find(endpoints_, false, &ListenEndpoint::implicitTLS);
    if (found == endpoints_.end()) return {};
    ListenEndpoint endpoint = *found;
    if (endpoint.port == 0) endpoint.port = std::uint16_t(acceptor_->ports(false).front());
    return endpoint;
}

bool ServiceListening::isCrowded() const {
    const auto totals = connections_->getTotals();
    const std::uint64_t bytes = totals.bytesIn + totals.bytesOut;
    const bool isFull = connections_->isFull(false);
    const auto patience = std::chrono::seconds(listeningSettings()->idleTimeout) + closingLimit;
    std::scoped_lock hold(lock_);
    if (std::exchange(bytesSeen_, bytes) != bytes || !isFull) lastMove_ = platform::steadyNow();
    return isFull && platform::steadyNow() - lastMove_ <= patience;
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
    return text + Service::statusText();
}

}  // namespace ovx
