#pragma once
#include <string>
namespace ovx {

// The id of a web session opens its account to everybody who knows it. Whatever way one has got into a text, it must
// not stay there: neither in mail nor in a file.
std::string makeSessionId();  // 50 characters: random letters and digits, then the local time
void removeSessionIds(std::string& text);

}  // namespace ovx
