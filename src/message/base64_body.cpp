#include "message/base64_body.h"

#include <algorithm>
#include <string>

#include "core/base64.h"
#include "core/file_access.h"
namespace ovx {

bool encodeFileToEmail(std::string_view path, Email& email) {
    constexpr std::size_t lineBytes = 57;  // 76 characters
    BufferedFile file;
    if (!file.open(path, FileOpen::read)) return false;
    std::string line;
    for (;;) {
        const std::string_view ahead = file.ahead();
        const auto taken = ahead.substr(0, lineBytes - line.size());
        line += taken;
        file.take(taken.size());
        if (line.size() < lineBytes && !ahead.empty()) continue;
        if (!line.empty() && !email.appendLine(base64Encode(line))) return false;
        if (ahead.empty()) return !file.hasFailed();
        line.clear();
    }
}

}  // namespace ovx
