#pragma once

#include <optional>
#include <string>

namespace ovx {

class MailHeader;

// The file name of a part as a person should read and save it: in UTF-8 and with all its marks, of which
// `MailReader::getPartFileName` keeps a few. It holds no path and nothing that turns the direction of writing.
// None when the sender gave no such name.
std::optional<std::string> findReadableFileName(const MailHeader& header);
// What that makes of a name.
std::string toReadableFileName(std::string name);

}  // namespace ovx
