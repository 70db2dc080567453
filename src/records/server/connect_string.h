#pragma once
#include <string>
#include <string_view>

#include "core/settings/password_mask.h"
namespace ovx {

// The password within an ODBC connect string is the value of "PWD" or "PASSWORD". An empty one stays empty.
std::string maskConnectString(std::string_view connectString, std::string_view mask = passwordMask);
// What an editor handed back, with the stored password wherever the mask stands for one.
std::string unmaskConnectString(std::string_view given, std::string_view stored);

}  // namespace ovx
