#include "filtering/content_filter.h"

#include "filtering/filter_action.h"
#include "message/email_troubles.h"
namespace ovx {

ContentFilter::ContentFilter(const ContentFilteringSettings& settings, GenSystems& systems, const Logging& log,
                             const platform::WakeUp& stop)
    : systems_(systems), log_(log), conditions_(systems, log, stop) {
    const EmailAddress administrator = systems.general.get()->adminEmail;
    rules_.reserve(settings.rules.items.size());  // the line conditions look at them
    for (const ContentFilterRuleSettings& rule : settings.rules.items) {
        if (!rule.enabled) continue;
        rules_.push_back({rule, {FilterTagContext::Kind::rule, rule.name, administrator}, lines_.count()});
        for (const auto& entry : rule.conditions)
            if (isLineCondition(entry.condition)) lines_.add(entry.condition, rules_.back().tags);
    }
}

FilterResult ContentFilter::run(EmailPtr& mail, std::vector<EmailPtr>& newMails) {
    for (const Rule& rule : rules_) {
        const std::string& name = rule.settings.name;
        if (const Status valid = rule.settings.validate(); !valid) {
            log_.logError("Check Rule Settings", name, valid.error());
            continue;
        }
        const Outcome outcome = evaluate(rule, *mail);
        if (outcome == Outcome::unknown) return FilterResult::notNow;
        if (outcome == Outcome::doesNotHold) continue;
        log_.logResult("Rule Triggered", name, true);
        for (const ContentFilterActionSettings& action : rule.settings.actions)
            if (FilterAction(action, rule.tags, systems_, log_).run(mail, newMails) ==
                FilterAction::Then::stopFiltering)
                return mail ? FilterResult::passed : FilterResult::dropped;
        if (!mail) return FilterResult::dropped;
    }
    return FilterResult::passed;
}

// Every condition is tested, whatever the others say: a program that one of them runs may have more to do than answer.
ContentFilter::Outcome ContentFilter::evaluate(const Rule& rule, const Email& mail) {
    std::vector<bool> answers;
    std::size_t nextLineCondition = rule.firstLineCondition;
    for (const auto& entry : rule.settings.conditions) {
        const bool aboutLines = isLineCondition(entry.condition);
        const auto answer =
            aboutLines ? lines_.test(nextLineCondition++, mail) : conditions_.test(entry.condition, mail, rule.tags);
        if (!answer) {
            if (aboutLines)
                log_.logError("Evaluate Conditions", rule.settings.name,
                              Status(MessageId::accessFailed, whyUnreadable(mail)));
            return Outcome::unknown;
        }
        answers.push_back(*answer);
    }
    return joinConditions(rule.settings.conditions, answers) ? Outcome::holds : Outcome::doesNotHold;
}

}  // namespace ovx
