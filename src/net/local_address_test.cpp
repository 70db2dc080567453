#include "net/local_address.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {

TEST(LocalAddress, IsOneOfTheServersOwnThatLeadsThere) {
    const struct {
        std::string own, remote, chosen;
    } cases[] = {
        {"127.0.0.7;127.0.0.8", "127.0.0.1", "127.0.0.7"},
        {"127.0.0.7;127.0.0.1", "127.0.0.1", ""},  // the machine takes one of them by itself
        {"0.0.0.0;127.0.0.7", "127.0.0.1", ""},
        {"", "127.0.0.1", ""},
        {"::1", "127.0.0.1", ""},
        {"203.0.113.7", "127.0.0.1", ""},  // that of another machine
        {"127.0.0.7", "203.0.113.7", ""},  // nobody there could answer
        {"::1;127.0.0.7", "2001:db8::1", ""},
    };
    for (const auto& [own, remote, chosen] : cases) {
        const auto address = chooseLocalAddress(ExtensionList(own), IPAddress(remote));
        EXPECT_EQ(address ? address->toString() : "", chosen) << own << " to " << remote;
    }
}

TEST(LocalAddress, IsOfThisMachineOrNot) {
    for (const char* own : {"127.0.0.9", "::1"}) EXPECT_TRUE(isOfThisMachine(IPAddress(own)));
    // Both come from ranges reserved for documentation, so no machine should own them.
    for (const char* other : {"203.0.113.7", "2001:db8::1"}) EXPECT_FALSE(isOfThisMachine(IPAddress(other)));
}

}  // namespace
}  // namespace ovx
