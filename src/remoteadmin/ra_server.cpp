/*
 * Runs the administration service: it owns the context that all sessions share and the sessions
 * themselves, and gives each new connection an HTTP handler that works on them. Each tick clears
 * away expired sessions and ended jobs. The destructor closes the connections first, then ends the
 * sessions and last stops the jobs.
 */
#include "remoteadmin/ra_server.h"

#include "http/service_http_handler.h"
namespace ovx {
namespace {

constexpr unsigned mostSessions = 100;
constexpr std::chrono::seconds sessionIdleLimit{600};
constexpr std::chrono::seconds toolsStopLimit{15};  // well within what the loader grants the whole server

}  // namespace

RAServer::RAServer(MailSystem& system)
    : WithSettings({"remoteadmin", "Remote Admin", MessageId::remoteAdminSettingsNotLoaded,
                    MessageId::remoteAdminSettingsNotSaved},
                   system.server().getContext(), MessageId::remoteAdminPortNotOpened),
      context_{system, log()},
      sessions_(context_, settings()) {}

RAServer::~RAServer() {
    deinit();  // before the members that its connections use
    stopTools();
}

Status RAServer::init() {
    // Set again at each initialisation; sessions that have not expired are kept.
    sessions_.setLimits(mostSessions, sessionIdleLimit, true);
    sessions_.expireSessions();
    return ServiceListening::init();
}

void RAServer::onTick() {
    sessions_.expireSessions();
    context_.endingJobs.dropEnded();
}

void RAServer::requestToolsStop() { sessions_.endAllSessions(); }

void RAServer::stopTools() {
    // Sessions end before the jobs are stopped, so that none of them is left to start another
    // while the limit runs.
    requestToolsStop();
    context_.endingJobs.stopAll(toolsStopLimit);
}

std::shared_ptr<ServiceListeningHandler> RAServer::createHandler(ServiceListeningHandler::Connection connection) {
    return std::make_shared<ServiceHTTPHandler>(std::move(connection), sessions_);
}

}  // namespace ovx
