#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"
namespace ovx::platform {
class Replacement;

// Files of one folder that are replaced as one change: after a kill, a power cut or on a full disk, all of them are new
// or all are as they were. The caller holds a lock for the folder; so does whoever reads these files, and asks first
// that a change which was broken off be finished.
class JointReplacement {
public:
    explicit JointReplacement(std::string_view folder);
    ~JointReplacement();  // what has not taken its place goes
    JointReplacement(const JointReplacement&) = delete;
    JointReplacement& operator=(const JointReplacement&) = delete;

    // Writes the new content beside the old file. Answers the time that the file will have.
    Outcome<FileTime> add(std::string_view name, std::string_view content);
    Done takePlace();  // once it answers, also a power cut takes nothing back

    static Done finish(std::string_view folder);

private:
    Done takeAllPlaces();
    std::string folder_;
    std::vector<std::string> names_;
    std::vector<std::unique_ptr<Replacement>> files_;
};

}  // namespace ovx::platform
