#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "ldap/protocol/ldap_filter.h"
#include "ldap/protocol/ldap_replies.h"
namespace ovx {

// What a client searches for. It looks into the request's bytes.
struct LDAPSearchRequest {
    std::string_view base;
    // Else the base restricts nothing, unlike in RFC 4511 4.5.1.1: a bind has chosen the directory, and mail programs
    // are set up with any base.
    bool isBaseObject = false;
    std::int32_t sizeLimit = 0;  // this and the next: 0 is none
    std::chrono::seconds timeLimit{0};
    bool typesOnly = false;
    LDAPFilter filter;
    std::vector<RequestedAttribute> attributes;

    static std::optional<LDAPSearchRequest> read(const BerElement& operation);  // nothing when it is malformed
    bool asksForRootEntry() const { return isBaseObject && base.empty(); }
};

}  // namespace ovx
