#pragma once
#include <string>
#include <string_view>
namespace ovx {

// The HTML with a direction for each paragraph, that of its own text: Arabic and Hebrew begin at the right, and their
// lines keep their order around a Latin word. Where somebody has chosen a direction, all within stays as it is.
std::string withDirections(std::string_view html);

}  // namespace ovx
