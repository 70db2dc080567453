#pragma once
#include "records/service/service_settings_listening.h"
namespace ovx {

// The settings of the IMAP4 service; the file "imap4.ini".
// clang-format off
struct IMAP4Settings : ServiceSettingsListening {
    IMAP4Settings() : ServiceSettingsListening({.index = 2, .ports = "143", .sslPorts = "993", .idleTimeout = 1800}) {}

    bool subscribeAutomatically  = false;  // the list of subscribed folders follows CREATE, DELETE and RENAME
    bool autoExpungeDeletedMails = false;  // a message that STORE marks as deleted goes at once

    bool operator==(const IMAP4Settings&) const = default;
    Status validate() const { return firstFault(*this); }

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettingsListening::eachField(r, field);
        field("subscribeautomatically",  r.subscribeAutomatically);
        field("autoexpungedeletedmails", r.autoExpungeDeletedMails);
    }
};
// clang-format on

}  // namespace ovx
