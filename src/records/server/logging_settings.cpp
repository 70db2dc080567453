#include "records/server/logging_settings.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {

const LogCategories::Entry* LogCategories::find(std::string_view name) const {
    const auto found =
        std::find_if(entries.begin(), entries.end(), [&](const Entry& e) { return equalsNoCase(e.name, name); });
    return found == entries.end() ? nullptr : &*found;
}

LogFile::Level LoggingSettings::levelOf(std::string_view category) const {
    const auto* entry = categories.find(category);
    return enabled && entry ? LogFile::Level(entry->depth.value) : LogFile::Level::nothing;
}

void LoggingSettings::check(Checks& checks) {
    if (!enabled) return;
    checks.orOff(useAutoDeleteAfterDays, autoDeleteAfterDays, autoDeleteAfterDays > 0,
                 MessageId::logAutoDeleteDaysIsZero);
    if (useAutoDeleteAfterDays)
        checks.orUsual(autoCleanupLogsTimeMins, autoCleanupLogsTimeMins > 0, MessageId::logAutoCleanupTimeIsZero);
    checks.orUsual(fileSizeKB, fileSizeKB > 0, MessageId::logFileSizeIsZero);
}

std::vector<std::string> LoggingSettings::describe() const {
    if (!enabled) return {"Disabled"};
    std::vector<std::string> lines{"Enabled"};
    if (useAutoDeleteAfterDays) {
        lines.push_back("Auto-Delete: Enabled");
        lines.push_back("Auto-Delete After (Days): " + uintToString(autoDeleteAfterDays));
    } else {
        lines.push_back("Auto-Delete: Disabled");
    }
    lines.push_back("Log Size (KB): " + uintToString(fileSizeKB));
    return lines;
}

}  // namespace ovx
