#include "address/failure_tags.h"

#include <algorithm>
#include <array>

#include "address/address_rules.h"
namespace ovx {
namespace {

constexpr std::array<std::string_view, failureTagCount> names = {
    "ADMINEMAIL",
    "CURRENTTIME",
    "FROMIP",
    "REVERSEFROMIP",
    "SUBJECT",
    "SIZEKB",
    "SIZE",
    "SENTTIME",
    "SMTPFROMHOST",
    "FROMADDRESS",
    "TOADDRESSCOMMALIST",
    "TOADDRESSLIST",
    "TOHEADERADDRESSLIST",
    "HEADERFROMADDRESS",
    "HEADERREPLYTOADDRESS",
    "HEADERTOADDRESSCOMMALIST",
    "HEADERTOADDRESSLIST",
    "HEADERTOHEADERADDRESSLIST",
    "HEADERCCADDRESSCOMMALIST",
    "HEADERCCADDRESSLIST",
    "HEADERCCHEADERADDRESSLIST",
    "HEADERBCCADDRESSCOMMALIST",
    "HEADERBCCADDRESSLIST",
    "HEADERBCCHEADERADDRESSLIST",
    "HOPCOUNT",
    "CUSTOMEVENTSCOMMALIST",
    "CUSTOMEVENTSLIST",
    "STRIPPEDPARTSCOMMALIST",
    "STRIPPEDPARTSLIST",
    "BAYESIANSCORE",
    "ATTACHMENTSCOMMALIST",
    "ATTACHMENTSLIST",
};
constexpr unsigned addressTags[] = {0, 9, 13, 14};

}  // namespace

std::string failureTagName(unsigned id) {
    return id < names.size() ? "####" + std::string(names[id]) + "####" : std::string();
}

bool isAddressOrAddressTag(std::string_view text) {
    const auto isText = [&](unsigned id) { return failureTagName(id) == text; };
    return std::any_of(std::begin(addressTags), std::end(addressTags), isText) || isValidEmailAddress(text);
}

}  // namespace ovx
