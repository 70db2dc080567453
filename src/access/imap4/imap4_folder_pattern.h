#pragma once
#include <string_view>
namespace ovx {

// Whether LIST and LSUB show a folder: "*" stands for any run of characters, "%" for one without ".". Letter case does
// not count. A pattern of more than 256 characters matches nothing.
bool matchFolderPattern(std::string_view pattern, std::string_view name);

}  // namespace ovx
