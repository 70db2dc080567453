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

}  // namespace ovx
