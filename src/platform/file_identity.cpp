#include "platform/file_identity.h"

#include "platform/descriptor.h"
namespace ovx::platform {

Outcome<FileIdentity> identifyFile(std::string_view path) {
    const auto seen = look(path);
    if (!seen) return seen.cause();
    return FileIdentity(seen->st_dev, seen->st_ino);
}

}  // namespace ovx::platform
