#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "filtering/filter_tag_context.h"
#include "message/email.h"
#include "records/filtering/content_filter_condition_settings.h"
namespace ovx {

// Whether a condition looks at the lines of a message.
bool isLineCondition(const ContentFilterConditionSettings& condition);

// The line conditions of many rules, tested in one pass over the text of a message. The answers hold until a rule's
// actions change the envelope, and conditions with tags depend on it; then the next question costs another pass.
class LineConditions {
public:
    // What it refers to outlives it.
    void add(const ContentFilterConditionSettings& condition, const FilterTagContext& tags);
    std::size_t count() const { return tests_.size(); }

    // Whether some line matches the condition with this number, counted from 0; nothing when the message cannot be
    // read. Questions come in the order of the numbers, and about messages with the same text.
    std::optional<bool> test(std::size_t number, const Email& mail);

private:
    struct Test {
        const ContentFilterConditionSettings* condition;
        const FilterTagContext* tags;
        StringCompare match;  // filled
        bool result = false;
        std::uint64_t lineNumber = 0;  // of the last one that it has seen
    };
    class Pass;
    bool isCurrent(const Email& mail) const;
    bool read(std::size_t first, const Email& mail);

    std::vector<Test> tests_;
    bool hasTags_ = false;  // so the envelope matters too
    bool isRead_ = false;
    EmailEnvelope envelope_;  // that it was read with
};

}  // namespace ovx
