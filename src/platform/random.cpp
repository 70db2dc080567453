#include "platform/random.h"

#include <sys/random.h>

#include <cerrno>
#include <system_error>
namespace ovx::platform {

void fillRandom(std::span<std::byte> bytes) {
    while (!bytes.empty()) {
        const ssize_t n = ::getrandom(bytes.data(), bytes.size(), 0);
        if (n > 0)
            bytes = bytes.subspan(std::size_t(n));
        else if (errno != EINTR)
            throw std::system_error(errno, std::generic_category(), "getrandom");
    }
}
std::uint32_t randomBelow(std::uint32_t limit) {
    if (limit < 2) return 0;
    const std::uint32_t tooFew = (0u - limit) % limit;  // numbers below would come up once more than the others
    for (;;) {
        std::uint32_t value;
        fillRandom(std::as_writable_bytes(std::span(&value, 1)));
        if (value >= tooFew) return value % limit;
    }
}

}  // namespace ovx::platform
