#pragma once
#include <cstdint>
#include <string>
#include <string_view>
namespace ovx::platform {

// Finds out what brings the process down. When the thread that holds one crashes or aborts, a decimal digit in a file
// goes up by one before the process ends as it would have. A crash of another thread, a signal from outside and a power
// cut count nothing.
class CrashTally {
public:
    CrashTally(std::string_view file, std::uint64_t position);
    ~CrashTally();
    CrashTally(const CrashTally&) = delete;
    CrashTally& operator=(const CrashTally&) = delete;

    void count() const;  // as a crash does; nine stays nine, and what is no digit is taken for zero

private:
    const std::string path_;
    const std::uint64_t position_;
    const CrashTally* const outer_;
};

}  // namespace ovx::platform
