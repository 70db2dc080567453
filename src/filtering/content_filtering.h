#pragma once
#include <atomic>
#include <vector>

#include "message/service_neighbours.h"
#include "platform/wake_up.h"
#include "records/filtering/content_filtering_settings.h"
#include "service/service.h"
namespace ovx {

// Passes every message through the administrator's rules. It has no thread: whoever routes a message calls it from his
// own, and many do at once.
class ContentFiltering : public WithSettings<Service, ContentFilteringSettings>, public EmailFiltering {
public:
    explicit ContentFiltering(GenSystems& systems);

    // Not now: once the service is asked to stop, until it starts again.
    FilterResult filterEmail(EmailPtr& mail, std::vector<EmailPtr>& newMails, std::vector<EmailPtr>& parts) override;

    Status init() override;
    void requestStop() override { stop_.set(); }  // ends the programs that conditions run
    void deinit() override;
    bool isInitialised() const override { return isInitialised_; }

private:
    platform::WakeUp stop_;
    std::atomic<bool> isInitialised_{false};
};

}  // namespace ovx
