#include "records/filtering/content_filter_rule_settings.h"

#include <algorithm>
#include <cstdint>
namespace ovx {

void ContentFilterRuleSettings::readValues(const SettingsFileIni& section) {
    if (!section.getSection("conditions") || !section.getSection("actions")) {
        conditions.clear();
        actions.clear();
    }
}

Status ContentFilterRuleSettings::validate(MissingFiles missing) const {
    if (name.empty()) return MessageId::invalidRuleName;
    if (!enabled) return {};
    if (conditions.empty()) return MessageId::noConditions;
    for (const auto& entry : conditions)
        if (const Status valid = entry.condition.validate(missing); !valid) return valid;
    if (const Status valid = checkBrackets(); !valid) return valid;
    if (actions.empty()) return MessageId::noActions;
    for (const auto& action : actions)
        if (const Status valid = action.validate(missing); !valid) return valid;
    return {};
}

Status ContentFilterRuleSettings::checkBrackets() const {
    constexpr std::int64_t deepest = 200;
    std::int64_t depth = 0, most = 0;
    for (const auto& entry : conditions) {
        depth += std::int64_t(entry.openBracketCount) - entry.closeBracketCount;
        if (depth < 0) return MessageId::bracketsMismatch;
        most = std::max(most, depth);
    }
    if (depth != 0) return MessageId::bracketsMismatch;
    return most > deepest ? Status(MessageId::bracketsTooDeep) : Status();
}

Status ContentFilterRuleSettings::addCondition(const ContentFilterConditionSettingsEx& condition) {
    const Status valid = condition.condition.validate();
    if (valid) conditions.push_back(condition);
    return valid;
}
Status ContentFilterRuleSettings::updateCondition(std::size_t index, const ContentFilterConditionSettings& condition) {
    return conditions[index].assignCondition(condition);
}
Status ContentFilterRuleSettings::addAction(const ContentFilterActionSettings& action) {
    const Status valid = action.validate();
    if (valid) actions.push_back(action);
    return valid;
}
Status ContentFilterRuleSettings::updateAction(std::size_t index, const ContentFilterActionSettings& action) {
    const Status valid = action.validate();
    if (valid) actions[index] = action;
    return valid;
}

std::string ContentFilterRuleSettings::conditionLine(std::size_t index) const {
    const ContentFilterConditionSettingsEx& entry = conditions[index];
    std::string line = std::to_string(index + 1) + " - ";
    if (index > 0) line += entry.condition.isOr ? "OR " : "AND ";
    if (entry.openBracketCount > 0) line.append(entry.openBracketCount, '(').append(" ");
    if (entry.condition.negate) line += "NOT ";
    line += entry.condition.describe();
    if (entry.closeBracketCount > 0) line.append(" ").append(entry.closeBracketCount, ')');
    return line;
}
std::string ContentFilterRuleSettings::actionLine(std::size_t index) const {
    return std::to_string(index + 1) + " - " + actions[index].describe();
}

}  // namespace ovx
