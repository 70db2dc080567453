#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/result.h"
#include "platform/folder_mark.h"
#include "store/file_store_dir_state.h"
namespace ovx {

// The files that a user keeps in the account, apart from mail.
class FileStore {
public:
    explicit FileStore(std::string folder) : folder_(std::move(folder)) {}  // with its trailing "\"

    Result<FileStoreDirState> list() const;
    std::uint64_t getBytes();  // counted again whenever the folder has changed

    // "report.pdf", then "2_report.pdf" and so on; fails when the store has all the files that it may.
    Result<std::string> findFreeName(const std::string& name) const;
    Status add(std::string_view source, const std::string& freeName);
    Status remove(std::string_view name);  // in any letter case; one that is not there is done

private:
    const std::string folder_;
    platform::FolderMark counted_;
    std::uint64_t bytes_ = 0;
};

}  // namespace ovx
