#pragma once
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/jobs/thread_pool.h"
#include "platform/mutex.h"
#include "service/service.h"
#include "service/service_connections.h"
#include "service/service_listening_acceptor.h"
#include "service/service_listening_handler.h"
namespace ovx {

// The list that says where a service listens; null for all addresses.
const ExtensionList* findBindAddresses(const ServiceSettingsListening& settings, const MailServerSettings& general);

// A service that listens on plain and implicit-TLS ports and gives each connection a handler. A protocol derives from
// it `WithSettings` and makes the handlers:
//
//     class POP3 : public WithSettings<ServiceListening, POP3Settings> {
//     public:
//         explicit POP3(GenSystems& systems);
//         ~POP3() override { deinit(); }  // before the members that its connections use
//     private:
//         std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection c) override {
//             return std::make_shared<POP3Handler>(*this, std::move(c));
//         }
//     };
class ServiceListening : public Service {
public:
    ServiceListening(const Identity& identity, GenSystems& systems, MessageId portNotOpened);
    ~ServiceListening() override;

    // Opens the ports that the settings name. When they are others than before, connections stay; those of a disabled
    // service end. When one of them cannot be opened, those that were open stay. A certificate that cannot be used is a
    // failure, too, and leaves the former one in force, also when the settings name another one now. Without any it
    // speaks on its plain ports alone and offers no TLS, until it is called again.
    Status init() override;
    void requestStop() override;
    // Waits until every connection has had its last words. One that calls it itself is not waited for, and still gets
    // its answer out before it ends.
    void deinit() override;
    bool isInitialised() const override;
    void closeListeningPorts();  // connections stay
    void checkCertificate();     // tells what is wrong with it in the log and the status; call it now and then

    std::vector<int> listeningPorts() const;              // sorted, plain and TLS ports apart
    std::optional<ListenEndpoint> plainEndpoint() const;  // the first port that speaks without TLS, while it is open
    // Whether its settings have it answer there, without TLS.
    bool isReachedAt(const IPAddress& address, std::uint16_t port) const;
    bool hasTraffic() const override { return true; }
    Traffic getTraffic() const override;
    std::string statusText()
        const override;  // "25/587/465 - 3 connections - 12 KB in and 10 KB out.", and what is wrong

protected:
    // Called on the accepting thread, so it must not wait. Without a handler the connection is closed.
    virtual std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) = 0;
    void settingsChanged() override;  // lets the connections look whether they may stay

private:
    friend class ServiceListeningAcceptor;
    friend class ServiceListeningHandler;
    std::shared_ptr<const ServiceSettingsListening> listeningSettings() const;
    Status openPorts(const ServiceSettingsListening& settings, const MailServerSettings& general, bool offersTLS);
    Status loadCertificate();
    struct CertificateFiles {
        std::string certificate, key;
    };
    CertificateFiles chosenCertificate() const;  // empty without one
    CertificateFiles certificateInForce() const;
    void tellTrouble(std::string& known, std::string_view action, const std::string& trouble);

    const MessageId portNotOpened_;
    const std::shared_ptr<ServiceConnections> connections_;
    std::atomic<bool> startTLSAllowed_{false};

    mutable platform::Mutex lock_;
    bool initialised_ GUARDED_BY(lock_) = false;
    std::string portTrouble_ GUARDED_BY(lock_);
    std::string certificateTrouble_ GUARDED_BY(lock_);
    CertificateFiles certificate_ GUARDED_BY(lock_);  // the last that could be used
    PoolJob<ServiceListeningAcceptor> acceptor_ GUARDED_BY(lock_);
};

}  // namespace ovx
