#pragma once
#include "server/mail_server.h"
namespace ovx {

// For whoever replaces the files of the anti-spam databases: meanwhile nobody uses or saves them, and afterwards they
// are read anew.
class AntiSpamDataAtRest {
public:
    explicit AntiSpamDataAtRest(MailServer& server) : smtp_(server.services().smtp) {
        smtp_.suspendAntiSpamDatabases();
    }
    ~AntiSpamDataAtRest() { smtp_.reloadAntiSpamDatabases(); }
    AntiSpamDataAtRest(const AntiSpamDataAtRest&) = delete;
    AntiSpamDataAtRest& operator=(const AntiSpamDataAtRest&) = delete;

private:
    SMTP& smtp_;
};

}  // namespace ovx
