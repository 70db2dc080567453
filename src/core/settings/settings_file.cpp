#include "core/settings/settings_file.h"

#include <algorithm>
#include <utility>

#include "core/files/paths.h"
#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "platform/files.h"

namespace ovx {
namespace {
constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
constexpr std::string_view listName = "-";
constexpr int deepestLevel = 200;
constexpr std::size_t mostWithoutIndex = 64;  // a short list is searched faster than an index is built

bool beginsWithNumber(std::string_view text) {
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    return !text.empty() && isDigit(text.front());
}

std::string oneLine(std::string_view text) {
    std::string line(text);
    for (char& c : line)
        if (c == '\r' || c == '\n' || c == '\0') c = ' ';
    return line;
}

std::string_view takeLine(std::string_view& rest) {
    const auto end = std::min(rest.find('\n'), rest.size());
    std::string_view line = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    return trimLeft(line);
}

bool skipBlock(std::string_view& rest) {
    int open = 1;
    while (open > 0 && !rest.empty()) {
        const std::string_view line = takeLine(rest);
        open += line.starts_with('{') - line.starts_with('}');
    }
    return open == 0;
}
}  // namespace

void SettingsFileIni::setValue(std::string_view key, std::string_view value) {
    if (!makeRoomFor(key)) return;
    appendValue(key, value);
    sweepDropped();
}
bool SettingsFileIni::replaceValue(std::string_view key, std::string_view value) {
    const auto at = find(key, Kind::value);
    if (at) values_[*at].text = oneLine(value);
    return at.has_value();
}
void SettingsFileIni::setMultiLineValue(std::string_view key, std::string_view text) {
    setValue(key, escapeIniText(text));
}
SettingsFileIni* SettingsFileIni::addSection(std::string_view name) {
    if (!makeRoomFor(name)) return nullptr;
    SettingsFileIni* section = appendSection(name);
    sweepDropped();
    return section;
}
bool SettingsFileIni::remove(std::string_view name) {
    if (!contains(name)) return false;
    drop(name);
    sweepDropped();
    return true;
}
void SettingsFileIni::clear() {
    values_.clear();
    sections_.clear();
    index_.clear();
    indexed_ = hasDropped_ = false;
}

std::optional<std::string_view> SettingsFileIni::getValue(std::string_view key) const {
    const auto at = find(key, Kind::value);
    return at ? std::optional<std::string_view>(values_[*at].text) : std::nullopt;
}
std::optional<bool> SettingsFileIni::getBool(std::string_view key) const {
    const std::string_view text = trim(getValue(key).value_or(""));
    if (beginsWithNumber(text)) return textToInt(text) != 0;
    for (const std::string_view word : {"yes", "true", "on"})
        if (equalsNoCase(text, word)) return true;
    for (const std::string_view word : {"no", "false", "off"})
        if (equalsNoCase(text, word)) return false;
    return {};
}
std::optional<int> SettingsFileIni::getInt(std::string_view key) const {
    const std::string_view text = trim(getValue(key).value_or(""));
    return beginsWithNumber(text) ? std::optional(textToInt(text)) : std::nullopt;
}
std::optional<std::uint32_t> SettingsFileIni::getUInt(std::string_view key) const {
    const std::string_view text = trim(getValue(key).value_or(""));
    return !text.empty() && isAllDigits(text) ? std::optional(textToULong(text)) : std::nullopt;
}
std::optional<std::string> SettingsFileIni::getMultiLineValue(std::string_view key) const {
    const auto text = getValue(key);
    return text ? std::optional(unescapeIniText(*text)) : std::nullopt;
}
const SettingsFileIni* SettingsFileIni::getSection(std::string_view name) const {
    const auto at = find(name, Kind::section);
    return at ? sections_[*at].tree.get() : nullptr;
}
SettingsFileIni* SettingsFileIni::getSection(std::string_view name) {
    const auto at = find(name, Kind::section);
    return at ? sections_[*at].tree.get() : nullptr;
}

std::optional<std::size_t> SettingsFileIni::find(std::string_view name, Kind kind) const {
    if (indexed_ && name != listName) {
        const auto known = index_.find(name);
        if (known == index_.end() || known->second.kind != kind) return {};
        return known->second.at;
    }
    const auto search = [&](const auto& entries) -> std::optional<std::size_t> {
        for (std::size_t i = 0; i < entries.size(); ++i)
            if (equalsNoCase(entries[i].name, name)) return i;
        return {};
    };
    return kind == Kind::value ? search(values_) : search(sections_);
}

// A name other than "-" stands for one entry only, be it a value or a section.
bool SettingsFileIni::makeRoomFor(std::string_view name) {
    if (name == listName || !contains(name)) return true;
    if (keepExisting_) return false;
    drop(name);
    return true;
}

void SettingsFileIni::drop(std::string_view name) {
    if (indexed_ && name != listName) {
        index_.erase(index_.find(name));
        hasDropped_ = true;
        return;
    }
    if (const auto value = find(name, Kind::value))
        values_.erase(values_.begin() + std::ptrdiff_t(*value));
    else if (const auto section = find(name, Kind::section))
        sections_.erase(sections_.begin() + std::ptrdiff_t(*section));
    if (indexed_) indexNames();
}

void SettingsFileIni::sweepDropped() {
    if (!std::exchange(hasDropped_, false)) return;
    const auto sweep = [&](auto& entries, Kind kind) {
        std::size_t kept = 0;
        for (std::size_t i = 0; i < entries.size(); ++i) {
            if (entries[i].name != listName) {
                const auto known = index_.find(entries[i].name);
                if (known == index_.end() || known->second != Place{kind, i}) continue;
            }
            if (kept != i) entries[kept] = std::move(entries[i]);
            ++kept;
        }
        entries.resize(kept);
    };
    sweep(values_, Kind::value);
    sweep(sections_, Kind::section);
    indexNames();
}

void SettingsFileIni::indexNames() {
    indexed_ = true;
    index_.clear();
    for (std::size_t i = 0; i < values_.size(); ++i)
        if (values_[i].name != listName) index_.emplace(values_[i].name, Place{Kind::value, i});
    for (std::size_t i = 0; i < sections_.size(); ++i)
        if (sections_[i].name != listName) index_.emplace(sections_[i].name, Place{Kind::section, i});
}

void SettingsFileIni::enterName(const std::string& name, Place place) {
    if (name == listName) return;
    if (indexed_)
        index_.emplace(name, place);
    else if (values_.size() + sections_.size() > mostWithoutIndex)
        indexNames();
}

void SettingsFileIni::appendValue(std::string_view key, std::string_view value) {
    values_.push_back({oneLine(key), oneLine(value)});
    enterName(values_.back().name, {Kind::value, values_.size() - 1});
}
SettingsFileIni* SettingsFileIni::appendSection(std::string_view name) {
    sections_.push_back({oneLine(name), std::make_unique<SettingsFileIni>(keepExisting_)});
    enterName(sections_.back().name, {Kind::section, sections_.size() - 1});
    return sections_.back().tree.get();
}

bool SettingsFileIni::parse(std::string_view text) {
    clear();
    if (text.starts_with(byteOrderMark)) text.remove_prefix(byteOrderMark.size());
    return parse(text, 0) && std::ranges::all_of(text, isBlankOrLineEnd);
}

// Within a file the later of two equal names always wins.
bool SettingsFileIni::parse(std::string_view& rest, int depth) {
    const auto replace = [this](std::string_view name) {
        if (name != listName && contains(name)) drop(name);
    };
    bool isWhole = true, isClosed = depth == 0;
    while (!rest.empty()) {
        std::string_view line = takeLine(rest);
        if (line.empty()) continue;
        if (line.front() == '}') {
            isClosed = true;
            break;
        }
        if (line.front() == '{') {
            const std::string_view name = trimLeft(line.substr(1));
            if (depth < deepestLevel && !name.empty()) {
                replace(name);
                isWhole &= appendSection(name)->parse(rest, depth + 1);
            } else {
                isWhole &= skipBlock(rest);
            }
            continue;
        }
        const auto split = line.find('=');
        if (split == 0 || split == std::string_view::npos) continue;
        const std::string_view key = line.substr(0, split);
        std::string_view value = line.substr(split + 1);
        value = value.substr(0, value.find('\0'));
        replace(key);
        if (isPasswordKey(key) || isValidUtf8(value))
            appendValue(key, value);
        else
            appendValue(key, toUtf8(value));
    }
    sweepDropped();
    return isWhole && isClosed;
}

void SettingsFileIni::write(std::string& out, int depth) const {
    const auto indent = std::size_t(depth);
    for (const auto& [key, value] : values_) {
        out.append(indent, ' ').append(key).append("=");
        out.append(isPasswordKey(key) || isValidUtf8(value) ? value : toUtf8(value)).append("\r\n");
    }
    if (depth >= deepestLevel) return;
    for (const auto& [name, tree] : sections_) {
        out.append(indent, ' ').append("{ ").append(name).append("\r\n");
        tree->write(out, depth + 1);
        out.append(indent, ' ').append("}\r\n");
    }
}

std::string SettingsFileIni::text() const {
    std::string out(byteOrderMark);
    write(out, 0);
    return out;
}
platform::Done SettingsFileIni::load(std::string_view path) {
    const auto content = platform::readFile(path);
    parse(content ? std::string_view(*content) : std::string_view());
    return content.cause();
}
platform::Done SettingsFileIni::save(std::string_view path) const {
    const auto written = platform::replaceFile(path, text());
    return written ? platform::flushFolder(getFolderPart(path)) : platform::Done(written.cause());
}

std::string escapeIniText(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (const char c : text) {
        if (c == '\r')
            out += "\\r";
        else if (c == '\n')
            out += "\\n";
        else if (c == '\\')
            out += "\\\\";
        else
            out += c;
    }
    return out;
}

std::string unescapeIniText(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char next = text[i] == '\\' && i + 1 < text.size() ? text[i + 1] : '\0';
        if (next == 'r')
            out += '\r';
        else if (next == 'n')
            out += '\n';
        else if (next == '\\')
            out += '\\';
        else {
            out += text[i];
            continue;
        }
        ++i;
    }
    return out;
}

bool isPasswordKey(std::string_view key) {
    for (const std::string_view known : {"pass", "adminpass", "skeletonpass", "relaypass"})
        if (equalsNoCase(key, known)) return true;
    return false;
}

}  // namespace ovx
