#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>
namespace ovx {

// A tag as it stands in a text, and what takes its place there.
struct OwnTag {
    std::string tag, value;
};

// A text whose tags are being filled. Strangers choose how long the values are, and the text how often they come, so
// together they have a limit. What is beyond it is left out, and the text says so where it begins.
class FilledText {
public:
    static constexpr std::size_t mostOfValues = 1048576;

    // The text itself has no limit. No tag is looked for in a value.
    void append(std::string_view text, std::span<const OwnTag> tags = {});
    void appendValue(std::string_view value);
    std::string take() { return std::move(text_); }

private:
    std::string text_;
    std::size_t room_ = mostOfValues;
    bool isCut_ = false;
};

}  // namespace ovx
