#include "webmail/account/form_fields.h"

#include <set>
namespace ovx {

std::vector<std::size_t> readIndexes(std::string_view text) {
    std::set<std::size_t> indexes;
    for (const std::string& piece : splitString(text, ','))
        if (!isBlank(piece) && isAllDigits(trim(piece))) indexes.insert(textToULong(piece));
    return {indexes.rbegin(), indexes.rend()};
}

Status setAddresses(Redirection& redirection, std::string_view list, char separator) {
    redirection.addresses.clear();
    for (const std::string& address : splitString(list, separator)) {
        if (redirection.addresses.contains(address)) continue;
        if (Status added = redirection.addAddress(EmailAddress(address)); !added) return added;
    }
    return {};
}

}  // namespace ovx
