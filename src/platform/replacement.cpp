#include "platform/replacement.h"

#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <memory>

#include "platform/descriptor.h"
namespace ovx::platform {

Replacement::Replacement(std::string target) : target_(followLink(std::move(target))) {
    static std::atomic<unsigned> number{0};
    path_ = target_ + "." + std::to_string(::getpid()) + "." + std::to_string(++number) + ".new";
    open();
}
Replacement::Replacement(std::string target, std::string_view ending)
    : target_(followLink(std::move(target))), path_(target_ + std::string(ending)) {
    open();
}
void Replacement::open() {
    if (!file_.open(path_, File::Open::createEmpty)) path_.clear();
}
Replacement::~Replacement() {
    if (!path_.empty()) ::unlink(path_.c_str());
}
Replacement::Replacement(Replacement&& other) noexcept
    : target_(std::move(other.target_)), path_(std::exchange(other.path_, {})), file_(std::move(other.file_)) {}

std::string Replacement::followLink(std::string target) {
    struct stat s {};
    if (::lstat(target.c_str(), &s) != 0 || !S_ISLNK(s.st_mode)) return target;
    const std::unique_ptr<char, void (*)(void*)> real(::realpath(target.c_str(), nullptr), ::free);
    return real ? real.get() : target;
}

// A service may have an account of its own.
void Replacement::keepOwner() {
    struct stat old {
    }, mine{};
    if (::stat(target_.c_str(), &old) != 0 || ::fstat(file_.descriptor(), &mine) != 0) return;
    if (old.st_uid != mine.st_uid) (void)!::fchown(file_.descriptor(), old.st_uid, old.st_gid);
}
Outcome<FileTime> Replacement::write(std::string_view content) {
    if (const Done written = file_.write(content); !written) return written.cause();
    keepOwner();
    return makeYoungerThan(file_, lastWriteTime(target_).value_or(0));
}
Done Replacement::flush() { return file_.flush(); }

// The lock ends first: under its new name the file must open for everybody at once.
Done Replacement::takePlace(bool overwrite) {
    if (const Done flushed = file_.flush(); !flushed) return flushed;
    file_.close();
    const Done done = overwrite ? resultOf(::rename(path_.c_str(), target_.c_str())) : moveNative(path_, target_);
    if (done) path_.clear();
    return done;
}
Done Replacement::moveNative(const std::string& from, const std::string& to) {
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return {};
    if (errno != EINVAL && errno != ENOSYS) return Cause::last();  // else the file system does not know how
    if (::link(from.c_str(), to.c_str()) == 0) return resultOf(::unlink(from.c_str()));
    struct stat s {};
    if (errno == EEXIST || ::lstat(to.c_str(), &s) == 0) return Cause(EEXIST);
    return errno == ENOENT ? resultOf(::rename(from.c_str(), to.c_str())) : Done(Cause::last());
}

static FileTime clockTime() {
    timespec t{};
    ::clock_gettime(CLOCK_REALTIME, &t);
    return toFileTime(t);
}
// Some file systems keep whole seconds, or every other one: the step grows until the difference shows.
Outcome<FileTime> makeYoungerThan(File& file, FileTime old) {
    FileTime time = std::max(clockTime(), old + 1);
    for (FileTime step = 1000;; step *= 100) {
        if (const Done set = file.setLastWriteTime(time); !set) return set.cause();
        const auto kept = file.lastWriteTime();
        if (!kept || *kept > old) return kept;
        if (step > 10'000'000'000) return Cause(ERANGE);
        time = old + step;
    }
}
}  // namespace ovx::platform
