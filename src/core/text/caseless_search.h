#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
namespace ovx {

// Looks for one text in many others. Only A to Z fold, as everywhere; much faster than `findTextNoCase` in long texts.
class CaselessSearch {
public:
    CaselessSearch() = default;
    explicit CaselessSearch(std::string_view part);

    const std::string& part() const { return part_; }                     // in small letters
    std::size_t find(std::string_view text, std::size_t from = 0) const;  // npos; an empty part is nowhere
    bool isIn(std::string_view text) const { return find(text) != std::string_view::npos; }

private:
    std::string part_;
    std::array<std::uint32_t, 256> skip_{};  // how far the part can move on when its last place holds this byte
};

}  // namespace ovx
