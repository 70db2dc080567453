#pragma once
#include <string>
#include <vector>

#include "records/filtering/content_filter_condition_settings.h"
#include "records/filtering/filter_action_settings.h"
namespace ovx {

// One content filter rule: when its conditions hold for a message, its actions run in their order. The lists are moved
// about with core/text/list_moves.h.
struct ContentFilterRuleSettings {
    bool enabled = true;
    std::string name;
    std::vector<ContentFilterConditionSettingsEx> conditions;
    std::vector<ContentFilterActionSettings> actions;

    bool operator==(const ContentFilterRuleSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled", r.enabled);
        field("name", r.name);
        field("conditions", r.conditions);
        field("actions", r.actions);
    }
    void readValues(const SettingsFileIni& section);  // switches off a rule that makes no sense

    Status validate(MissingFiles missing = MissingFiles::refused) const;  // a disabled one needs only its name

    // Each takes only what is valid.
    Status addCondition(const ContentFilterConditionSettingsEx& condition);
    Status updateCondition(std::size_t index, const ContentFilterConditionSettings& condition);  // its brackets stay
    Status addAction(const ContentFilterActionSettings& action);
    Status updateAction(std::size_t index, const ContentFilterActionSettings& action);

    // For lists: "2 - AND (( NOT Contains attachments. )".
    std::string conditionLine(std::size_t index) const;
    std::string actionLine(std::size_t index) const;

private:
    Status checkBrackets() const;  // in pairs and not too deep
};

}  // namespace ovx
