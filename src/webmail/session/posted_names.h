#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// Contacts and files are named in lists, and their names may hold commas.
namespace ovx {

// Whole names stand one a line, each with its line end. Without one they are divided by commas. There a comma before a
// blank belongs to its name, and so does any that makes the name of something that is there.
std::vector<std::string> postedNames(std::string_view posted, const std::function<bool(std::string_view)>& isThere);

// For one line of the log: the first of them, and how many others there are.
std::string describeNames(const std::vector<std::string>& names);

}  // namespace ovx
