#include "platform/joint_replacement.h"

#include <stdio.h>

#include "platform/descriptor.h"
#include "platform/replacement.h"
namespace ovx::platform {
namespace {
constexpr std::string_view ending = ".next";
// Names the files of a change, a line each, from the moment when all of them are safe until all are in their places.
constexpr std::string_view listName = "changes.next";
}  // namespace

JointReplacement::JointReplacement(std::string_view folder) : folder_(folder) {
    if (!folder_.empty() && !folder_.ends_with('\\') && !folder_.ends_with('/')) folder_ += '\\';
}
JointReplacement::~JointReplacement() = default;

Outcome<FileTime> JointReplacement::add(std::string_view name, std::string_view content) {
    const std::string target = nativePath(folder_ + std::string(name));
    if (folderExists(target)) return Cause(EISDIR);  // which no file replaces
    auto file = std::make_unique<Replacement>(target, ending);
    const auto time = file->write(content);
    if (!time) return time;
    if (const Done flushed = file->file().flush(); !flushed) return flushed.cause();
    files_.push_back(std::move(file));
    names_.emplace_back(name);
    return time;
}

Done JointReplacement::takePlace() {
    if (files_.empty()) return {};
    const std::string listFile = files_.size() > 1 ? folder_ + std::string(listName) : std::string();
    std::string list;
    for (const std::string& name : names_) list += name + "\n";
    if (const auto listed = listFile.empty() ? Done() : replaceFile(listFile, list).cause(); !listed) return listed;
    const Done placed = takeAllPlaces();
    // Without the flush a power cut brings old files back, perhaps some of them: the list stays until the next change.
    const Done flushed = flushFolder(folder_);
    if (flushed && !listFile.empty()) (void)removeFile(listFile);
    return placed ? flushed : placed;
}

Done JointReplacement::takeAllPlaces() {
    std::vector<Outcome<std::string>> former;
    for (std::size_t i = 0; i < files_.size(); ++i) {
        if (files_.size() > 1) former.push_back(readFile(files_[i]->target()));
        const Done placed = files_[i]->takePlace(true);
        if (placed) continue;
        for (std::size_t done = 0; done < i; ++done) {
            if (former[done])
                (void)replaceFile(files_[done]->target(), *former[done]);
            else if (former[done].isAbsent())
                (void)removeFile(files_[done]->target());
        }
        return placed;
    }
    return {};
}

Done JointReplacement::finish(std::string_view folder) {
    const std::string root = JointReplacement(folder).folder_, listFile = root + std::string(listName);
    const auto list = readFile(listFile);
    if (!list) return list.isAbsent() ? Done() : Done(list.cause());
    for (std::string_view rest = *list; !rest.empty();) {
        const std::string_view name = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(name.size() + 1, rest.size()));
        if (name.empty() || name.find_first_of("\\/") != name.npos) continue;
        const std::string target = Replacement::followLink(nativePath(root + std::string(name)));
        const Done placed = resultOf(::rename((target + std::string(ending)).c_str(), target.c_str()));
        if (!placed && !placed.isAbsent()) return placed;  // one that is absent has its place
    }
    if (const Done flushed = flushFolder(root); !flushed) return flushed;
    return removeFile(listFile);
}

}  // namespace ovx::platform
