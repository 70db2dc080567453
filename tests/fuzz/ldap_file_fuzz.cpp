// A compiled directory with any content, searched by its sections and by its whole records.
#include <cstdint>

#include "ldap/directory/ldap_search.h"
#include "testing/test_folder.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    static const TestFolder folder;
    const std::string path = folder / "any.ldap";
    (void)platform::File(path, platform::File::Open::createEmpty).write({reinterpret_cast<const char*>(data), size});

    for (const unsigned fields : {0x0007u, 0x2A06u, 0x3FFFu}) {
        LDAPSearch reader;
        if (!reader.open(path, fields)) continue;
        std::string seen;
        while (reader.next() && reader.loadRecord())
            for (const std::string_view text : reader.record()) seen = text;
    }
    return 0;
}
