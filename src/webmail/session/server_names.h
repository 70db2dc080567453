#pragma once
#include <string>

#include "core/catalogue/message_store.h"
#include "service/gen_systems.h"
namespace ovx {

// How the server names itself in the mail that WebMail writes.
struct ServerNames {
    explicit ServerNames(const GenSystems& systems) {
        const auto general = systems.general.get();
        const std::string name = systems.messages.getAppText(MessageId::serverNameAndVersion);
        const std::string company = systems.messages.getAppText(MessageId::serverCompany);
        host = general->primaryDomain;
        administrator = general->adminEmail;
        mailer = name + " WebMail (by " + company + ")";
        receivedComment = company + " " + name;
    }

    std::string host, mailer, receivedComment;
    EmailAddress administrator;
};

}  // namespace ovx
