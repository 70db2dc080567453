#pragma once
#include <array>
#include <string_view>

#include "platform/service_registration.h"
namespace ovx {

// The server as a service that starts with the machine, and the way between that and an application that a person
// starts.
constexpr std::string_view serviceName = "QUENBYTE_OVX7_SERVICE";
constexpr std::string_view serviceDisplayName = "Orvex Mail Server 7";
constexpr std::string_view serviceDescription =
    "Provides email services using SMTP, POP3, IMAP4, WebMail, SPAM Filtering, Content Filtering, Antivirus Filtering, "
    "TLS encryption and more.";
constexpr std::array<std::string_view, 6> earlierServiceNames{"QUENBYTE_ORVEXMAILSERVER2", "QUENBYTE_OVX2_SERVICE",
                                                              "QUENBYTE_OVX3_SERVICE",     "QUENBYTE_OVX4_SERVICE",
                                                              "QUENBYTE_OVX5_SERVICE",     "QUENBYTE_OVX6_SERVICE"};

[[nodiscard]] bool stopAndRemoveService(std::string_view name);  // true when it is not installed

// Each starts a helper that waits until the running server has let go of the lock file, then starts the other form.
// The caller ends the server.
[[nodiscard]] bool switchToApplication(std::string_view program, std::string_view lockFile, bool hide);
[[nodiscard]] bool switchToService(std::string_view service, std::string_view lockFile);

}  // namespace ovx
