#pragma once
#include <vector>

#include "core/logs/logging.h"
#include "filtering/content_filter_condition.h"
#include "filtering/line_conditions.h"
#include "message/service_neighbours.h"
#include "platform/wake_up.h"
#include "records/filtering/content_filtering_settings.h"
#include "service/gen_systems.h"
namespace ovx {

// Passes one message through the rules, in their order. The settings outlive it.
class ContentFilter {
public:
    ContentFilter(const ContentFilteringSettings& settings, GenSystems& systems, const Logging& log,
                  const platform::WakeUp& stop);

    FilterResult run(EmailPtr& mail, std::vector<EmailPtr>& newMails);

private:
    struct Rule {
        const ContentFilterRuleSettings& settings;
        FilterTagContext tags;
        std::size_t firstLineCondition;
    };
    enum class Outcome { holds, doesNotHold, unknown };
    Outcome evaluate(const Rule& rule, const Email& mail);

    GenSystems& systems_;
    const Logging log_;
    ContentFilterCondition conditions_;
    LineConditions lines_;
    std::vector<Rule> rules_;  // those that are enabled
};

}  // namespace ovx
