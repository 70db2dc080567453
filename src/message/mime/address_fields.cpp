#include "message/mime/address_fields.h"

#include <algorithm>

#include "core/text/strings.h"
#include "message/mime/address_list.h"
#include "message/mime/content_value.h"
namespace ovx {
namespace {

constexpr std::size_t longestWholeField = 4 << 20;

bool addsUp(std::string_view name) {
    constexpr std::string_view names[] = {"To", "Cc", "Bcc"};
    return std::ranges::any_of(names, [&](std::string_view known) { return equalsNoCase(known, name); });
}

// "<bob@example.com>" of "from a (b) by c with ESMTP id 1 for <bob@example.com>; Mon, ..."; servers write it when the
// message has no other recipient.
std::string findReceivedFor(std::string_view value) {
    std::string text = stripParenComments(value);
    std::ranges::replace_if(text, isBlankChar, ' ');
    const std::size_t word = toLowerCase(text).rfind(" for ");
    if (word == text.npos) return {};
    const std::string_view behind = trimLeft(std::string_view(text).substr(word + 5));
    return std::string(behind.substr(0, behind.find_first_of(" ;")));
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
        parseAddressList(equalsNoCase(field.name, "Received") ? findReceivedFor(written.value) : written.value,
                         field.addresses, mostAddresses);
        field.lineEnds.push_back(field.addresses.size());
        field.isOpen = field.addsUp;
    }
}

}  // namespace ovx
