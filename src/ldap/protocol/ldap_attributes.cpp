#include "ldap/protocol/ldap_attributes.h"

#include "core/text/charsets.h"
#include "core/text/hex.h"
#include "platform/ascii.h"
namespace ovx {
using namespace directory;

namespace {

// clang-format off
constexpr LDAPAttribute attributes[] = {
    {"objectClass",     LDAPAttribute::objectClass},
    {"mail",            LDAPAttribute::address},
    {"displayName",     commonName},
    {"cn",              commonName},
    {"uid",             userId},
    {"givenName",       givenName},
    {"sn",              surname},
    {"company",         organization},
    {"o",               organization},
    {"ou",              organizationalUnit},
    {"street",          street},
    {"postalAddress",   street},
    {"l",               locality},
    {"st",              state},
    {"postalCode",      postalCode},
    {"c",               countryCode},
    {"telephoneNumber", telephoneNumber},
    {"description",     description},
};
// clang-format on

constexpr bool isPrintable(char c) { return static_cast<unsigned char>(c - 0x20) < 0x5F; }
bool isPrintable(std::string_view text) {
    bool all = true;
    for (const char c : text) all &= isPrintable(c);  // without an early end, which these short texts do not repay
    return all;
}
// A stored text ends at a zero byte.
std::string_view readable(std::string_view stored) { return stored.substr(0, stored.find('\0')); }

// Of the well-formed character beyond ASCII at the start; 0 when there is none.
std::size_t characterLength(std::string_view text) {
    const auto lead = static_cast<unsigned char>(text.front());
    const std::size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    return lead >= 0x80 && isValidUtf8(text.substr(0, length)) ? length : 0;
}

enum class Keep { ascii, utf8 };
void appendEscaped(std::string& out, std::string_view text, Keep keep) {
    if (isPrintable(text)) return void(out.append(text));
    for (text = readable(text); !text.empty();) {
        const std::size_t kept = isPrintable(text.front()) ? 1 : keep == Keep::utf8 ? characterLength(text) : 0;
        if (kept > 0)
            out.append(text.substr(0, kept));
        else
            out.append("\\").append(byteToHex(static_cast<unsigned char>(text.front())));
        text.remove_prefix(kept > 0 ? kept : 1);
    }
}

// Nothing unless both sides are there.
bool appendAddress(std::string& out, const Record& record, Keep keep) {
    const auto isThere = [](std::string_view text) { return !text.empty() && text.front() != '\0'; };
    if (!isThere(record[userId]) || !isThere(record[domainComponent])) return false;
    appendEscaped(out, record[userId], keep);
    out += '@';
    appendEscaped(out, record[domainComponent], keep);
    return true;
}

std::string nameOfDatabase(std::string_view name) {
    std::string text = "dc=\"";
    appendEscaped(text, name, Keep::ascii);
    return text += '"';
}

}  // namespace

Fields LDAPAttribute::fields() const {
    if (source == objectClass) return {};
    return source == address ? Fields().set(userId).set(domainComponent) : Fields().set(source);
}

std::span<const LDAPAttribute> LDAPAttribute::all() { return attributes; }

const LDAPAttribute* LDAPAttribute::find(std::string_view name) {
    for (const LDAPAttribute& attribute : attributes)
        if (equalsNoCase(attribute.name, name)) return &attribute;
    return nullptr;
}

LDAPEntry::LDAPEntry(std::string_view databaseName) : nameEnd_(nameOfDatabase(databaseName)) {}

const std::string& LDAPEntry::entryDN() {
    name_ = "mail=\"";
    if (!appendAddress(name_, *record_, Keep::ascii)) return nameEnd_;
    return name_.append("\", ").append(nameEnd_);
}

void LDAPEntry::workOut(std::size_t source) {
    isKnown_[source] = true;
    const bool isAddress = source == LDAPAttribute::address;
    if (!isAddress && isPrintable((*record_)[source])) {
        values_[source] = (*record_)[source];
        return;
    }
    std::string& made = made_[source];
    made.clear();
    if (isAddress)
        appendAddress(made, *record_, Keep::utf8);
    else
        appendEscaped(made, (*record_)[source], Keep::utf8);
    values_[source] = made;
}

}  // namespace ovx
