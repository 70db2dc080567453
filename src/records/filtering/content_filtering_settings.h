#pragma once
#include <string>
#include <vector>

#include "records/filtering/content_filter_rule_settings.h"
#include "records/filtering/filter_list.h"
#include "records/service/service_settings.h"
namespace ovx {

// The rules that every message passes; the file "contentfiltering.ini".
struct ContentFilteringSettings : ServiceSettings {
    FilterList<ContentFilterRuleSettings, MessageId::ruleAlreadyExists> rules;

    bool operator==(const ContentFilteringSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettings::eachField(r, field);
        field("rules", r.rules);
    }
    void check(Checks& checks) { rules.check(checks); }
    Status validate() const { return firstFault(*this); }
    std::vector<std::string> describe() const {
        auto lines = ServiceSettings::describe();
        lines.push_back("Rules: " + std::to_string(rules.items.size()));
        return lines;
    }
};

}  // namespace ovx
