/*
 * Appends a pending text only while the file still has the recorded size, and cuts a failed append
 * back to that size.
 */
#include "core/files/file_note.h"

#include "platform/files.h"
namespace ovx {

platform::Done FileNote::write() const {
    if (path.empty()) return {};
    const auto now = platform::getFileSize(path);
    if (!now) return now.cause();
    if (*now != size) return {};
    platform::File file(path, platform::File::Open::append);
    if (!file.isOpen()) return file.whyNotOpen();
    const platform::Done written = file.write(text);
    if (!written) (void)file.truncate(size);
    return written;
}

}  // namespace ovx
