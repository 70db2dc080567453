#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"
namespace ovx {

// The files that a user keeps apart from mail, sorted by name without regard to letter case.
class FileStoreDirState {
public:
    struct FileStoreEntry {
        std::string name;
        std::uint32_t sizeKb = 0;
        platform::FileTime time = 0;  // of the last write
    };
    static platform::Outcome<FileStoreDirState> read(std::string_view folder);  // a missing folder has no files

    const std::vector<FileStoreEntry>& files() const { return files_; }
    std::size_t getCount() const { return files_.size(); }
    const FileStoreEntry& getFile(std::size_t index) const { return files_[index]; }
    std::string getFilePath(std::size_t index) const { return folder_ + files_[index].name; }
    std::optional<std::size_t> findFile(std::string_view name) const;
    bool contains(std::string_view name) const { return findFile(name).has_value(); }

private:
    std::string folder_;  // with its trailing "\"
    std::vector<FileStoreEntry> files_;
};

}  // namespace ovx
