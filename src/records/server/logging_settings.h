#pragma once
#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "core/logs/log_file.h"
#include "core/settings/checks.h"
namespace ovx {

// The logs of the server, each with how much it tells and the number of the file that it writes now.
// clang-format off
struct LogCategories {
    struct Entry {
        std::string_view name, displayName;
        Choice<1, 3, 2>  depth{};  // nothing, normal lines, debug lines too
        unsigned         logNumber = 0;

        bool operator==(const Entry&) const = default;
        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("depth", r.depth);
            field("logno", r.logNumber);
        }
    };
    std::array<Entry, 13> entries{{{"mailsystem", "Email System"},
                                   {"accounts", "Accounts"},
                                   {"smtp", "SMTP"},
                                   {"pop3", "POP3"},
                                   {"imap4", "IMAP4"},
                                   {"webmail", "WebMail"},
                                   {"ldap", "LDAP"},
                                   {"remoteadmin", "Remote Admin"},
                                   {"outmail", "Outgoing Email"},
                                   {"outmailfail", "Outgoing Email Recipient Failures"},
                                   {"pop3retr", "POP3 Retrievals"},
                                   {"contentfiltering", "Content Filtering"},
                                   {"antivirusfiltering", "Antivirus Filtering"}}};
    bool operator==(const LogCategories&) const = default;
    // Letter case does not count; null when there is none of that name.
    const Entry* find(std::string_view name) const;
    Entry* find(std::string_view name) { return const_cast<Entry*>(std::as_const(*this).find(name)); }
};
inline std::vector<LogCategories::Entry> itemsOf(const LogCategories& all) {
    return {all.entries.begin(), all.entries.end()};
}
inline void setItems(LogCategories& all, const std::vector<LogCategories::Entry>& items) {
    std::copy(items.begin(), items.end(), all.entries.begin());
}
// clang-format on
// Each category is a section of the file itself, whatever the key.
inline void readValue(const SettingsFileIni& file, std::string_view, LogCategories& value) {
    for (auto& e : value.entries)
        if (const auto* section = file.getSection(e.name)) readFields(*section, e);
}
inline void writeValue(SettingsFileIni& file, std::string_view, const LogCategories& value, const WriteOptions& o) {
    for (const auto& e : value.entries) writeFields(*file.addSection(e.name), e, o);
}

// What every log of the server has in common; the file "logging.ini".
// clang-format off
struct LoggingSettings {
    bool          enabled             = true;
    unsigned      autoDeleteAfterDays = 60;
    unsigned      cacheSizeKB         = 0;  // 0: every line is written at once
    unsigned      fileSizeKB          = 500;
    LogCategories categories;
    unsigned      autoCleanupLogsTimeMins = 720;  // between two clean-ups
    bool          useAutoDeleteAfterDays  = false;

    bool operator==(const LoggingSettings&) const = default;

    // How much the log of that name tells; nothing at all while logging is off.
    LogFile::Level levelOf(std::string_view category) const;
    void check(Checks& checks);
    Status validate() const { return firstFault(*this); }
    std::vector<std::string> describe() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",                 r.enabled);
        field("autodeleteafterdays",     r.autoDeleteAfterDays);
        field("cachesizekb",             r.cacheSizeKB);
        field("filesizekb",              r.fileSizeKB);
        field("",                        r.categories);
        field("autocleanuplogstimemins", r.autoCleanupLogsTimeMins);
        field("useautodeleteafterdays",  r.useAutoDeleteAfterDays);
    }
};
// clang-format on

}  // namespace ovx
