#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/text/number_list.h"
#include "records/filtering/filter_action_settings.h"
namespace ovx {
void readValue(const SettingsFileIni& file, std::string_view key, NumberList& value);
void writeValue(SettingsFileIni& file, std::string_view key, const NumberList& value, const WriteOptions&);

// One external virus scanner: how to start it, how to read its verdict, what it scans, and what happens to a message in
// which it finds something. Actions are moved about with core/text/list_moves.h.
// clang-format off
struct AntivirusScannerSettings {
    enum Origin : unsigned { incoming, outgoing, all };  // to somebody here, to nobody here
    enum Priority : unsigned { low, normal, high };

    bool        enabled = true;
    std::string name;
    std::string application;
    std::string arguments;                     // "%s" is the file to scan; may hold tags
    NumberList  returnValues = usualCodes();   // the exit codes that mean a virus
    bool        checkForFileDeletion = false;  // a virus is what makes it delete the file, whatever its exit code
    bool        scanEntireMail       = false;  // the raw message too
    bool        scanBodyParts        = true;   // also the texts that are shown as the message
    bool        useFailureIsVirus    = true;   // when the scanner still fails after many tries
    bool        hideWindow           = true;   // kept for those who edit it; programs have no window
    unsigned    scanOrigin           = all;
    unsigned    scanPriority         = normal;
    std::vector<AntivirusFilterActionSettings> actions;

    bool operator==(const AntivirusScannerSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",              r.enabled);
        field("name",                 r.name);
        field("application",          r.application);
        field("arguments",            r.arguments);
        field("returnvalue",          r.returnValues);
        field("checkforfiledeletion", r.checkForFileDeletion);
        field("scanentiremail",       r.scanEntireMail);
        field("scanbodyparts",        r.scanBodyParts);
        field("usefailureisvirus",    r.useFailureIsVirus);
        field("hidewindow",           r.hideWindow);
        field("scanorigin",           r.scanOrigin);
        field("scanpriority",         r.scanPriority);
        field("actions",              r.actions);
    }
    void readValues(const SettingsFileIni&);  // switches off a scanner that makes no sense

    Status validate(MissingFiles missing = MissingFiles::refused) const;  // a disabled one needs only its name

    // What it says of a file: a virus or none. Nothing when it says neither, since it failed.
    std::optional<bool> reportsVirus(int exitCode) const;

    std::string getReturnValueText() const { return returnValues.toText(); }
    [[nodiscard]] bool setReturnValueText(std::string_view text) { return returnValues.parse(text); }

    // Each takes only what is valid.
    Status addAction(const AntivirusFilterActionSettings& action);
    Status updateAction(std::size_t index, const AntivirusFilterActionSettings& action);
    std::string describeAction(std::size_t index) const;  // "1 - Strip all infected parts."

    void applyPreset(unsigned index);  // the program and how it is called; all else stays

private:
    static NumberList usualCodes();
};
// clang-format on

std::string_view getScanPriorityName(unsigned priority);

// Scanners whose command lines are known.
inline constexpr unsigned antivirusPresetCount = 13;
std::string_view getAntivirusPresetName(unsigned index);
std::string_view getAntivirusPresetWebSite(unsigned index);

}  // namespace ovx
