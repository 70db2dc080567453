#pragma once
#include <string_view>

#include "records/filtering/antivirus_scanner_settings.h"
#include "records/filtering/content_filter_rule_settings.h"
namespace ovx {

// Ready-made rules and scanners that an administrator starts from. Each asks for at most one thing besides whether to
// notify the sender.

inline constexpr unsigned ruleTemplateCount = 9, scannerTemplateCount = 1;

std::string_view ruleTemplateName(unsigned index);
constexpr bool ruleTemplateOffersNotification(unsigned index) { return index == 1 || index == 6; }
constexpr bool ruleTemplateNeedsMessage(unsigned index) { return index == 2; }
constexpr bool ruleTemplateNeedsAddress(unsigned index) { return index >= 3 && index <= 5; }
constexpr bool ruleTemplateNeedsDirectory(unsigned index) { return index == 7; }

struct RuleTemplateAnswers {
    bool notify = false;
    std::string_view address = {}, directory = {}, message = {};
};
// Replaces the rule. False when an answer does not do, or when there is no such template: the rule then has its name
// and what was filled in so far.
[[nodiscard]] bool applyRuleTemplate(unsigned index, ContentFilterRuleSettings& rule, const RuleTemplateAnswers& given);

std::string_view scannerTemplateName(unsigned index);
constexpr bool scannerTemplateOffersNotification(unsigned index) { return index == 0; }
[[nodiscard]] bool applyScannerTemplate(unsigned index, AntivirusScannerSettings& scanner, bool notify);

}  // namespace ovx
