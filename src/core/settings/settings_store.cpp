#include "core/settings/settings_store.h"

#include <algorithm>

#include "core/files/paths.h"
#include "core/text/strings.h"

namespace ovx {
namespace {
void splitLines(std::string_view text, std::vector<std::string>& lines) {
    while (!text.empty()) {
        const auto end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line.ends_with('\r')) line.remove_suffix(1);
        lines.emplace_back(line);
    }
}
// Some crashes leave a file without its bytes, or with zeros in their place, and some editors save two bytes a letter.
// One that holds nothing by intent has a byte order mark, or is not there.
bool isDamaged(std::string_view content) { return content.empty() || content.find('\0') != content.npos; }

// The line in which the innermost section begins that does not end; 0 when one ends twice.
unsigned findOpenSection(std::string_view text) {
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    std::vector<std::string> lines;
    splitLines(text, lines);
    std::vector<unsigned> open;
    for (unsigned number = 1; number <= lines.size(); ++number) {
        const std::string_view line = trimLeft(lines[number - 1]);
        if (line.starts_with('{')) open.push_back(number);
        if (line.starts_with('}') && !open.empty()) open.pop_back();
    }
    return open.empty() ? 0 : open.back();
}
}  // namespace

// The time is taken before the content: a file replaced in between is read once more the next time.
template <class Take>
FileStamp::Change FileStamp::readIfChanged(std::string_view path, Take&& take) {
    const auto time = platform::lastWriteTime(path);
    const bool isFolder = time.isAbsent() && platform::folderExists(path);  // which cannot be read
    unreadable_ = time.isAbsent() ? platform::Cause() : time.cause();
    const platform::FileTime written = time.value_or(missing);
    if (!unreadable_ && !isFolder && written == time_) return Change::none;
    if (time || isFolder) {
        const auto content = platform::readFile(path);
        unreadable_ = content ? take(*content) : content.cause();
    }
    if (unreadable_) {
        time_ = never;
        return Change::unreadable;
    }
    time_ = written;
    return Change::changed;
}

FileStamp::Change FileStamp::loadIfChanged(std::string_view path, SettingsFileIni& tree) {
    tree.clear();
    return readIfChanged(path, [&](std::string_view content) {
        if (isDamaged(content)) return platform::Cause::malformed();
        if (tree.parse(content)) return platform::Cause();
        tree.clear();
        return platform::Cause::malformedAt(findOpenSection(content));
    });
}
FileStamp::Change FileStamp::loadLinesIfChanged(std::string_view path, std::vector<std::string>& lines) {
    lines.clear();
    return readIfChanged(path, [&](std::string_view content) {
        splitLines(content, lines);
        return platform::Cause();
    });
}

platform::Done FileStamp::save(std::string_view path, const SettingsFileIni& tree) {
    const auto written = platform::replaceFile(path, tree.text());
    if (!written) return written.cause();
    time_ = *written;
    return platform::flushFolder(getFolderPart(path));  // or a power cut brings the old file back
}

platform::Done loadLines(std::string_view path, std::vector<std::string>& lines) {
    const auto content = platform::readFile(path);
    if (content) splitLines(*content, lines);
    return content.cause();
}

}  // namespace ovx
