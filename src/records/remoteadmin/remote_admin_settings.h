#pragma once
#include <string>

#include "core/files/paths.h"
#include "records/service/service_settings_listening.h"
namespace ovx {

// The settings of the Remote Admin service; the file "remoteadmin.ini".
struct RemoteAdminSettings : ServiceSettingsListening {
    RemoteAdminSettings() : ServiceSettingsListening({.index = 5, .ports = "9000", .sslPorts = "9100"}) {}

    std::string defaultTemplateDir = "remoteadmin\\";  // the folder of the browser's pages; empty serves none

    bool operator==(const RemoteAdminSettings&) const = default;

    void check(Checks& checks) {
        const bool hasOwnAddresses = bindMethod.value == ownAddresses;
        ServiceSettingsListening::check(checks);
        if (!hasOwnAddresses || bindMethod.value == ownAddresses) return;
        bindMethod.value = ownAddresses;  // nobody opens it to the world by mistake
        bindIPs = ExtensionList("127.0.0.1");
    }
    Status validate() const { return firstFault(*this); }

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettingsListening::eachField(r, field);
        field("defaulttemplatedir", r.defaultTemplateDir);
    }
    void readValues(const SettingsFileIni&) { defaultTemplateDir = normalizeFolderPath(defaultTemplateDir); }
};

}  // namespace ovx
