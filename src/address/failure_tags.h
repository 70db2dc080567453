#pragma once
#include <string>
#include <string_view>
namespace ovx {

// Settings and filter actions refer to the tags of generated mails by number, 0 to 31. "####SUBJECT####"; empty for any
// other number.
std::string failureTagName(unsigned id);
inline constexpr unsigned failureTagCount = 32;

// For settings that name whom a generated mail goes to: an address, or a tag that stands for one.
bool isAddressOrAddressTag(std::string_view text);

}  // namespace ovx
