#pragma once
#include "access/imap4/imap4_known_messages.h"
#include "message/service_neighbours.h"
#include "records/access/imap4_settings.h"
#include "service/service_listening.h"
namespace ovx {

// Lets mail programs work with the folders and messages of an account.
class IMAP4 : public WithSettings<ServiceListening, IMAP4Settings> {
public:
    IMAP4(GenSystems& systems, RetrievalTrigger& retrievals);
    ~IMAP4() override { deinit(); }  // before the members that its connections use

    // What its sessions share.
    struct Shared {
        const SettingsStoreIni<IMAP4Settings>& settings;  // a session asks anew for each command
        RetrievalTrigger& retrievals;
        IMAP4KnownMessages messages{};
    };

private:
    // Makes a session; it stands beside that class.
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override;

    Shared shared_;
};

}  // namespace ovx
