#pragma once
#include <string_view>

#include "platform/outcome.h"
namespace ovx::platform {

// Every file is made for its owner alone. One that holds no secret can then be opened to all users, for reading.
Done letEverybodyRead(std::string_view file);

}  // namespace ovx::platform
