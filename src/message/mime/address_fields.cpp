#include "message/mime/address_fields.h"

#include <algorithm>

#include "core/text/strings.h"
#include "message/mime/address_list.h"
namespace ovx {
namespace {

constexpr std::size_t longestWholeField = 4 << 20;

bool addsUp(std::string_view name) {
    constexpr std::string_view names[] = {"To", "Cc", "Bcc"};
    return std::ranges::any_of(names, [&](std::string_view known) { return equalsNoCase(known, name); });
}

}  // namespace

AddressFields::AddressFields(const std::vector<std::string>& names) : MailHeader(longestWholeField) {
    for (std::string name : names) {
        std::erase(name, ':');
        fields.push_back({.name = std::string(trim(name)), .addsUp = addsUp(trim(name))});
    }
}

void AddressFields::handleOtherField(const HeaderField& written) {
    for (Field& field : fields) {
        if (!field.isOpen || !equalsNoCase(written.name, field.name)) continue;
        parseAddressList(written.value, field.addresses, mostAddresses);
        field.isOpen = field.addsUp;
    }
}

}  // namespace ovx
