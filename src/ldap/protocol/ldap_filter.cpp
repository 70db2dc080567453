#include "ldap/protocol/ldap_filter.h"

#include <algorithm>

#include "core/text/strings.h"
#include "platform/letters.h"
namespace ovx {
namespace {

enum FilterTag { andTag, orTag, notTag, equalityMatch, substrings, greaterOrEqual, lessOrEqual, present, approxMatch };

// These know the letter case of A to Z alone: see `addTest` for the others.
bool isEqual(std::string_view& value, std::string_view asserted) { return equalsNoCase(value, asserted); }
bool isNotGreater(std::string_view& value, std::string_view asserted) { return !lessNoCase(asserted, value); }
bool isAnything(std::string_view&, std::string_view) { return true; }

// Pieces of a value, each behind the one before it.
bool takesStart(std::string_view& value, std::string_view piece) {
    if (!startsWithNoCase(value, piece)) return false;
    value.remove_prefix(piece.size());
    return true;
}
bool takesNext(std::string_view& value, std::string_view piece) {
    const auto at = findTextNoCase(value, piece);
    if (at == value.npos) return false;
    value.remove_prefix(at + piece.size());
    return true;
}
bool takesEnd(std::string_view& value, std::string_view piece) { return endsWithNoCase(value, piece); }

// All entries are of the same classes; only the first and the last of these are sent.
bool isClassOfAll(std::string_view name) {
    constexpr std::string_view classes[] = {"inetOrgPerson", "organizationalPerson", "person", "top", "dcObject"};
    return std::ranges::any_of(classes, [&](std::string_view one) { return equalsNoCase(one, name); });
}

}  // namespace

LDAPFilter::LDAPFilter(const BerElement& element) {
    const std::size_t count = element.children.size();
    switch (element.tag) {
        case andTag: combine(count > 0 ? Kind::allOf : Kind::never, element); break;
        case orTag: combine(Kind::anyOf, element); break;
        case notTag: combine(count == 1 ? Kind::noneOf : Kind::never, element); break;
        case equalityMatch:
        case approxMatch: compare(isEqual, element); break;
        case substrings: compareParts(element); break;
        case lessOrEqual: compare(isNotGreater, element); break;
        case present:
            lookAt(element.readContextString());
            addTest(isAnything, {});
            break;
        default: break;  // ">=" too: RFC 4519 gives names no order
    }
}

void LDAPFilter::combine(Kind kind, const BerElement& element) {
    kind_ = kind;
    for (const BerElement& child : element.children) parts_.emplace_back(child);
}

void LDAPFilter::compare(Comparison comparison, const BerElement& element) {
    if (element.children.size() != 2) return;
    lookAt(element.children[0].readOctetString());
    const auto asserted = element.children[1].readOctetString();
    if (!asserted) return;
    const bool isClass = attribute_ && attribute_->source == LDAPAttribute::objectClass && comparison != isNotGreater;
    addTest(isClass && isClassOfAll(*asserted) ? isAnything : comparison, *asserted);
}

void LDAPFilter::compareParts(const BerElement& element) {
    constexpr Comparison byTag[] = {takesStart, takesNext, takesEnd};
    if (element.children.size() != 2 || !element.children[1].isSequence()) return;
    const std::vector<BerElement>& parts = element.children[1].children;
    for (const BerElement& part : parts) {
        const bool isInPlace =
            part.tag == 1 || (part.tag == 0 && &part == &parts.front()) || (part.tag == 2 && &part == &parts.back());
        if (!part.isContextPrimitive() || !isInPlace) return;
        addTest(byTag[part.tag], part.value);
    }
    lookAt(element.children[0].readOctetString());
}

// Letter case counts in no alphabet (RFC 4517 4.2.11, caseIgnoreMatch).
void LDAPFilter::addTest(Comparison comparison, std::string_view asserted) {
    const bool hasOtherLetters = containsNonAscii(asserted);
    tests_.push_back({comparison, hasOtherLetters ? platform::foldCase(asserted) : std::string(asserted)});
    foldsValues_ |= hasOtherLetters;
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

int LDAPFilter::countWays(LDAPEntry& entry) const {
    if (kind_ == Kind::never) return 0;
    if (kind_ == Kind::test) return holds(entry) ? 1 : 0;
    int all = 0;
    for (const LDAPFilter& part : parts_) {
        const int ways = part.countWays(entry);
        if (ways == 0 && kind_ == Kind::allOf) return 0;
        all += ways;
    }
    return kind_ != Kind::noneOf ? all : all == 0 ? 1 : 0;
}
bool LDAPFilter::holds(LDAPEntry& entry) const {
    std::string folded;
    for (std::string_view value : entry.values(*attribute_)) {
        if (foldsValues_ && containsNonAscii(value)) value = folded = platform::foldCase(value);
        if (std::ranges::all_of(tests_, [&](const Test& test) { return test.compare(value, test.asserted); }))
            return !tests_.empty();
    }
    return false;
}

}  // namespace ovx
