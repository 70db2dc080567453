#include "core/text/caseless_search.h"

#include "core/text/strings.h"
namespace ovx {

CaselessSearch::CaselessSearch(std::string_view part) : part_(toLowerCase(part)) {
    skip_.fill(std::uint32_t(part_.size()));
    for (std::size_t i = 0; i + 1 < part_.size(); ++i)
        for (const char c : {part_[i], upperAscii(part_[i])})
            skip_[static_cast<unsigned char>(c)] = std::uint32_t(part_.size() - 1 - i);
}

std::size_t CaselessSearch::find(std::string_view text, std::size_t from) const {
    if (part_.empty()) return std::string_view::npos;
    const std::size_t last = part_.size() - 1;
    for (std::size_t end = from + last; end < text.size();) {
        const char c = text[end];
        if (lowerAscii(c) == part_[last] && equalsNoCase(text.substr(end - last, part_.size()), part_))
            return end - last;
        end += skip_[static_cast<unsigned char>(c)];
    }
    return std::string_view::npos;
}

}  // namespace ovx
