#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "core/files/folders.h"
#include "core/result.h"
#include "platform/wake_up.h"
namespace ovx {

class FormerImports;
class OlderAccounts;

// What an older installation has to give. It comes from a disk on which letter case did not count.
class OlderFiles {
public:
    OlderFiles(const std::string& folder, const platform::WakeUp& stop);

    Status check() const;           // it is there, is not this one, and is of a version that can be taken over
    std::uint64_t measure() const;  // bytes

    // Into the program's folder, over what is there. Where accounts lie, what is there stays, and what is there no more
    // stays away: a second time brings new mail alone, also from the queue. Their registry and the general settings are
    // left to the caller.
    using Progress = std::function<void(std::string_view what)>;
    using Failure = std::function<void(const std::string& target, const Status& failure)>;
    void copy(const OlderAccounts& accounts, FormerImports& former, const Progress& tell, const Failure& fail) const;

private:
    platform::Done walk(const WalkStep& visit, const WalkStep& enter) const;
    void copyKeys(std::string_view name, std::string_view label, const Progress& tell, const Failure& fail) const;

    const std::string folder_;
    const platform::WakeUp& stop_;
};

}  // namespace ovx
