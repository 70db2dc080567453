#pragma once
#include <sys/stat.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "platform/native_paths.h"
namespace ovx {

// For tests: what a power cut would leave, which is known of each folder since it was last flushed. One file of a test
// program includes this.
class FlushedFolders {
public:
    static FlushedFolders& ofProcess() {
        static FlushedFolders all;
        return all;
    }
    void note(int descriptor) {
        const std::filesystem::path folder = "/proc/self/fd/" + std::to_string(descriptor);
        std::error_code ignored;
        if (!std::filesystem::is_directory(folder, ignored)) return;
        std::map<std::string, ino_t> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder, ignored))
            names[entry.path().filename()] = identityOf(entry.path());
        const std::scoped_lock hold(lock_);
        folders_[identityOf(folder)] = std::move(names);
    }
    void noteAll() {
        const std::scoped_lock hold(lock_);
        ::clock_gettime(CLOCK_REALTIME, &allFlushed_);
    }
    bool hold(std::filesystem::path path) {
        if (!path.has_filename()) path = path.parent_path();
        const std::scoped_lock hold(lock_);
        if (isAsAllFlushed(path) && isAsAllFlushed(path.parent_path())) return true;
        const auto& names = folders_[identityOf(path.parent_path())];
        const auto found = names.find(path.filename());
        return found != names.end() && found->second == identityOf(path);
    }

private:
    static ino_t identityOf(const std::filesystem::path& path) {
        struct stat s {};
        return ::stat(path.c_str(), &s) == 0 ? s.st_ino : 0;
    }
    bool isAsAllFlushed(const std::filesystem::path& path) const {
        struct stat s {};
        return ::stat(path.c_str(), &s) == 0 &&
               std::pair(s.st_ctim.tv_sec, s.st_ctim.tv_nsec) <= std::pair(allFlushed_.tv_sec, allFlushed_.tv_nsec);
    }
    std::mutex lock_;
    std::map<ino_t, std::map<std::string, ino_t>> folders_;
    timespec allFlushed_{};
};

// Whether the file or folder that stands there now would do so afterwards.
inline bool outlivesPowerCut(std::string_view path) {
    return FlushedFolders::ofProcess().hold(platform::nativePath(path));
}

}  // namespace ovx

extern "C" int fsync(int descriptor) {
    ovx::FlushedFolders::ofProcess().note(descriptor);
    return int(::syscall(SYS_fsync, descriptor));
}
extern "C" int syncfs(int descriptor) {
    ovx::FlushedFolders::ofProcess().noteAll();
    return int(::syscall(SYS_syncfs, descriptor));
}
