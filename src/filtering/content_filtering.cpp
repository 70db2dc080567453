#include "filtering/content_filtering.h"

#include "filtering/content_filter.h"
namespace ovx {

ContentFiltering::ContentFiltering(GenSystems& systems)
    : WithSettings({"contentfiltering", "Content Filtering", MessageId::contentFilteringSettingsNotLoaded,
                    MessageId::contentFilteringSettingsNotSaved},
                   systems) {}

Status ContentFiltering::init() {
    stop_.clear();
    isInitialised_ = true;
    return {};
}
void ContentFiltering::deinit() {
    stop_.set();
    isInitialised_ = false;
}

FilterResult ContentFiltering::filterEmail(EmailPtr& mail, std::vector<EmailPtr>& newMails,
                                           std::vector<EmailPtr>& parts) {
    if (areSettingsUnknown()) return FilterResult::notNow;
    const auto now = settings().get();
    if (!now->enabled || now->rules.countEnabled() == 0) return FilterResult::passed;
    if (stop_.isSet()) return FilterResult::notNow;
    log().logResult(getDisplayName(), "Email accepted for filtering.", true);
    return ContentFilter(*now, systems(), log(), stop_).run(mail, newMails, parts);
}

}  // namespace ovx
