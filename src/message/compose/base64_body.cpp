#include "message/compose/base64_body.h"

#include "core/files/file_access.h"
#include "core/text/base64.h"
namespace ovx {

bool Base64Body::add(std::string_view bytes) {
    constexpr std::size_t lineBytes = 57;
    rest_ += bytes;
    std::string_view left = rest_;
    for (; left.size() >= lineBytes; left.remove_prefix(lineBytes))
        if (!to_.appendLine(base64Encode(left.substr(0, lineBytes)))) return false;
    rest_.erase(0, rest_.size() - left.size());
    return true;
}
bool Base64Body::finish() { return rest_.empty() || to_.appendLine(base64Encode(rest_)); }

bool encodeFileToEmail(std::string_view path, Email& email) {
    BufferedFile file;
    if (!file.open(path, FileOpen::read)) return false;
    Base64Body body(email);
    for (std::string_view ahead; !(ahead = file.ahead()).empty(); file.take(ahead.size()))
        if (!body.add(ahead)) return false;
    return !file.hasFailed() && body.finish();
}

}  // namespace ovx
