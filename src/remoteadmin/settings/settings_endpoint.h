#pragma once
#include <mutex>
#include <string_view>

#include "remoteadmin/settings/settings_api.h"
#include "remoteadmin/settings/settings_tables.h"
#include "server/mail_server.h"

// What all settings endpoints do, given a record and its field table. Each begins by reading the record's file if
// somebody has changed it by hand.
namespace ovx {

template <class Record>
Record getCurrentSettings(RAApi& api) {
    (void)api.server().loadChangedSettings<Record>();  // while the file cannot be read, what is in force is current
    return *api.server().getSettings<Record>();
}

template <class Record, class Table>
BaseVM showSettings(RAApi& api, Table&& table) {
    return makeResponseWith(fieldsToJson(getCurrentSettings<Record>(api), table));
}

// `change` gets a copy of the settings, to change it and hand it to the server.
template <class Record, class Change>
Status changeSettings(RAApi& api, Change&& change) {
    std::scoped_lock hold(api.context().changingSettings);
    if (const Status loaded = api.server().loadChangedSettings<Record>(); !loaded) return loaded;
    Record settings = *api.server().getSettings<Record>();
    return change(settings);
}

// What was posted is checked, put in force and saved; after a refusal nothing has changed.
template <class Record, class Table>
Status updateFromForm(RAApi& api, Table&& table) {
    return changeSettings<Record>(api, [&](Record& settings) {
        const Status read = fieldsFromForm(api.form(), settings, table);
        return read ? api.server().updateSettings(settings) : read;
    });
}

// The log line and the reply.
inline BaseVM answerSave(RAApi& api, std::string_view action, const Status& outcome, ErrorKeys errors = {},
                         std::string_view details = {}) {
    api.logOutcome(action, details, outcome);
    return outcome ? makeSaveResponse({.reinitRequired = true})
                   : makeErrorResponse(errorKeyOf(outcome.error(), errors));
}

}  // namespace ovx
