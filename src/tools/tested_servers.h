#pragma once
#include <chrono>
#include <cstdint>
#include <string_view>
namespace ovx {

// What tools assume of the servers that they talk to.
struct TestedServers {
    std::uint16_t smtpPort = 25;
    std::chrono::milliseconds patience = std::chrono::seconds(30);  // for one whole reply

    // A name server works when it knows the MX records of this domain.
    static constexpr std::string_view wellKnownDomain = "iana.org";
};

}  // namespace ovx
