#pragma once
#include <array>
#include <cstdint>
namespace ovx {

// The server's data as an administrator chooses among them for a backup or a restore, with what each part weighs.
struct BackupSections {
    enum Index { config, accounts, mails, logs, outMail, ldap, certs, dkim, templates, bayes, count };
    struct Entry {
        bool selected = false;
        std::uint32_t sizeKB = 0, files = 0;
        bool operator==(const Entry&) const = default;
    };
    std::array<Entry, count> entries;

    bool operator==(const BackupSections&) const = default;
    Entry& operator[](std::size_t index) { return entries[index]; }
    const Entry& operator[](std::size_t index) const { return entries[index]; }

    void reset(bool selected) { entries.fill({.selected = selected}); }
    void clearCounts() {
        for (Entry& entry : entries) entry = {.selected = entry.selected};
    }
    static BackupSections all() {
        BackupSections sections;
        sections.reset(true);
        return sections;
    }
};

}  // namespace ovx
