#include "net/dns/name_server_instead.h"

#include <netinet/in.h>
#include <resolv.h>

#include <atomic>

#include "core/text/strings.h"
#include "net/dns/name_resolution.h"
#include "net/socket_address.h"
#include "platform/mutex.h"
namespace ovx {
namespace {
platform::Mutex serverLock;
std::string server GUARDED_BY(serverLock);
std::atomic<unsigned> changes{0};  // 0: never used, as outside tests
}  // namespace

NameServerInstead::NameServerInstead(std::string_view address) {
    std::scoped_lock hold(serverLock);
    server = address;
    ++changes;
}
NameServerInstead::~NameServerInstead() {
    std::scoped_lock hold(serverLock);
    server.clear();
    ++changes;
}

std::string nameServerInstead() {
    if (changes == 0) return {};
    std::scoped_lock hold(serverLock);
    return server;
}

void followNameServerInstead() {
    thread_local unsigned followed = 0;
    const unsigned latest = changes;
    if (followed == latest) return;
    followed = latest;
    const std::string address = nameServerInstead();
    ::res_init();
    if (address.empty()) return;
    const auto colon = address.rfind(':');
    const SocketAddress target(IPAddress(address.substr(0, colon)),
                               std::uint16_t(textToULong(address.substr(colon + 1))));
    _res.nscount = 1;
    _res.nsaddr_list[0] = reinterpret_cast<const sockaddr_in&>(*target.get());
    _res.options |= RES_NORELOAD;
    _res.options &= ~(unsigned long)(RES_DNSRCH | RES_DEFNAMES);
}

}  // namespace ovx
