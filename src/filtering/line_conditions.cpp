#include "filtering/line_conditions.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>

#include "core/text/strings.h"
#include "filtering/many_texts_finder.h"
#include "message/html/html_text.h"
#include "message/mime/message_lines.h"
#include "message/part_text.h"
#include "platform/letters.h"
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

// One reading of the message: its header as it stands, and its texts as people read them, HTML also with its markup.
// Texts that lines are searched for are looked for all at once; the few conditions that cannot be put that way look at
// each line until they hold.
class LineConditions::Pass {
    enum class Place { header, partHeader, body };
    static constexpr std::size_t mostText = 16 << 20;     // that is decoded of one message
    static constexpr std::size_t longestField = 1 << 20;  // that is offered at once

public:
    explicit Pass(std::span<Test> tests) : tests_(tests) {
        std::vector<std::string> texts;
        for (std::size_t i = 0; i < tests_.size(); ++i) {
            std::vector<std::string> alternatives = tests_[i].match.getAlternatives();
            std::ranges::transform(alternatives, alternatives.begin(), platform::foldCase);
            if (canBeSearched(tests_[i].match, alternatives)) {
                texts.insert(texts.end(), alternatives.begin(), alternatives.end());
                owners_.resize(texts.size(), i);
            } else {
                others_.push_back(i);
            }
        }
        finder_.emplace(texts);
    }

    bool read(const Email& mail) {
        if (!lines_.open(mail.getTempFilePath())) return false;
        readFields(Place::header, UINT64_MAX);
        const MailReader& reader = mail.getReader();
        // Of what it does not know the lines have to do as they stand.
        if (reader.isBadEmailNotice() || reader.hasUnreadParts()) readLines();
        std::size_t left = mostText;
        for (int part = 0; part < reader.getPartCount() && !reader.isBadEmailNotice(); ++part) {
            if (part > 0) {
                if (!lines_.seek(reader.getPartHeaderOffset(part))) return false;
                readFields(Place::partHeader, reader.getPartHeaderLineCount(part));
            }
            if (left == 0 || !isTextPart(reader, part)) continue;
            const auto text = readPartText(reader, part, left);
            if (!text) return false;
            left -= text->size();
            offerLines(*text);
            if (reader.getPartHeader(part).isType("text", "html")) offerLines(htmlToText(*text));
        }
        return !lines_.hasFailed();
    }

private:
    static bool canBeSearched(const StringCompare& match, const std::vector<std::string>& alternatives) {
        return match.type.value != StringCompare::doesNotContain &&
               std::ranges::all_of(alternatives,
                                   [](const auto& text) { return text.size() >= ManyTextsFinder::shortest; });
    }

    // Each header line is one, over however many lines it is folded.
    void readFields(Place place, std::uint64_t lineCount) {
        place_ = place;
        std::string field;
        std::string_view line;
        for (; lineCount > 0 && lines_.next(line) && !line.empty(); --lineCount) {
            const bool goesOn = !field.empty() && (line.front() == ' ' || line.front() == '\t');
            if (!field.empty() && (!goesOn || field.size() > longestField)) offer(field);
            if (!goesOn)
                field = line;
            else if (field.size() > longestField)
                field.erase(field.find(':') + 1).append(line);
            else
                field.append(" ").append(trimLeft(line));
        }
        if (!field.empty()) offer(field);
    }
    void readLines() {
        place_ = Place::body;
        std::string_view line;
        while (lines_.next(line)) offer(line);
    }
    void offerLines(std::string_view text) {
        place_ = Place::body;
        while (!text.empty()) {
            std::string_view line = text.substr(0, text.find('\n'));
            text.remove_prefix(std::min(line.size() + 1, text.size()));
            if (line.ends_with('\r')) line.remove_suffix(1);
            offer(line);
        }
    }

    void offer(std::string_view line) {
        ++lineNumber_;
        const std::string folded = containsNonAscii(line) ? platform::foldCase(line) : std::string();
        finder_->find(folded.empty() ? line : folded, [&](std::size_t text) { check(tests_[owners_[text]], line); });
        for (const std::size_t i : others_) check(tests_[i], line);
    }
    void check(Test& test, std::string_view line) const {
        if (test.result || std::exchange(test.lineNumber, lineNumber_) == lineNumber_) return;
        test.result = isMeant(*test.condition, line) && test.match.matches(line);
    }
    bool isMeant(const ContentFilterConditionSettings& condition, std::string_view line) const {
        switch (condition.type) {
            case ConditionType::anyMessageTextLine: return true;
            case ConditionType::anyBodyTextLine: return place_ == Place::body;
            case ConditionType::anyHeaderLine: return place_ == Place::header;
            case ConditionType::anyXHeaderLine: return place_ == Place::header && startsWithNoCase(line, "X");
            default: return place_ == Place::header && startsWithNoCase(line, condition.headerField);
        }
    }

    const std::span<Test> tests_;
    std::vector<std::size_t> owners_;  // of each text that is searched
    std::vector<std::size_t> others_;
    std::optional<ManyTextsFinder> finder_;
    MessageLines lines_;
    Place place_ = Place::header;
    std::uint64_t lineNumber_ = 0;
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
        test.lineNumber = 0;
    }
    isRead_ = Pass(rest).read(mail);
    if (hasTags_) envelope_ = mail.getEnvelope();
    return isRead_;
}

}  // namespace ovx
