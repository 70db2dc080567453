#pragma once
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
    Record settings = getCurrentSettings<Record>(api);
    api.shown().keep(api.path(), settings);
    return makeResponseWith(fieldsToJson(std::move(settings), table));
}

// What somebody changed in the form is put in force and saved; after a refusal nothing has changed. Without a look at
// the settings before, every key that he names counts.
template <class Record, class Table>
Status updateFromForm(RAApi& api, Table&& table) {
    ShownRecords& shown = api.shown();
    return api.server().changeSettings<Record>([&](Record& settings) {
        const Record* seen = shown.find<Record>(api.path());
        EditedRecord<Record> edited(seen ? *seen : settings);
        if (const Status read = fieldsFromForm(api.form(), edited.made, table); !read) return read;
        edited.putInto(settings);
        const Status updated = api.server().updateSettings(settings);
        if (updated && seen) shown.keep(api.path(), std::move(edited.made));  // not what it never showed
        return updated;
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
