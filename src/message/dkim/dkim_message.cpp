#include "message/dkim/dkim_message.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::size_t longestHeader = 4 * 1024 * 1024;
}

bool DKIMMessage::nextLine(std::string_view& line) {
    if (!hasRest_ && !lines_.next(rest_)) return false;
    const std::size_t end = rest_.find('\n');
    hasRest_ = end != rest_.npos;
    line = rest_.substr(0, end);
    if (hasRest_) rest_.remove_prefix(end + 1);
    if (text_ == Text::asItLeaves && line.find('\r') != line.npos) {
        std::ranges::replace(changed_.assign(line), '\r', ' ');
        line = changed_;
    }
    return true;
}

bool DKIMMessage::open(std::string_view path) {
    if (!lines_.open(path)) return false;
    std::vector<std::size_t> starts;  // of the fields
    std::string_view line;
    while (nextLine(line) && !line.empty()) {
        if (header_.size() + line.size() > longestHeader) return false;
        if (starts.empty() || (line.front() != ' ' && line.front() != '\t')) starts.push_back(header_.size());
        header_.append(line).append("\r\n");
    }
    starts.push_back(header_.size());
    for (std::size_t i = 0; i + 1 < starts.size(); ++i) {
        const auto field = std::string_view(header_).substr(starts[i], starts[i + 1] - starts[i] - 2);
        fields_[trim(field.substr(0, field.find(':')))].push_back(field);
    }
    return !lines_.hasFailed();
}

std::vector<std::string_view> DKIMMessage::getFields(std::string_view name) const {
    const auto found = fields_.find(name);
    return found == fields_.end() ? std::vector<std::string_view>() : found->second;
}

std::string DKIMMessage::getSignedText(const std::vector<std::string>& names, DKIMForm form,
                                       std::string_view ownField) const {
    std::string out;
    std::unordered_map<std::string_view, std::size_t, HashNoCase, EqualNoCase> taken;
    for (const std::string& name : names) {
        const auto found = fields_.find(name);
        if (found == fields_.end()) continue;
        const auto& same = found->second;
        std::size_t& count = taken[name];
        const auto isOwn = [&] { return same[same.size() - 1 - count].data() == ownField.data(); };
        if (count < same.size() && isOwn()) ++count;
        if (count < same.size()) out.append(canonicalField(same[same.size() - 1 - count++], form)).append("\r\n");
    }
    return out;
}

bool DKIMMessage::hashBody(std::vector<DKIMBodyHash>& hashes) {
    std::string_view line;
    while (nextLine(line))
        for (DKIMBodyHash& hash : hashes) hash.addLine(line);
    return !lines_.hasFailed();
}

}  // namespace ovx
