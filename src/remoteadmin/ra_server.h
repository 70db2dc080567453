#pragma once
#include <memory>

#include "remoteadmin/ra_sessions.h"
#include "server/mail_system.h"
#include "service/service_listening.h"
namespace ovx {

// Lets the administrator run the server from a browser or a script. His sessions and their jobs go on when the server
// is initialised anew.
class RAServer : public WithSettings<ServiceListening, RemoteAdminSettings>, public ToolOwner {
public:
    explicit RAServer(MailSystem& system);
    ~RAServer() override;
    static std::unique_ptr<Service> create(MailSystem& system) { return std::make_unique<RAServer>(system); }

    Status init() override;
    void onTick() override;
    void requestToolsStop() override;
    void stopTools() override;

    HTTPSessions& sessions() { return sessions_; }  // they answer its requests

private:
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override;

    RAContext context_;
    RASessions sessions_;
};

}  // namespace ovx
