#pragma once
#include <memory>
#include <optional>
#include <string>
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
//
// Here alone is decided for whom a rule acts: for each recipient for whom it would if the message were his alone. Who
// else stands on the envelope is up to its sender, and changes nothing for him. So a condition about recipients is
// asked for each of them, and all others, also those about the To and Cc that the header shows, for the whole message.
// Where a rule acts for some, they go on with a part of their own; as soon as parts are alike again, they are one.
// Whoever is written to about the mail, as an archive that gets a copy, hears of it once and not of each part.
class ContentFilter {
public:
    ContentFilter(const ContentFilteringSettings& settings, GenSystems& systems, const Logging& log,
                  const platform::WakeUp& stop);

    // As `EmailFiltering` says.
    FilterResult run(EmailPtr& mail, std::vector<EmailPtr>& newMails, std::vector<EmailPtr>& parts);

private:
    struct Rule {
        const ContentFilterRuleSettings& settings;
        FilterTagContext tags;
        std::size_t firstLineCondition;
    };
    struct Part {
        EmailPtr mail;
        std::shared_ptr<LineConditions> lines;  // parts with the same text have the same
        bool isDone = false;                    // no further rule is for it
        bool hasChanged = false;                // by the rule at hand
        std::vector<std::string> told = {};     // what rules wrote to others about it
    };
    struct Told {
        std::string what;                // and whom
        std::vector<std::string> lacks;  // files that rules took out of a copy
    };
    using Whom = std::vector<bool>;  // of the recipients, or a single answer for the whole message

    bool apply(const Rule& rule, std::size_t part, std::vector<EmailPtr>& newMails);  // false: not now
    std::optional<Whom> forWhom(const Rule& rule, const Part& part) const;
    void act(const Rule& rule, Part& part, std::vector<EmailPtr>& newMails);
    bool isNews(const Email& written, bool isCopy, Part& about);
    void joinAlike();  // those that have changed with any other
    FilterResult finish(EmailPtr& mail, std::vector<EmailPtr>& parts);

    GenSystems& systems_;
    const Logging log_;
    ContentFilterCondition conditions_;
    LineConditions lines_;     // of no text yet
    std::vector<Rule> rules_;  // those that are enabled
    std::vector<Part> parts_;  // those for whom a rule acted stand behind the others
    std::vector<Told> told_;   // about any of them
};

}  // namespace ovx
