#include "net/tcp_command.h"

#include "platform/clock.h"
namespace ovx {
using std::chrono::milliseconds;

bool TCPCommand::receiveLine(std::string& line, std::size_t most, milliseconds limit) {
    if (buffer_.extractLine(line, most)) return true;
    const milliseconds start = platform::steadyNow();
    for (milliseconds passed(0); passed <= limit; passed = platform::steadyNow() - start) {
        const auto got = TCPSocketSSL::receive(buffer_.room(), limit - passed);
        if (!got) return false;
        if (*got == 0) break;
        buffer_.received(*got);
        if (buffer_.extractLine(line, most)) return true;
    }
    return fail(SocketError::noLine);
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
