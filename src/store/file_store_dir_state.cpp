#include "store/file_store_dir_state.h"

#include <algorithm>

#include "core/files/paths.h"
#include "core/text/strings.h"
namespace ovx {

platform::Outcome<FileStoreDirState> FileStoreDirState::read(std::string_view folder) {
    FileStoreDirState state;
    state.folder_ = ensureTrailingBackslash(folder);
    const auto files = platform::listFolder(folder, platform::Entries::files);
    if (files.isAbsent()) return state;
    if (!files) return files.cause();
    for (const auto& file : *files)
        state.files_.push_back({file.name, std::uint32_t((file.size + 512) / 1024), file.lastWrite});
    return state;
}
std::optional<std::size_t> FileStoreDirState::findFile(std::string_view name) const {
    const auto at =
        std::lower_bound(files_.begin(), files_.end(), name,
                         [](const FileStoreEntry& file, std::string_view n) { return lessNoCase(file.name, n); });
    if (at == files_.end() || !equalsNoCase(at->name, name)) return {};
    return std::size_t(at - files_.begin());
}

}  // namespace ovx
