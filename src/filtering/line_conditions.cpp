#include "filtering/line_conditions.h"

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "core/text/strings.h"
#include "filtering/many_texts_finder.h"
#include "message/mime/message_lines.h"
namespace ovx {
namespace {

// The message model understands these; their conditions look at what it made of them.
constexpr std::array<std::string_view, 8> parsedHeaders = {"Date", "To",  "From",   "Subject",
                                                           "Cc",   "Bcc", "Sender", "Reply-To"};

}  // namespace

bool isLineCondition(const ContentFilterConditionSettings& condition) {
    switch (condition.type) {
        case ConditionType::anyHeaderLine:
        case ConditionType::anyXHeaderLine:
        case ConditionType::anyBodyTextLine:
        case ConditionType::anyMessageTextLine: return true;
        case ConditionType::headerLine:
            return std::ranges::none_of(parsedHeaders,
                                        [&](auto name) { return equalsNoCase(name, condition.headerField); });
        default: return false;
    }
}

// One reading of the message. Texts that lines are searched for are looked for all at once; the few conditions that
// cannot be put that way look at each line until they hold.
class LineConditions::Pass {
public:
    explicit Pass(std::span<Test> tests) : tests_(tests) {
        std::vector<std::string> texts;
        for (std::size_t i = 0; i < tests_.size(); ++i) {
            const std::vector<std::string> alternatives = alternativesOf(tests_[i].match);
            if (canBeSearched(tests_[i].match, alternatives)) {
                texts.insert(texts.end(), alternatives.begin(), alternatives.end());
                owners_.resize(texts.size(), i);
            } else {
                others_.push_back(i);
            }
        }
        finder_.emplace(texts);
    }

    bool read(std::string_view path) {
        MessageLines lines;
        if (!lines.open(path)) return false;
        std::string_view line;
        while (lines.next(line)) {
            if (inHeader_ && line.empty())
                inHeader_ = false;
            else
                offer(line);
        }
        return !lines.hasFailed();
    }

private:
    static std::vector<std::string> alternativesOf(const StringCompare& match) {
        if (match.useStringList) return splitString(match.getText(), ';');
        return {match.getText()};
    }
    static bool canBeSearched(const StringCompare& match, const std::vector<std::string>& alternatives) {
        return match.type.value != StringCompare::doesNotContain &&
               std::ranges::all_of(alternatives,
                                   [](const auto& text) { return text.size() >= ManyTextsFinder::shortest; });
    }

    void offer(std::string_view line) {
        finder_->find(line, [&](std::size_t text) { check(tests_[owners_[text]], line); });
        for (const std::size_t i : others_) check(tests_[i], line);
    }
    void check(Test& test, std::string_view line) const {
        if (!test.result && isMeant(*test.condition, line)) test.result = test.match.matches(line);
    }
    bool isMeant(const ContentFilterConditionSettings& condition, std::string_view line) const {
        switch (condition.type) {
            case ConditionType::anyMessageTextLine: return true;
            case ConditionType::anyBodyTextLine: return !inHeader_;
            case ConditionType::anyHeaderLine: return inHeader_;
            case ConditionType::anyXHeaderLine: return inHeader_ && startsWithNoCase(line, "X");
            default: return inHeader_ && startsWithNoCase(line, condition.headerField);
        }
    }

    const std::span<Test> tests_;
    std::vector<std::size_t> owners_;  // of each text that is searched
    std::vector<std::size_t> others_;
    std::optional<ManyTextsFinder> finder_;
    bool inHeader_ = true;
};

void LineConditions::add(const ContentFilterConditionSettings& condition, const FilterTagContext& tags) {
    tests_.push_back({&condition, &tags, condition.match});
    hasTags_ = hasTags_ || containsText(condition.match.getText(), "####");
}

std::optional<bool> LineConditions::test(std::size_t number, const Email& mail) {
    if (!isCurrent(mail) && !read(number, mail)) return {};
    return tests_[number].result;
}

bool LineConditions::isCurrent(const Email& mail) const {
    return isRead_ && (!hasTags_ || envelope_ == mail.getEnvelope());
}
bool LineConditions::read(std::size_t first, const Email& mail) {
    const auto rest = std::span(tests_).subspan(first);
    for (Test& test : rest) {
        test.match = test.tags->fillTags(mail, test.condition->match);
        test.result = false;
    }
    isRead_ = Pass(rest).read(mail.getTempFilePath());
    if (hasTags_) envelope_ = mail.getEnvelope();
    return isRead_;
}

}  // namespace ovx
