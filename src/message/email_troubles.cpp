#include "message/email_troubles.h"

#include "platform/files.h"
namespace ovx {

platform::Cause whyUnreadable(const Email& mail) {
    const auto start = platform::readFile(mail.getTempFilePath(), 1);
    return start ? platform::Cause::malformed() : start.cause();
}

platform::Cause whyUnwritable(std::string_view folder) {
    const auto path = platform::makeTemporaryFile(folder, "");
    if (!path) return path.cause();
    const platform::Done written = platform::File(*path, platform::File::Open::write).write(std::string(65536, ' '));
    (void)platform::removeFile(*path);
    return written.cause();
}

}  // namespace ovx
