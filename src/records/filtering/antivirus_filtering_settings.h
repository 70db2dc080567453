#pragma once
#include <string>
#include <vector>

#include "records/filtering/antivirus_scanner_settings.h"
#include "records/filtering/filter_list.h"
#include "records/service/service_settings.h"
namespace ovx {

// The scanners that every message passes; the file "antivirusfiltering.ini".
struct AntivirusFilteringSettings : ServiceSettings {
    FilterList<AntivirusScannerSettings, MessageId::scannerAlreadyExists> scanners;
    unsigned maxSimultaneousScans = 100;

    bool operator==(const AntivirusFilteringSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettings::eachField(r, field);
        field("antivirusscanners", r.scanners);
        field("maxsimultaneousscans", r.maxSimultaneousScans);
    }
    Status validate() const {
        if (const Status valid = scanners.validate(); !valid) return valid;
        return maxSimultaneousScans > 0 ? Status() : Status(MessageId::maxScansIsZero);
    }
    std::vector<std::string> describe() const {
        auto lines = ServiceSettings::describe();
        lines.push_back("Scanners: " + std::to_string(scanners.items.size()));
        return lines;
    }
};

}  // namespace ovx
