#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey loggingErrors[] = {
    {MessageId::logAutoDeleteDaysIsZero,  "errorLoggingAutoDeleteTooShort"},
    {MessageId::logAutoCleanupTimeIsZero, "errorLoggingAutoCleanupTooShort"},
    {MessageId::logFileSizeIsZero,        "errorLoggingFileSizeTooShort"},
};
// clang-format on

void categoryFields(Fields& field, LogCategories::Entry& c) {
    field.shown("serviceName", [&] { return c.name; });
    field.shown("displayName", [&] { return c.displayName; });
    unsigned place = c.depth.value - 1;
    field.choice("depth", place, {"none", "normal", "normal-debug"}, 1);
    c.depth.value = place + 1;
}

// Those that are not posted keep their depth.
void categories(Fields& field, std::string_view key, LogCategories& all) {
    field.shownRecords(key, all.entries, categoryFields);
    field.posted(key, [&](const PostedValue& posted) {
        for (const JsonValue* element : posted.items())
            if (auto* category = all.find(element->get("serviceName").viewText()))
                (void)fieldsFromJson(*element, *category, categoryFields);
    });
}

}  // namespace

// clang-format off
void loggingFields(Fields& field, LoggingSettings& s) {
    field("enabled",                 s.enabled);
    field("useAutoDeleteAfterDays",  s.useAutoDeleteAfterDays);
    field("autoDeleteAfterDays",     s.autoDeleteAfterDays);
    field("autoCleanupLogsTimeMins", s.autoCleanupLogsTimeMins);
    field("cacheSizeKB",             s.cacheSizeKB);
    field("fileSizeKB",              s.fileSizeKB);
    categories(field, "services", s.categories);
}
// clang-format on

BaseVM getLogging(RAApi& api) { return showSettings<LoggingSettings>(api, loggingFields); }
BaseVM postLogging(RAApi& api) {
    return answerSave(api, "Update Logging Settings", updateFromForm<LoggingSettings>(api, loggingFields),
                      loggingErrors);
}

}  // namespace ovx
