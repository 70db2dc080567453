#include "webmail/session/posted_names.h"

#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr std::size_t longestName = 255;
constexpr int mostWithCommas = 10'000;  // each takes many looks at what is there

// Where the name ends that goes on at `from`.
std::size_t nextEnd(std::string_view text, std::size_t from) {
    std::size_t end = text.find(',', from);
    while (end < text.size() && text.substr(end + 1).starts_with(' ')) end = text.find(',', end + 1);
    return std::min(end, text.size());
}

}  // namespace

std::vector<std::string> postedNames(std::string_view posted, const std::function<bool(std::string_view)>& isThere) {
    if (posted.find('\n') != posted.npos) return splitString(stripCarriageReturns(posted), '\n');
    std::vector<std::string> names;
    for (int i = 0; !posted.empty() && i < mostWithCommas; ++i) {
        std::size_t length = nextEnd(posted, 0);
        for (std::size_t end = length; end < posted.size() && end < longestName;) {
            end = nextEnd(posted, end + 1);
            if (end <= longestName && isThere(posted.substr(0, end))) length = end;
        }
        if (length > 0) names.emplace_back(posted.substr(0, length));
        posted.remove_prefix(std::min(length + 1, posted.size()));
    }
    return names;
}

std::string describeNames(const std::vector<std::string>& names) {
    constexpr std::size_t longest = 300;
    std::string text;
    std::size_t count = 0;
    for (; count < names.size() && text.size() + names[count].size() < longest; ++count)
        text += (count > 0 ? ", " : "") + names[count];
    return count == names.size() ? text : text + " and " + uintToString(names.size() - count) + " more";
}

}  // namespace ovx
