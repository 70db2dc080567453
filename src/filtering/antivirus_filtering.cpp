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
    Place(AntivirusFiltering& service, std::string sender) : service_(service), sender_(std::move(sender)) {
        std::unique_lock hold(service.lock_);
        const auto own = service.waiting_.insert(service.waiting_.end(), sender_);
        while (!service.stop_.isSet() && findNext() != own) service.placeIsFree_.wait(hold);
        service.waiting_.erase(own);
        isTaken_ = !service.stop_.isSet();
        if (isTaken_) change(+1);
        service.placeIsFree_.notify_all();  // there may be another one
    }
    ~Place() {
        if (!isTaken_) return;
        const std::scoped_lock hold(service_.lock_);
        change(-1);
        service_.placeIsFree_.notify_all();
    }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;
    bool isTaken() const { return isTaken_; }

private:
    // Whose turn it is; the end of the list when there is no place.
    std::list<std::string>::iterator findNext() const NEEDS_LOCK(service_.lock_) {
        const unsigned most = std::max(service_.settings().get()->maxSimultaneousScans, 1u);
        auto next = service_.waiting_.end();
        if (service_.activeScans_ >= most) return next;
        unsigned fewest = std::max(most - 1, 1u);
        for (auto one = service_.waiting_.begin(); one != service_.waiting_.end(); ++one) {
            const auto known = service_.scansOf_.find(*one);
            const unsigned scans = known == service_.scansOf_.end() ? 0 : known->second;
            if (scans >= fewest) continue;
            next = one;
            fewest = scans;
        }
        return next;
    }
    void change(int by) NEEDS_LOCK(service_.lock_) {
        service_.activeScans_ += unsigned(by);
        unsigned& own = service_.scansOf_[sender_];
        own += unsigned(by);
        if (own == 0) service_.scansOf_.erase(sender_);
    }

    AntivirusFiltering& service_;
    const std::string sender_;
    bool isTaken_ = false;
};

bool AntivirusFiltering::hasScanners() const {
    const auto now = settings().get();
    return now->enabled && now->scanners.countEnabled() > 0;
}
FilterResult AntivirusFiltering::scanEmail(EmailPtr& mail, std::vector<EmailPtr>& newMails,
                                           Circumstances circumstances) {
    if (circumstances.waits) circumstances.waits->reset();
    if (areSettingsUnknown()) return FilterResult::notNow;
    const auto now = settings().get();
    if (!now->enabled || now->scanners.countEnabled() == 0) return FilterResult::passed;
    const Place place(*this, mail->getHolder());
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
            AntivirusScanner(scanner, systems(), log(), stop_, health_, ifItFails).check(mail, newMails, stopFiltering);
        if (result == FilterResult::notNow && circumstances.waits) *circumstances.waits = health_.countWaiting();
        if (result != FilterResult::passed) return result;
    }
    return FilterResult::passed;
}

Status AntivirusFiltering::testScanner(const AntivirusScannerSettings& scanner) {
    const platform::WakeUp never;
    return AntivirusScanner(scanner, systems(), log(), isInitialised_ ? stop_ : never, health_).selfTest();
}

AntivirusFiltering::Troubles AntivirusFiltering::getTroubles() const {
    const auto now = settings().get();
    if (!now->enabled) return {};
    const auto isInUse = [&](const std::string& name) {
        return std::ranges::any_of(now->scanners.items,
                                   [&](const auto& scanner) { return scanner.enabled && scanner.name == name; });
    };
    Troubles troubles{health_.getFailures(), health_.getWaitingCount()};
    std::erase_if(troubles.failures, [&](const auto& failure) { return !isInUse(failure.first); });
    return troubles;
}

}  // namespace ovx
