#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "filtering/records/content_filtering_settings.h"
#include "message/message_intake.h"
#include "net/service/service.h"
#include "platform/wake_up.h"
namespace ovx {
struct CompiledRules;

// Passes every message through the administrator's rules. It has no thread: whoever routes a message calls it from his
// own, and many do at once.
class ContentFiltering : public WithSettings<Service, ContentFilteringSettings>, public EmailFiltering {
public:
    explicit ContentFiltering(GenSystems& systems);
    ~ContentFiltering() override;

    // Not now: when the service has been stopped.
    FilterResult filterEmail(EmailPtr& mail, std::vector<EmailPtr>& newMails) override;

    Status init() override;
    void requestStop() override { stop_.set(); }  // ends the programs that conditions run
    void deinit() override;
    bool isInitialised() const override { return isInitialised_; }

private:
    std::shared_ptr<const CompiledRules> compiledRules();

    platform::WakeUp stop_;
    std::atomic<bool> isInitialised_{false};
    std::mutex lock_;                             // guards what follows
    std::shared_ptr<const CompiledRules> rules_;  // of the settings that they name
};

}  // namespace ovx
