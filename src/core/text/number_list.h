#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/not_compared.h"
namespace ovx {

// A set of numbers written as "1,3:5,9:*": the message sets of IMAP4, the part lists of scanners.
class NumberList {
public:
    using Range = std::pair<std::uint32_t, std::uint32_t>;

    // Replaces the list; false, and empty, when the text holds a foreign character.
    [[nodiscard]] bool parse(std::string_view text, char separator = ',', char range = ':');
    std::string toText(char separator = ',', char range = ':') const;
    void normalize();  // sorted, with everything merged that touches; the set stays the same, `contains` becomes fast

    bool contains(std::uint32_t n) const;
    bool isEmpty() const { return numbers_.empty() && ranges_.empty() && !open_; }
    void addNumber(std::uint32_t n);
    void removeNumberAt(std::size_t i) { numbers_.erase(numbers_.begin() + std::ptrdiff_t(i)); }
    void clear() { *this = {}; }

    std::size_t getNumberCount() const { return numbers_.size(); }
    std::uint32_t getNumberAt(std::size_t i) const { return numbers_[i]; }
    std::size_t getRangeCount() const { return ranges_.size(); }
    Range getRangeAt(std::size_t i) const { return ranges_[i]; }
    bool isOpen() const { return open_; }  // every number from openStart on belongs to it
    std::uint32_t getOpenStart() const { return openStart_; }

    // The same numbers and ranges in the same order.
    bool operator==(const NumberList&) const = default;

private:
    void addOpen(std::uint32_t start);

    std::vector<std::uint32_t> numbers_;
    std::vector<Range> ranges_;
    std::uint32_t openStart_ = 0;
    bool open_ = false;
    NotCompared<bool> sorted_ = false;
};

}  // namespace ovx
