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
    api.shown().show(settings);
    return makeResponseWith(fieldsToJson(std::move(settings), table));
}

// What somebody changed in the form is put in force and saved; after a refusal nothing has changed.
template <class Record, class Table>
Status updateFromForm(RAApi& api, Table&& table) {
    return api.server().changeSettings<Record>([&](Record& settings) {
        const POSTReader form = api.form();
        EditedRecord<Record> edited = api.shown().edit(form, settings);
        if (const Status read = fieldsFromForm(form, edited.made, table); !read) return read;
        if (api.shown().isOutdated(form, edited)) return refuseOutdatedList();
        edited.putInto(settings);
        const Status updated = api.server().updateSettings(settings);
        if (updated) api.shown().goOn(form, std::move(edited.made));
        return updated;
    });
}

inline BaseVM makeRefusal(const Status& refusal, ErrorKeys errors) {
    if (auto entry = refusedEntryIn(refusal)) return makeErrorResponse(entry->error, std::move(entry->data));
    return makeErrorResponse(errorKeyOf(refusal.error(), errors));
}

// The log line and the reply.
inline BaseVM answerSave(RAApi& api, std::string_view action, const Status& outcome, ErrorKeys errors = {},
                         std::string_view details = {}) {
    api.logOutcome(action, details, outcome);
    return outcome ? makeSaveResponse({.reinitRequired = true}) : makeRefusal(outcome, errors);
}

}  // namespace ovx
