#include "platform/public_files.h"

#include <sys/stat.h>

#include "platform/descriptor.h"
namespace ovx::platform {

Done letEverybodyRead(std::string_view file) { return resultOf(::chmod(nativePath(file).c_str(), 0644)); }

}  // namespace ovx::platform
