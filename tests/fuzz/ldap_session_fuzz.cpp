// The bytes of an LDAP connection, as they come and behind a Bind: whatever they are, the replies are well-formed.
#include <cstdint>
#include <cstdlib>

#include "testing/ldap/test_ldap.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    static TestDirectory server({testCard("ann", "Ann Müller", "Smith"), testCard("bob", "B\xE9\x01", "Jones")});
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);

    LDAPSession session = server.connect();
    session.handleBytes(ldap_request::bind("staff"));
    session.handleBytes(bytes.substr(0, size / 2));
    if (!server.closed) session.handleBytes(bytes.substr(size / 2));

    std::string_view sent = server.sent;
    for (BerElement reply; !sent.empty();)
        if (takeBerElement(sent, reply) != BerParsed::element || reply.children.size() != 2) std::abort();
    return 0;
}
