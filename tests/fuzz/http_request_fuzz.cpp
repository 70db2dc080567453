// A request with its body in parts: wherever the network cuts it, it holds the same files, with names of a bounded
// size. The same bytes are then read as a request of their own.
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>

#include "http/http_request.h"

namespace {
using namespace ovx;

std::string outcomeOf(std::string_view bytes, std::size_t pieceSize) {
    HTTPReq request("", 1'000'000);
    const std::size_t given = bytes.size();
    while (!bytes.empty() && !request.isComplete())
        bytes.remove_prefix(request.feed(bytes.substr(0, std::min(pieceSize, bytes.size()))));
    std::string outcome = request.describeRequestLine() + (request.isBad() ? " bad" : "");
    const HTTPBody* body = request.getBody();
    std::uint64_t total = 0;
    for (std::size_t i = 0; body && i < body->getUploadCount(); ++i) {
        const HTTPBody::Upload file = body->getUpload(i);
        if (std::max(file.fieldName.size(), file.fileName.size()) > 255) std::abort();
        outcome += "\n" + file.fieldName + "\n" + file.fileName + "\n" + std::to_string(file.size);
        total += file.size;
    }
    for (std::size_t i = 0; body && i < body->getFieldCount(); ++i)
        outcome += "\n" + body->getFieldName(i) + "\n" + body->readFieldAt(i).value_or("?");
    if (body && std::max(total, body->getFieldsSize()) > given) std::abort();
    return outcome;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    const std::size_t pieceSize = 1 + data[0] % 40;
    const std::string bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
    const std::string post =
        "POST /api/upload HTTP/1.1\r\nContent-Type: multipart/form-data; boundary=cut\r\n"
        "Content-Length: " +
        std::to_string(bytes.size()) + "\r\n\r\n" + bytes;
    for (const std::string& request : {post, bytes})
        if (outcomeOf(request, request.size()) != outcomeOf(request, pieceSize)) std::abort();
    return 0;
}
