#pragma once
#include <string>
#include <vector>

#include "core/logging.h"
#include "filtering/filter_tag_context.h"
#include "filtering/records/antivirus_scanner_settings.h"
#include "message/message_intake.h"
#include "platform/wake_up.h"
#include "server/records/gen_systems.h"
namespace ovx {

// Runs one external scanner. What it scans lies in files in "scan\" for as long as it takes.
class AntivirusScanner {
public:
    AntivirusScanner(const AntivirusScannerSettings& settings, GenSystems& systems, Logging log,
                     const platform::WakeUp& stop)
        : settings_(settings), systems_(systems), log_(std::move(log)), stop_(stop) {}

    enum class Verdict { clean, infected, notNow };
    struct Findings {
        Verdict verdict = Verdict::clean;
        bool wholeMail = false;  // the raw message
        std::vector<int> parts;
    };
    enum class What { everything, rawMessage };
    // A scanner that cleans the raw message gives it back without the virus, in the place of the old one.
    Findings scanEmail(EmailPtr& mail, const FilterTagContext& tags, What what) const;
    // With the scanner's actions. False when no further scanner is to run.
    FilterResult performActions(EmailPtr& mail, const FilterTagContext& tags, std::vector<EmailPtr>& newMails,
                                const Findings& found, bool& stopFiltering) const;
    Status selfTest() const;

private:
    const AntivirusScannerSettings& settings_;
    GenSystems& systems_;
    const Logging log_;
    const platform::WakeUp& stop_;
};

}  // namespace ovx
