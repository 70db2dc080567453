#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>
namespace ovx {

// Looks for many texts at once, letter case aside, and skips whatever cannot belong to any of them: a line costs about
// as much with a thousand texts as with one.
class ManyTextsFinder {
public:
    static constexpr std::size_t shortest = 3;  // a text has at least so many bytes

    explicit ManyTextsFinder(const std::vector<std::string>& texts);

    // Calls `found(number of the text)` for each place where one stands.
    template <class Found>
    void find(std::string_view line, Found&& found) const {
        if (entries_.empty()) return;
        for (std::size_t end = window_; end <= line.size();) {
            const unsigned block = hash(line.data() + end - shortest);
            if (const unsigned skip = skips_[block]) {
                end += skip;
                continue;
            }
            const std::size_t begin = end++ - window_;
            const auto [first, last] = std::ranges::equal_range(entries_, block, {}, &Entry::block);
            for (auto entry = first; entry != last; ++entry)
                if (isAt(line, begin, entry->text)) found(entry->number);
        }
    }

private:
    struct Entry {
        unsigned block;  // the last of its first `window_` bytes
        std::size_t number;
        std::string text;
    };
    static unsigned hash(const char* bytes);
    static bool isAt(std::string_view line, std::size_t begin, std::string_view text);

    std::size_t window_ = 0;  // as long as the shortest text
    std::vector<Entry> entries_;
    std::array<std::uint8_t, 1 << 15> skips_;  // how far on a text can end at the earliest, by a block of bytes
};

}  // namespace ovx
