#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "ldap/protocol/ber.h"
#include "ldap/protocol/ldap_attributes.h"
namespace ovx {

// The filter of a search, read once for all records. What is not understood in it does not match. It is no deeper than
// an element may be.
class LDAPFilter {
public:
    explicit LDAPFilter(const BerElement& element);

    directory::Fields fields() const;       // that it looks at
    int countWays(LDAPEntry& entry) const;  // in how many ways it matches; 0 when it does not

private:
    enum class Kind { never, allOf, anyOf, noneOf, test };
    using Comparison = bool (*)(std::string_view& value, std::string_view asserted);  // may take a piece off the value
    struct Test {
        Comparison compare;
        std::string asserted;
    };
    void combine(Kind kind, const BerElement& element);
    void compare(Comparison comparison, const BerElement& element);
    void compareParts(const BerElement& element);
    void addTest(Comparison comparison, std::string_view asserted);
    void lookAt(std::optional<std::string_view> attributeName);
    bool holds(LDAPEntry& entry) const;

    Kind kind_ = Kind::never;
    std::vector<LDAPFilter> parts_;
    const LDAPAttribute* attribute_ = nullptr;
    std::vector<Test> tests_;  // all hold for one of the attribute's values, in their order
    bool foldsValues_ = false;
};

}  // namespace ovx
