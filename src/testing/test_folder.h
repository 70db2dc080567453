#pragma once
#include <filesystem>
#include <string>

#include "platform/files.h"
namespace ovx {

// For tests: a folder of their own, gone with all that is in it when the test ends.
class TestFolder {
public:
    TestFolder() {
        const std::string base = std::filesystem::temp_directory_path().string();
        const auto made = platform::makeTemporaryFile(base, "ovxtest_");
        path_ = platform::absolutePath(made.value()) + "_folder\\";
        (void)platform::makeFolder(path_);
        (void)platform::removeFile(*made);
    }
    ~TestFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(platform::nativePath(path_), ignored);
    }
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;

    const std::string& path() const { return path_; }  // with "\" at its end
    std::string operator/(std::string_view name) const { return path_ + std::string(name); }

private:
    std::string path_;
};

// While it lives nobody can look into the folder, nor at the file, not even root, whom permissions do not stop: a link
// that leads to itself stands in its place.
class UnreachableFolder {
public:
    explicit UnreachableFolder(std::string_view path)
        : path_(platform::nativePath(path.substr(0, path.find_last_not_of('\\') + 1))), aside_(path_ + ".aside") {
        if (std::filesystem::exists(path_)) std::filesystem::rename(path_, aside_);
        std::filesystem::create_symlink(std::filesystem::path(path_).filename(), path_);
    }
    ~UnreachableFolder() {
        std::error_code ignored;
        std::filesystem::remove(path_, ignored);
        std::filesystem::rename(aside_, path_, ignored);
    }
    UnreachableFolder(const UnreachableFolder&) = delete;
    UnreachableFolder& operator=(const UnreachableFolder&) = delete;

private:
    const std::string path_, aside_;
};

}  // namespace ovx
