#pragma once
#include <string>
#include <string_view>
namespace ovx::platform {

// Loads a shared library for good and finds one of its functions. The library may use all that the program exports.
// Null, with the system's words in `whyNot`, when it or anything that it needs is missing.
void* loadFunction(std::string_view library, const char* name, std::string& whyNot);

}  // namespace ovx::platform
