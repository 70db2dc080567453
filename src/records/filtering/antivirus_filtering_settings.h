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
    void check(Checks& checks) {
        scanners.check(checks);
        checks.orUsual(maxSimultaneousScans, maxSimultaneousScans > 0, MessageId::maxScansIsZero);
    }
    Status validate() const { return firstFault(*this); }
    std::vector<std::string> describe() const {
        auto lines = ServiceSettings::describe();
        lines.push_back("Scanners: " + std::to_string(scanners.items.size()));
        return lines;
    }
};

}  // namespace ovx
