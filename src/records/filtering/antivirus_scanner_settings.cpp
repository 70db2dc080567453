#include "records/filtering/antivirus_scanner_settings.h"

#include <algorithm>
#include <array>

#include "core/files/paths.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::string_view anyBut0 = "1:*", ofClamAV = "1";

struct ScannerPreset {
    std::string_view name, webSite, application, arguments;
    bool checkForFileDeletion;
    std::string_view virusCodes = anyBut0;
};
// clang-format off
constexpr std::array<ScannerPreset, antivirusPresetCount> scannerPresets{{
    {"Norton Antivirus",               "https://www.broadcom.com",  "navw32.exe",    R"(/b- /automation "%s")", true},
    {"Symantec Antivirus Scan Engine", "https://www.broadcom.com",  "savsecls.exe",  R"(-mode scan "%s")", false, "1:2"},
    {"McAfee VirusScan",               "https://www.mcafee.com",    "scan.exe",      R"(/noboot /nobreak /nomem /silent /unzip "%s")", false, "12:13,19"},
    {"Sophos Antivirus",               "https://www.sophos.com",    "sav32cli.exe",  R"(-sc -s -nb -all "%s")", false, "3"},
    {"Grisoft AVG 32Bit",              "https://www.avg.com",       "avgscanx.exe",  R"(/arc /heur /clean /scan="%s")", true},
    {"Grisoft AVG 64Bit",              "https://www.avg.com",       "avgscana.exe",  R"(/arc /heur /clean /scan="%s")", true},
    {"F-Prot Antivirus",               "https://www.f-prot.com",    "fpscan.exe",    R"(/archive=99 "%s")", false, "1:3,9:11,65:67,73:75"},
    {"avast! Professional Edition",    "https://www.avast.com",     "ashcmd.exe",    R"(/c /i /p /s /t=a "%s")", false, "1"},
    {"ClamWin",                        "https://www.clamwin.com",   "clamscan.exe",  R"(--database="C:\Documents and Settings\All Users\.clamwin\db" "%s")", false, ofClamAV},
    {"eScan Antivirus",                "https://www.escanav.com",   "avpdos32.exe",  R"(/m /p /b /s /y "%s")", false, "2:5"},
    {"CA eTrust Antivirus",            "https://www.ca.com",        "Inocmd32.exe",  R"(-arc -nex "%s")", false, "101"},
    {"ESET Antivirus",                 "https://www.eset.com",      R"(C:\Program Files\ESET\ESET File Security\ecls.exe)",
     R"(/base-dir="C:\Program Files\ESET\ESET File Security\Modules" /no-boots /arch /mail /sfx /rtp /adware /unsafe /unwanted /suspicious /heur /adv-heur /clean-mode=none /no-quarantine "%s")", false, "1,50"},
    {"Kaspersky Antivirus",            "https://www.kaspersky.com", "avp.exe",       R"(scan /i4 /fe "%s")", false, "101:102"},
}};
// clang-format on

NumberList listOf(std::string_view codes) {
    NumberList list;
    (void)list.parse(codes);
    return list;
}
bool isClamAV(std::string_view application) {
    const std::string_view program = getFileNamePart(application);
    return program == "clamscan" || program == "clamdscan";
}

}  // namespace

void readValue(const SettingsFileIni& file, std::string_view key, NumberList& value) {
    (void)value.parse(file.getValue(key).value_or(""));  // a scanner without the key has no such codes
}
void writeValue(SettingsFileIni& file, std::string_view key, const NumberList& value, const WriteOptions&) {
    file.setValue(key, value.toText());
}

NumberList AntivirusScannerSettings::usualCodes() { return listOf(anyBut0); }

std::optional<bool> AntivirusScannerSettings::reportsVirus(int exitCode) const {
    constexpr unsigned firstOfShells = 126;  // which tell so that a program is not there or was killed
    const auto code = unsigned(exitCode);
    // "Any but 0" is also what stands there when nobody knew the codes.
    const NumberList codes = returnValues == usualCodes() && isClamAV(application) ? listOf(ofClamAV) : returnValues;
    if (codes.contains(code) && !(codes.isOpen() && code >= firstOfShells)) return true;
    if (code == 0 || codes.contains(0)) return false;
    return {};
}

void AntivirusScannerSettings::readValues(const SettingsFileIni&) {
    scanOrigin = std::min<unsigned>(scanOrigin, all);
    scanPriority = std::min<unsigned>(scanPriority, high);
}

Status AntivirusScannerSettings::validate(MissingFiles missing) const {
    if (name.empty()) return MessageId::invalidName;
    if (!enabled) return {};
    const bool isThere =
        missing == MissingFiles::accepted || !platform::fileIsAbsent(platform::findAnyCase(application));
    if (application.empty() || !isThere) return MessageId::antivirusApplicationDoesNotExist;
    if (!checkForFileDeletion && returnValues.isEmpty()) return MessageId::invalidApplicationReturnValue;
    if (actions.empty()) return MessageId::noScannerActions;
    for (const auto& action : actions)
        if (const Status valid = action.validate(missing); !valid) return valid;
    return {};
}

Status AntivirusScannerSettings::addAction(const AntivirusFilterActionSettings& action) {
    const Status valid = action.validate();
    if (valid) actions.push_back(action);
    return valid;
}
Status AntivirusScannerSettings::updateAction(std::size_t index, const AntivirusFilterActionSettings& action) {
    const Status valid = action.validate();
    if (valid) actions[index] = action;
    return valid;
}
std::string AntivirusScannerSettings::describeAction(std::size_t index) const {
    return std::to_string(index + 1) + " - " + actions[index].describe();
}

void AntivirusScannerSettings::applyPreset(unsigned index) {
    if (index >= scannerPresets.size()) return;
    const ScannerPreset& preset = scannerPresets[index];
    application = preset.application;
    arguments = preset.arguments;
    checkForFileDeletion = preset.checkForFileDeletion;
    returnValues = listOf(preset.virusCodes);
    scanEntireMail = false;
    hideWindow = true;
    useFailureIsVirus = false;  // or one that fails for some hours would empty all mail
}

std::string_view getScanPriorityName(unsigned priority) {
    constexpr std::array<std::string_view, 3> names = {"Low", "Normal", "High"};
    return priority < names.size() ? names[priority] : "Invalid Priority";
}
std::string_view getAntivirusPresetName(unsigned index) {
    return index < scannerPresets.size() ? scannerPresets[index].name : "Invalid Antivirus";
}
std::string_view getAntivirusPresetWebSite(unsigned index) {
    return index < scannerPresets.size() ? scannerPresets[index].webSite : "Invalid URL";
}

}  // namespace ovx
