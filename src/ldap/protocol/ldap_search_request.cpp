#include "ldap/protocol/ldap_search_request.h"

#include <algorithm>

namespace ovx {
namespace {

std::optional<std::vector<RequestedAttribute>> readAttributes(const BerElement& list) {
    if (!list.isSequence()) return {};
    std::vector<std::string_view> names;
    for (const BerElement& child : list.children) {
        const auto name = child.readOctetString();
        if (!name) return {};
        if (names.empty() || names.back() != *name) names.push_back(*name);
    }

    const auto holds = [&](std::string_view name) {
        return std::find(names.begin(), names.end(), name) != names.end();
    };
    std::vector<RequestedAttribute> attributes;
    if (names.empty() || holds("*")) {
        for (const LDAPAttribute& attribute : LDAPAttribute::all()) attributes.push_back({attribute.name, &attribute});
    } else if (!holds("1.1")) {
        for (const std::string_view name : names)
            if (const LDAPAttribute* attribute = LDAPAttribute::find(name)) attributes.push_back({name, attribute});
    }
    return attributes;
}

bool isUpTo(std::optional<std::int32_t> number, int highest) { return number && *number >= 0 && *number <= highest; }

}  // namespace

std::optional<LDAPSearchRequest> LDAPSearchRequest::read(const BerElement& operation) {
    const std::vector<BerElement>& parts = operation.children;
    if (parts.size() != 8) return {};
    const auto base = parts[0].readOctetString();
    const auto scope = parts[1].readEnumerated(), aliases = parts[2].readEnumerated();
    const auto sizeLimit = parts[3].readInteger(), timeLimit = parts[4].readInteger();
    const auto typesOnly = parts[5].readBoolean();
    auto attributes = readAttributes(parts[7]);
    if (!base || !isUpTo(scope, 2) || !isUpTo(aliases, 3) || !sizeLimit || !timeLimit || !typesOnly ||
        parts[6].tagClass != BerElement::Class::context || !attributes)
        return {};
    return LDAPSearchRequest{.base = *base,
                             .isBaseObject = *scope == 0,
                             .sizeLimit = *sizeLimit,
                             .timeLimit = std::chrono::seconds(*timeLimit),
                             .typesOnly = *typesOnly,
                             .filter = LDAPFilter(parts[6]),
                             .attributes = *std::move(attributes)};
}

}  // namespace ovx
