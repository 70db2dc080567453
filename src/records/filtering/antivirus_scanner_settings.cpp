#include "records/filtering/antivirus_scanner_settings.h"

#include <algorithm>
#include <array>

#include "platform/files.h"
namespace ovx {
namespace {

struct ScannerPreset {
    std::string_view name, webSite, application, arguments;
    bool checkForFileDeletion;
};
// clang-format off
constexpr std::array<ScannerPreset, antivirusPresetCount> scannerPresets{{
    {"Norton Antivirus",               "https://www.broadcom.com",  "navw32.exe",    R"(/b- /automation "%s")", true},
    {"Symantec Antivirus Scan Engine", "https://www.broadcom.com",  "savsecls.exe",  R"(-mode scan "%s")", false},
    {"McAfee VirusScan",               "https://www.mcafee.com",    "scan.exe",      R"(/noboot /nobreak /nomem /silent /unzip "%s")", false},
    {"Sophos Antivirus",               "https://www.sophos.com",    "sav32cli.exe",  R"(-sc -s -nb -all "%s")", false},
    {"Grisoft AVG 32Bit",              "https://www.avg.com",       "avgscanx.exe",  R"(/arc /heur /clean /scan="%s")", true},
    {"Grisoft AVG 64Bit",              "https://www.avg.com",       "avgscana.exe",  R"(/arc /heur /clean /scan="%s")", true},
    {"F-Prot Antivirus",               "https://www.f-prot.com",    "fpscan.exe",    R"(/archive=99 "%s")", false},
    {"avast! Professional Edition",    "https://www.avast.com",     "ashcmd.exe",    R"(/c /i /p /s /t=a "%s")", false},
    {"ClamWin",                        "https://www.clamwin.com",   "clamscan.exe",  R"(--database="C:\Documents and Settings\All Users\.clamwin\db" "%s")", false},
    {"eScan Antivirus",                "https://www.escanav.com",   "avpdos32.exe",  R"(/m /p /b /s /y "%s")", false},
    {"CA eTrust Antivirus",            "https://www.ca.com",        "Inocmd32.exe",  R"(-arc -nex "%s")", false},
    {"ESET Antivirus",                 "https://www.eset.com",      R"(C:\Program Files\ESET\ESET File Security\ecls.exe)",
     R"(/base-dir="C:\Program Files\ESET\ESET File Security\Modules" /no-boots /arch /mail /sfx /rtp /adware /unsafe /unwanted /suspicious /heur /adv-heur /clean-mode=none /no-quarantine "%s")", false},
    {"Kaspersky Antivirus",            "https://www.kaspersky.com", "avp.exe",       R"(scan /i4 /fe "%s")", false},
}};
// clang-format on

}  // namespace

void readValue(const SettingsFileIni& file, std::string_view key, NumberList& value) {
    (void)value.parse(file.getValue(key).value_or(""));  // a scanner without the key has no such codes
}
void writeValue(SettingsFileIni& file, std::string_view key, const NumberList& value, const WriteOptions&) {
    file.setValue(key, value.toText());
}

NumberList AntivirusScannerSettings::anyBut0() {
    NumberList codes;
    (void)codes.parse("1:*");
    return codes;
}

void AntivirusScannerSettings::readValues(const SettingsFileIni&) {
    scanOrigin = std::min<unsigned>(scanOrigin, all);
    scanPriority = std::min<unsigned>(scanPriority, high);
    if (!validate(MissingFiles::accepted)) enabled = false;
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
    returnValues = anyBut0();
    scanEntireMail = false;
    hideWindow = useFailureIsVirus = true;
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
