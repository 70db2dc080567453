#include "filtering/antivirus_filtering.h"

#include <algorithm>

#include "filtering/antivirus_scanner.h"
namespace ovx {
namespace {

bool concerns(const AntivirusScannerSettings& scanner, bool noLocalRecipient) {
    if (scanner.scanOrigin == AntivirusScannerSettings::all) return true;
    return noLocalRecipient == (scanner.scanOrigin == AntivirusScannerSettings::outgoing);
}

}  // namespace

AntivirusFiltering::AntivirusFiltering(GenSystems& systems)
    : WithSettings({"antivirusfiltering", "Antivirus Filtering", MessageId::antivirusFilteringSettingsNotLoaded,
                    MessageId::antivirusFilteringSettingsNotSaved},
                   systems) {}

Status AntivirusFiltering::init() {
    stop_.clear();
    isInitialised_ = true;
    return {};
}
void AntivirusFiltering::requestStop() {
    stop_.set();
    wakeAll();
}
void AntivirusFiltering::deinit() {
    requestStop();
    isInitialised_ = false;
}

// The lock is free once everybody who has seen the old state waits.
void AntivirusFiltering::wakeAll() {
    { const std::scoped_lock hold(lock_); }
    placeIsFree_.notify_all();
}

class AntivirusFiltering::Place {
public:
    explicit Place(AntivirusFiltering& service) : service_(service) {
        const auto mostScans = [&] { return std::max(service.settings().get()->maxSimultaneousScans, 1u); };
        std::unique_lock hold(service.lock_);
        while (!service.stop_.isSet() && service.activeScans_ >= mostScans()) service.placeIsFree_.wait(hold);
        isTaken_ = !service.stop_.isSet();
        if (isTaken_) ++service.activeScans_;
    }
    ~Place() {
        if (!isTaken_) return;
        {
            const std::scoped_lock hold(service_.lock_);
            --service_.activeScans_;
        }
        service_.placeIsFree_.notify_one();
    }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;
    bool isTaken() const { return isTaken_; }

private:
    AntivirusFiltering& service_;
    bool isTaken_ = false;
};

bool AntivirusFiltering::hasScanners() const {
    const auto now = settings().get();
    return now->enabled && now->scanners.countEnabled() > 0;
}
FilterResult AntivirusFiltering::scanEmail(EmailPtr& mail, std::vector<EmailPtr>& newMails,
                                           Circumstances circumstances) {
    if (areSettingsUnknown()) return FilterResult::notNow;
    const auto now = settings().get();
    if (!now->enabled || now->scanners.countEnabled() == 0) return FilterResult::passed;
    const Place place(*this);
    if (!place.isTaken()) {
        log().logResult(getDisplayName(), "Leaving queued mail for later due to de-initialisation.", false);
        return FilterResult::notNow;
    }
    log().logResult(getDisplayName(), "Email accepted for scanning.", true);

    bool stopFiltering = false;
    for (const AntivirusScannerSettings& scanner : now->scanners.items) {
        if (!scanner.enabled || stopFiltering) continue;
        // Without its program the scanner fails, and its settings say what that means.
        if (const Status valid = scanner.validate(MissingFiles::accepted); !valid) {
            log().logError("Extract Antivirus Scanner", scanner.name, valid.error());
            continue;
        }
        if (!concerns(scanner, circumstances.noLocalRecipient)) continue;
        const auto ifItFails =
            circumstances.isLastTry ? AntivirusScanner::IfItFails::decide : AntivirusScanner::IfItFails::wait;
        const FilterResult result =
            AntivirusScanner(scanner, systems(), log(), stop_, ifItFails).check(mail, newMails, stopFiltering);
        if (result != FilterResult::passed) return result;
    }
    return FilterResult::passed;
}

Status AntivirusFiltering::testScanner(const AntivirusScannerSettings& scanner) {
    const platform::WakeUp never;
    return AntivirusScanner(scanner, systems(), log(), isInitialised_ ? stop_ : never).selfTest();
}

}  // namespace ovx
