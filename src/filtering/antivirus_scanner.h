#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/jobs/program_runner.h"
#include "core/logs/logging.h"
#include "core/result.h"
#include "filtering/filter_tag_context.h"
#include "filtering/scanner_health.h"
#include "message/service_neighbours.h"
#include "platform/wake_up.h"
#include "records/filtering/antivirus_scanner_settings.h"
#include "service/gen_systems.h"
namespace ovx {

// Runs one external scanner. What it scans lies in files in "scan\" for as long as it takes. What it refers to outlives
// it.
class AntivirusScanner {
public:
    enum class IfItFails { wait, decide };  // the message comes again later, or the settings say what it is
    AntivirusScanner(const AntivirusScannerSettings& settings, GenSystems& systems, Logging log,
                     const platform::WakeUp& stop, ScannerHealth& health, IfItFails ifItFails = IfItFails::wait);

    // Scans the message and, when that finds a virus, carries out the scanner's actions. A scanner that cleans the raw
    // message gives it back in the place of the old one. `stopFiltering` is set when no further scanner is to run.
    FilterResult check(EmailPtr& mail, std::vector<EmailPtr>& newMails, bool& stopFiltering) const;
    // Whether the scanner knows the standard test virus from a harmless file.
    Status selfTest() const;

private:
    enum class Answer { clean, virus, failed, notNow };  // of one run
    enum class Verdict { clean, infected, notNow };      // on the message
    enum class What { everything, rawMessage };
    struct Findings {
        Verdict verdict = Verdict::clean;
        std::vector<int> parts;
        bool rawMessage = false;  // the message as a whole, whatever its parts
        bool isCleaned = false;   // by the scanner itself
    };

    PartNames scannedNames() const {
        return settings_.scanBodyParts ? PartNames::attachmentsAndTexts : PartNames::attachments;
    }
    Findings scan(EmailPtr& mail, What what) const;
    Answer scanRawMessage(EmailPtr& mail, const std::string& name, bool& isCleaned) const;
    Answer scanPart(const Email& mail, int part, const std::string& name) const;
    Answer cannotScan() const;
    void fail(std::string_view action, const Status& error) const;  // in the log, and for the overview
    Answer judge(Answer answer) const;                              // without "failed"
    Answer run(const Email& mail, const std::string& file) const;
    Answer start(ProgramStart& program, const std::string& file, Status& error) const;  // an error when it failed
    FilterResult performActions(EmailPtr& mail, std::vector<EmailPtr>& newMails, Findings found,
                                bool& stopFiltering) const;
    FilterResult destroyIfInfected(EmailPtr& mail) const;
    Result<bool> findsVirusIn(std::string_view content) const;

    const AntivirusScannerSettings& settings_;
    GenSystems& systems_;
    const Logging log_;
    const platform::WakeUp& stop_;
    ScannerHealth& health_;
    const IfItFails ifItFails_;
    const FilterTagContext tags_;
};

// The file that every scanner reports, by agreement, and that does no harm.
std::string makeTestVirus();

}  // namespace ovx
