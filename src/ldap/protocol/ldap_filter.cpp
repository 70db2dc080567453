#include "ldap/protocol/ldap_filter.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {

enum FilterTag { andTag, orTag, notTag, equalityMatch, substrings, greaterOrEqual, lessOrEqual, present, approxMatch };

bool isEqual(std::string_view value, std::string_view asserted) { return value == asserted; }
bool isNotGreater(std::string_view value, std::string_view asserted) { return !lessNoCase(asserted, value); }
bool isAnything(std::string_view, std::string_view) { return true; }

}  // namespace

LDAPFilter::LDAPFilter(const BerElement& element) {
    const std::size_t count = element.children.size();
    switch (element.tag) {
        case andTag: combine(count > 0 ? Kind::allOf : Kind::never, element); break;
        case orTag: combine(Kind::anyOf, element); break;
        case notTag: combine(count == 1 ? Kind::noneOf : Kind::never, element); break;
        case equalityMatch: compare(isEqual, element); break;
        case substrings: compareParts(element); break;
        case lessOrEqual: compare(isNotGreater, element); break;
        case approxMatch: compare(equalsNoCase, element); break;
        case present:
            lookAt(element.readContextString());
            tests_.push_back({isAnything, {}});
            break;
        default: break;
    }
}

void LDAPFilter::combine(Kind kind, const BerElement& element) {
    kind_ = kind;
    for (const BerElement& child : element.children) parts_.emplace_back(child);
}

void LDAPFilter::compare(Comparison comparison, const BerElement& element) {
    if (element.children.size() != 2) return;
    lookAt(element.children[0].readOctetString());
    if (const auto asserted = element.children[1].readOctetString()) tests_.push_back({comparison, *asserted});
}

// Each part is an alternative of its own.
void LDAPFilter::compareParts(const BerElement& element) {
    constexpr Comparison byTag[] = {startsWithNoCase, containsTextNoCase, endsWithNoCase};
    if (element.children.size() != 2 || !element.children[1].isSequence()) return;
    lookAt(element.children[0].readOctetString());
    for (const BerElement& part : element.children[1].children) {
        if (!part.isContextPrimitive() || part.tag >= std::ssize(byTag)) return;
        tests_.push_back({byTag[part.tag], part.value});
    }
}

void LDAPFilter::lookAt(std::optional<std::string_view> attributeName) {
    attribute_ = attributeName ? LDAPAttribute::find(*attributeName) : nullptr;
    kind_ = attribute_ ? Kind::test : Kind::never;
}

directory::Fields LDAPFilter::fields() const {
    directory::Fields all = attribute_ ? attribute_->fields() : directory::Fields();
    for (const LDAPFilter& part : parts_) all |= part.fields();
    return all;
}

bool LDAPFilter::matches(LDAPEntry& entry) const {
    const auto holds = [&](const LDAPFilter& part) { return part.matches(entry); };
    switch (kind_) {
        case Kind::never: return false;
        case Kind::allOf: return std::all_of(parts_.begin(), parts_.end(), holds);
        case Kind::anyOf: return std::any_of(parts_.begin(), parts_.end(), holds);
        case Kind::noneOf: return std::none_of(parts_.begin(), parts_.end(), holds);
        case Kind::test: break;
    }
    for (const std::string_view value : entry.values(*attribute_))
        for (const Test& test : tests_)
            if (test.compare(value, test.asserted)) return true;
    return false;
}

}  // namespace ovx
