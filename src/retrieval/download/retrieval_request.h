#pragma once
#include <optional>
#include <string_view>

#include "message/service_neighbours.h"
#include "platform/clock.h"
#include "records/retrieval/pop3_retr_auto.h"
#include "records/smtp/smtp_settings.h"
#include "service/service.h"
namespace ovx {

// As the intake and the accounts' logs know the service.
constexpr std::string_view retrievalSource = "POP3 Retrievals";

// One remote mailbox to be fetched: for a whole domain, or for one user.
struct RetrievalRequest {
    explicit RetrievalRequest(const POP3RetrAuto& retrieval) : connection(retrieval.connection), automatic(retrieval) {}
    RetrievalRequest(POP3RetrConnection mailbox, EmailAddress owner)
        : connection(std::move(mailbox)), user(std::move(owner)) {}

    POP3RetrConnection connection;
    std::optional<POP3RetrAuto> automatic;
    EmailAddress user;                       // when it is not automatic
    std::int64_t askedAt = platform::now();  // whoever gets the address later gets none of this mail

    std::string describe() const { return "Host=" + connection.host.str() + ":" + std::to_string(connection.port); }
};

// The services that collected mail passes. They outlive every download.
struct RetrievalNeighbours {
    MessageIntake& intake;
    SpamScoring& scoring;
    const SettingsOwner<SMTPSettings>& smtp;  // for its anti-spam settings
};

}  // namespace ovx
