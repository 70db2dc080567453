#pragma once
#include <string_view>
namespace ovx {

// Draws the code, each character in a size, slant and shade of its own, on one of the "*.jpg" of the folder, and makes
// a new JPEG file of it. Answers what went wrong; nothing when it worked.
std::string_view drawCaptcha(std::string_view code, std::string_view backgroundFolder, std::string_view file);

}  // namespace ovx
