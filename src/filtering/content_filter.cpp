#include "filtering/content_filter.h"

#include <algorithm>
#include <utility>

#include "filtering/filter_action.h"
#include "message/email_troubles.h"
#include "message/part_text.h"
namespace ovx {

namespace {

// Whether all that the rule does is to spare a message what other rules do.
bool onlySpares(const ContentFilterRuleSettings& rule) {
    return std::ranges::all_of(rule.actions, [](const ContentFilterActionSettings& action) {
        return action.type == FilterActionType::stopFiltering || action.type == FilterActionType::removeSpamFlag ||
               action.type == FilterActionType::removeCustomEvent;
    });
}

}  // namespace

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

FilterResult ContentFilter::run(EmailPtr& mail, std::vector<EmailPtr>& newMails, std::vector<EmailPtr>& parts) {
    parts_.clear();
    told_.clear();
    parts_.push_back({std::move(mail), std::make_shared<LineConditions>(lines_)});
    for (const Rule& rule : rules_) {
        if (const Status valid = rule.settings.validate(); !valid) {
            log_.logError("Check Rule Settings", rule.settings.name, valid.error());
            continue;
        }
        for (std::size_t i = 0, count = parts_.size(); i < count; ++i) {
            if (parts_[i].isDone || apply(rule, i, newMails)) continue;
            mail = std::move(parts_.front().mail);
            return FilterResult::notNow;
        }
        joinAlike();
    }
    return finish(mail, parts);
}

bool ContentFilter::apply(const Rule& rule, std::size_t part, std::vector<EmailPtr>& newMails) {
    const auto whom = forWhom(rule, parts_[part]);
    if (!whom) return false;
    const auto count = std::ranges::count(*whom, true);
    if (count == 0) return true;
    if (count < std::ssize(*whom)) {
        EmailPtr own = parts_[part].mail->takeOut(*whom);
        if (!own) {
            log_.logError("Rule Triggered", rule.settings.name, Status(MessageId::accessFailed, whyNoEmailIsMade()));
            return false;
        }
        parts_.push_back({.mail = std::move(own), .lines = parts_[part].lines, .told = parts_[part].told});
        part = parts_.size() - 1;
    }
    log_.logResult("Rule Triggered", rule.settings.name, true);
    act(rule, parts_[part], newMails);
    return true;
}

// Every condition is tested, whatever the others say: a program that one of them runs may have more to do than answer.
std::optional<ContentFilter::Whom> ContentFilter::forWhom(const Rule& rule, const Part& part) const {
    const Email& mail = *part.mail;
    std::vector<Whom> answers;
    std::size_t most = 1;
    std::size_t nextLineCondition = rule.firstLineCondition;
    for (const auto& [condition, open, close] : rule.settings.conditions) {
        if (isAboutRecipients(condition) && mail.getRecipientCount() > 0) {
            answers.push_back(conditions_.testRecipients(condition, mail, rule.tags));
            most = answers.back().size();
            continue;
        }
        // What nobody has read may be whatever a rule is there for, also one for mail that lacks something.
        if (isAboutParts(condition) && mail.getReader().isCutShort()) {
            answers.push_back({onlySpares(rule.settings) == condition.negate});
            continue;
        }
        const bool aboutLines = isLineCondition(condition);
        const auto answer =
            aboutLines ? part.lines->test(nextLineCondition++, mail) : conditions_.test(condition, mail, rule.tags);
        if (!answer) {
            if (aboutLines)
                log_.logError("Evaluate Conditions", rule.settings.name,
                              Status(MessageId::accessFailed, whyUnreadable(mail)));
            return {};
        }
        answers.push_back({*answer});
    }
    Whom whom;
    std::vector<bool> ofOne(answers.size());
    for (std::size_t i = 0; i < most; ++i) {
        for (std::size_t at = 0; at < answers.size(); ++at) ofOne[at] = answers[at][answers[at].size() == 1 ? 0 : i];
        whom.push_back(joinConditions(rule.settings.conditions, ofOne));
    }
    return whom;
}

void ContentFilter::act(const Rule& rule, Part& part, std::vector<EmailPtr>& newMails) {
    const std::string text = part.mail->getTempFilePath();
    part.hasChanged = true;
    for (const ContentFilterActionSettings& action : rule.settings.actions) {
        const std::size_t written = newMails.size();
        part.isDone = FilterAction(action, rule.tags, systems_, log_).run(part.mail, newMails) ==
                      FilterAction::Then::stopFiltering;
        if (newMails.size() > written && !isNews(*newMails.back(), action.type == FilterActionType::sendCopyTo, part))
            newMails.pop_back();
        if (part.isDone) break;
    }
    if (!part.mail)
        part.isDone = true;
    else if (part.mail->getTempFilePath() != text)
        part.lines = std::make_shared<LineConditions>(lines_);
}

// A copy says the same in other words, as long as it has all the files.
bool ContentFilter::isNews(const Email& written, bool isCopy, Part& about) {
    Told now{{}, written.getStrippedParts()};
    for (const EmailAddress& to : written.getRecipients()) now.what.append(to.getAddress()).append("\n");
    if (!isCopy)
        now.what.append(written.getReader().getEnvelope().getSubject())
            .append(readPartText(written.getReader(), 0).value_or(written.getUniqueId()));
    const auto saysIt = [&](const Told& other) {
        return other.what == now.what &&
               std::ranges::all_of(other.lacks, [&](const auto& file) { return std::ranges::count(now.lacks, file); });
    };
    about.told.push_back(now.what);
    const bool isNews = std::ranges::count(about.told, now.what) > std::ranges::count_if(told_, saysIt);
    if (isNews) told_.push_back(std::move(now));
    return isNews;
}

void ContentFilter::joinAlike() {
    for (std::size_t i = parts_.size(); i-- > 0;) {
        const Part& one = parts_[i];
        if (!std::exchange(parts_[i].hasChanged, false) || !one.mail) continue;
        const auto isAlike = [&](const Part& other) {
            if (&other == &one || !other.mail || other.lines != one.lines || other.isDone != one.isDone) return false;
            EmailEnvelope envelope = other.mail->getEnvelope();
            envelope.recipients = one.mail->getRecipients();
            envelope.learned = one.mail->getLearned();  // only one of them carries it
            return envelope == one.mail->getEnvelope();
        };
        const auto other = std::ranges::find_if(parts_, isAlike);
        if (other == parts_.end()) continue;
        other->mail->takeBack(*one.mail);
        parts_.erase(parts_.begin() + std::ptrdiff_t(i));
    }
}

FilterResult ContentFilter::finish(EmailPtr& mail, std::vector<EmailPtr>& parts) {
    for (Part& part : parts_) part.isDone = part.hasChanged = true;
    joinAlike();
    for (Part& part : parts_)
        if (part.mail && mail)
            parts.push_back(std::move(part.mail));
        else if (part.mail)
            mail = std::move(part.mail);
    return mail ? FilterResult::passed : FilterResult::dropped;
}

}  // namespace ovx
