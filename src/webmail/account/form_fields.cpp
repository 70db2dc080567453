#include "webmail/account/form_fields.h"

#include <set>
#include <utility>
namespace ovx {

std::vector<std::size_t> readIndexes(std::string_view text) {
    std::set<std::size_t> indexes;
    for (const std::string& piece : splitString(text, ','))
        if (!isBlank(piece) && isAllDigits(trim(piece))) indexes.insert(textToULong(piece));
    return {indexes.rbegin(), indexes.rend()};
}

Status setAddresses(Redirection& redirection, std::string_view list, char separator) {
    const AddressesInOrder stored = std::exchange(redirection.addresses, {});
    std::vector<EmailAddress> others;
    for (const std::string& address : splitString(list, separator)) {
        if (const EmailAddress* known = stored.find(address))
            redirection.addresses.put(*known);
        else if (!redirection.addresses.contains(address))
            others.emplace_back(address);
    }
    for (const EmailAddress& address : others)
        if (Status added = redirection.addAddress(address); !added) return added;
    return {};
}

}  // namespace ovx
