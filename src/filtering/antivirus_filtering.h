#pragma once
#include <atomic>
#include <condition_variable>
#include <list>
#include <map>
#include <string>
#include <vector>

#include "filtering/scanner_health.h"
#include "message/service_neighbours.h"
#include "platform/mutex.h"
#include "platform/wake_up.h"
#include "records/filtering/antivirus_filtering_settings.h"
#include "service/service.h"
namespace ovx {

// Hands every message to the external virus scanners, one after the other, and does what is set when one finds
// something. It has no thread: whoever routes a message calls it from his own, and waits while too many are scanned.
// Next comes the sender with the fewest at that moment, and none has the last place while he has another.
class AntivirusFiltering : public WithSettings<Service, AntivirusFilteringSettings>, public EmailScanning {
public:
    explicit AntivirusFiltering(GenSystems& systems);

    bool hasScanners() const override;
    // Not now: once the service is asked to stop, until it starts again, when a file to scan cannot be written and when
    // a scanner fails.
    FilterResult scanEmail(EmailPtr& mail, std::vector<EmailPtr>& newMails, Circumstances circumstances) override;
    // Whether a scanner, which need not be one of the settings, knows the standard test virus from a harmless file.
    Status testScanner(const AntivirusScannerSettings& scanner);
    // What the overview tells: the enabled scanners that fail, with the reason, and how many messages wait for them.
    struct Troubles {
        std::map<std::string, std::string> failures;
        unsigned waitingMails = 0;
    };
    Troubles getTroubles() const;

    Status init() override;
    void requestStop() override;  // ends the scanners that run
    void deinit() override;
    bool isInitialised() const override { return isInitialised_; }

protected:
    void settingsChanged() override { wakeAll(); }  // there may be more places

private:
    class Place;  // of one message among those that are scanned at the same time
    void wakeAll();

    platform::WakeUp stop_;
    ScannerHealth health_;
    std::atomic<bool> isInitialised_{false};
    std::condition_variable placeIsFree_;  // or there is nothing to wait for
    platform::Mutex lock_;
    unsigned activeScans_ GUARDED_BY(lock_) = 0;
    std::map<std::string, unsigned> scansOf_ GUARDED_BY(lock_);  // by sender
    std::list<std::string> waiting_ GUARDED_BY(lock_);           // senders, one for each message
};

}  // namespace ovx
