#include "address/address_rules.h"

#include <algorithm>

namespace ovx {
namespace {

bool allBytesAllowed(std::string_view text, std::string_view marks, std::string_view further) {
    return std::all_of(text.begin(), text.end(), [&](char c) {
        const bool alphanumeric = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
        return alphanumeric || marks.find(c) != marks.npos || further.find(c) != further.npos;
    });
}
bool isName(std::string_view text) { return !text.empty() && text != "." && text != ".."; }

bool isPlainDomain(std::string_view text, std::string_view further) {
    return isName(text) && allBytesAllowed(text, "!#$%&-'+^_`{}~.", further);
}

// Without the marks that end an address where it stands among others.
bool isQuotedName(std::string_view text) {
    return text.size() > 2 && text.front() == '"' && text.back() == '"' &&
           allBytesAllowed(text.substr(1, text.size() - 2), "!#$%&-='+^_`{}~. @,:()[]", {});
}

}  // namespace

bool isValidLocalPart(std::string_view name, std::string_view furtherAllowed) {
    return isName(name) && allBytesAllowed(name, "!#$%&-='+^_`{}~.", furtherAllowed);
}

bool isValidMailDomain(std::string_view domain, std::string_view furtherAllowed) {
    if (domain.size() >= 3 && domain.front() == '[' && domain.back() == ']')
        return isPlainDomain(domain.substr(1, domain.size() - 2), {});
    return isPlainDomain(domain, furtherAllowed);
}

bool isValidEmailAddress(std::string_view address, std::string_view furtherAllowed) {
    const auto at = address.rfind('@');
    if (at == address.npos || !isValidMailDomain(address.substr(at + 1), furtherAllowed)) return false;
    return isValidLocalPart(address.substr(0, at), furtherAllowed) || isQuotedName(address.substr(0, at));
}

}  // namespace ovx
