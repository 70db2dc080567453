#pragma once
#include "net/records/service_settings_listening.h"
namespace ovx {

struct POP3Settings : ServiceSettingsListening {
    POP3Settings() : ServiceSettingsListening({.index = 1, .ports = "110", .sslPorts = "995"}) {}
    bool operator==(const POP3Settings&) const = default;
};

}  // namespace ovx
