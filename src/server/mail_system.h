#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "core/thread_pool.h"
#include "core/timed_event.h"
#include "server/mail_server.h"
#include "server/records/mail_system_control.h"
#include "server/records/monitoring_strings.h"
namespace ovx {
class MailSystem;

// Builds the service that administers the server from afar; it belongs to a floor above.
using RemoteAdminFactory = std::function<std::unique_ptr<Service>(MailSystem&)>;

// The mail engine with its heartbeat: once a second it looks what is due, such as settings files that changed, saving,
// old logs and requests to initialise the server anew. The outcome of each goes to the server's log.
class MailSystem {
public:
    using Errors = MailServer::Errors;

    explicit MailSystem(ThreadPool& pool, const RemoteAdminFactory& remoteAdmin = {});
    ~MailSystem();
    MailServer& server() { return server_; }

    // For a server that starts with its machine, which may need a while; `stop` ends the wait.
    void waitForMachine(const platform::WakeUp& stop);
    bool loadSettings(Errors& errors);
    bool initServer(Errors& errors);
    void deinit();
    bool isInitialised() const;
    bool save(Errors& errors);
    // Ends the heartbeat, saves, and stops every service. Jobs may still be left behind in the pool: then the process
    // must end without destructors.
    void shutDown();

    MailSystemControl& control() { return control_; }
    const MailSystemMonitoringStrings& status() const { return status_; }
    void refreshStatus();
    [[nodiscard]] bool writeSetupReport(std::string_view path) const;

private:
    class Heartbeat;
    void tick();

    MailServer server_;
    MailSystemControl control_;
    MailSystemMonitoringStrings status_;
    PoolJob<Heartbeat> heartbeat_;
};

}  // namespace ovx
