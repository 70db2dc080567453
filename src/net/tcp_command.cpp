#include "net/tcp_command.h"

#include "platform/clock.h"
namespace ovx {
using std::chrono::milliseconds;

bool TCPCommand::receiveLine(std::string& line, std::size_t most, milliseconds limit) {
    if (buffer_.extractLine(line, most)) return true;
    const milliseconds start = platform::steadyNow();
    do {
        const milliseconds passed = platform::steadyNow() - start;
        const auto got = TCPSocketSSL::receive(buffer_.room(), std::max(limit - passed, milliseconds(0)));
        if (!got) return false;
        if (*got == 0) return fail(SocketError::noLine);
        buffer_.received(*got);
    } while (!buffer_.extractLine(line, most));
    return true;
}

std::optional<std::size_t> TCPCommand::receive(std::span<char> into, milliseconds limit) {
    if (hasBufferedInput()) return buffer_.takeBytes(into);
    return TCPSocketSSL::receive(into, limit);
}

void TCPCommand::close() {
    TCPSocketSSL::close();
    buffer_.clear();
}

}  // namespace ovx
