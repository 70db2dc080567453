#pragma once
#include "records/service/service_settings_listening.h"
namespace ovx {

// The settings of the POP3 service; the file "pop3.ini".
struct POP3Settings : ServiceSettingsListening {
    POP3Settings() : ServiceSettingsListening({.index = 1, .ports = "110", .sslPorts = "995"}) {}
    bool operator==(const POP3Settings&) const = default;
    Status validate() const { return firstFault(*this); }
};

}  // namespace ovx
