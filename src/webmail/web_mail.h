#pragma once
#include <memory>

#include "message/service_neighbours.h"
#include "records/webmail/web_mail_settings.h"
#include "service/service_listening.h"
namespace ovx {

// Lets browsers read, write and sort mail and look after their account, and visitors sign up. Sessions outlive a new
// initialisation.
class WebMail : public WithSettings<ServiceListening, WebMailSettings> {
public:
    WebMail(GenSystems& systems, MessageIntake& sorter, RetrievalTrigger& retrievals);
    ~WebMail() override;

    Status init() override;
    void onTick() override;  // idle sessions end

private:
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override;

    struct Shared;  // by all connections
    const std::unique_ptr<Shared> shared_;
};

}  // namespace ovx
