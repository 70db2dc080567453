#include "message/compose/filled_text.h"

#include <utility>

#include "core/text/strings.h"
namespace ovx {

void FilledText::append(std::string_view text, std::span<const OwnTag> tags) {
    if (tags.empty()) {
        text_.append(text);
        return;
    }
    const auto& [tag, value] = tags.front();
    for (std::size_t at; (at = text.find(tag)) != text.npos; text.remove_prefix(at + tag.size())) {
        append(text.substr(0, at), tags.subspan(1));
        appendValue(value);
    }
    append(text, tags.subspan(1));
}

void FilledText::appendValue(std::string_view value) {
    const std::string_view kept = truncateString(value, room_);
    text_.append(kept);
    room_ -= kept.size();
    if (kept.size() == value.size()) return;
    room_ = 0;
    if (!std::exchange(isCut_, true)) text_.append(" [The rest is too long and was left out.] ");
}

}  // namespace ovx
