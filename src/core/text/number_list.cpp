#include "core/text/number_list.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "core/text/strings.h"

namespace ovx {
namespace {
constexpr std::uint32_t largest = std::numeric_limits<std::uint32_t>::max();

void appendDigit(std::optional<std::uint32_t>& number, char digit) {
    const std::uint64_t longer = std::uint64_t(number.value_or(0)) * 10 + std::uint64_t(digit - '0');
    number = std::uint32_t(std::min<std::uint64_t>(longer, largest));
}
}  // namespace

void NumberList::addNumber(std::uint32_t n) {
    numbers_.push_back(n);
    sorted_ = false;
}
void NumberList::addOpen(std::uint32_t start) {
    openStart_ = open_ ? std::min(openStart_, start) : start;
    open_ = true;
}

bool NumberList::parse(std::string_view text, char separator, char range) {
    clear();
    std::optional<std::uint32_t> left, right;
    bool hasRange = false, leftStar = false, rightStar = false;
    const auto endItem = [&] {
        if (rightStar) {
            if (left) addOpen(*left);
        } else if (leftStar) {
            if (right) addOpen(*right);
        } else if (hasRange) {
            if (left && right) ranges_.push_back(std::minmax(*left, *right));
        } else if (left) {
            numbers_.push_back(*left);
        }
        left.reset();
        right.reset();
        hasRange = leftStar = rightStar = false;
    };
    for (const char c : text) {
        if (isDigit(c)) {
            appendDigit(hasRange ? right : left, c);
        } else if (c == range) {
            if (hasRange) left = std::exchange(right, {});  // of "1:2:3" the last two count
            hasRange = true;
        } else if (c == '*') {
            (hasRange ? rightStar : leftStar) = true;
        } else if (c == separator) {
            endItem();
        } else {
            clear();
            return false;
        }
    }
    endItem();
    return true;
}

std::string NumberList::toText(char separator, char range) const {
    std::string out;
    for (const auto n : numbers_) out.append(std::to_string(n)) += separator;
    for (const auto& [first, last] : ranges_) {
        out.append(std::to_string(first)) += range;
        out.append(std::to_string(last)) += separator;
    }
    if (open_)
        out.append(std::to_string(openStart_)).append(":*");
    else if (!out.empty())
        out.pop_back();
    return out;
}

void NumberList::normalize() {
    for (const auto n : numbers_) ranges_.emplace_back(n, n);
    if (open_) ranges_.emplace_back(openStart_, largest);
    std::sort(ranges_.begin(), ranges_.end());

    std::vector<Range> merged;
    for (const auto& next : ranges_) {
        if (!merged.empty() && next.first <= std::uint64_t(merged.back().second) + 1)
            merged.back().second = std::max(merged.back().second, next.second);
        else
            merged.push_back(next);
    }
    numbers_.clear();
    ranges_.clear();
    if (open_) {  // it reaches to the end, so it is the last
        openStart_ = merged.back().first;
        merged.pop_back();
    }
    for (const auto& [first, last] : merged) {
        if (first == last)
            numbers_.push_back(first);
        else
            ranges_.emplace_back(first, last);
    }
    sorted_ = true;
}

bool NumberList::contains(std::uint32_t n) const {
    if (open_ && n >= openStart_) return true;
    if (sorted_) {
        const auto behind = std::upper_bound(ranges_.begin(), ranges_.end(), Range(n, largest));
        return (behind != ranges_.begin() && n <= std::prev(behind)->second) ||
               std::binary_search(numbers_.begin(), numbers_.end(), n);
    }
    return std::any_of(ranges_.begin(), ranges_.end(), [&](const Range& r) { return r.first <= n && n <= r.second; }) ||
           std::find(numbers_.begin(), numbers_.end(), n) != numbers_.end();
}

}  // namespace ovx
