#pragma once
#include <concepts>
#include <string>
#include <string_view>

#include "core/text/strings.h"
namespace ovx {

// A text that is cut to `Most` bytes, between two characters, whoever sets it, the settings file included.
template <std::size_t Most>
class CutText {
public:
    CutText() = default;
    template <class T>
    requires std::convertible_to<T, std::string_view> CutText(const T& text) : text_(truncateString(text, Most)) {}
    const std::string& str() const { return text_; }
    operator const std::string&() const { return text_; }
    bool empty() const { return text_.empty(); }
    bool operator==(const CutText&) const = default;

private:
    std::string text_;
};

}  // namespace ovx
