#pragma once
#include <optional>
#include <vector>

#include "core/logs/logging.h"
#include "filtering/filter_tag_context.h"
#include "message/email.h"
#include "platform/wake_up.h"
#include "records/filtering/content_filter_condition_settings.h"
#include "service/gen_systems.h"
namespace ovx {

// Whether it names recipients, and not what the message says of them.
bool isAboutRecipients(const ContentFilterConditionSettings& condition);

// Whether it looks at the parts of a message, of which some may be unread.
bool isAboutParts(const ContentFilterConditionSettings& condition);

// Tests the conditions that look at no lines. A test that fails to find out answers no and logs why.
class ContentFilterCondition {
public:
    ContentFilterCondition(GenSystems& systems, Logging log, const platform::WakeUp& stop)
        : systems_(systems), log_(std::move(log)), stop_(stop) {}

    // Without the condition's "not". Nothing when it was stopped before it could say.
    std::optional<bool> test(const ContentFilterConditionSettings& condition, const Email& mail,
                             const FilterTagContext& tags) const;

    // The answer for each recipient, of a condition that is about them.
    std::vector<bool> testRecipients(const ContentFilterConditionSettings& condition, const Email& mail,
                                     const FilterTagContext& tags) const;

private:
    bool exists(const EmailAddress& address, const ContentFilterConditionSettings& condition) const;  // as it asks
    bool testReverseName(const ContentFilterConditionSettings& condition, const StringCompare& match,
                         const Email& mail) const;
    std::optional<bool> testApplication(const ContentFilterConditionSettings& condition, const Email& mail,
                                        const FilterTagContext& tags) const;

    GenSystems& systems_;
    const Logging log_;
    const platform::WakeUp& stop_;
};

// What the answers come to: brackets first, then AND, then OR. The brackets are in pairs and not too deep.
bool joinConditions(const std::vector<ContentFilterConditionSettingsEx>& conditions, const std::vector<bool>& answers);

}  // namespace ovx
