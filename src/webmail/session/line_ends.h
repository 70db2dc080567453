#pragma once
#include <string>
#include <string_view>

#include "core/text/strings.h"
namespace ovx {

// Every line end as CR LF, whatever the browser or the sender had.
inline std::string withLineEnds(std::string_view text) {
    std::string lines = stripCarriageReturns(text);
    replaceAll(lines, "\n", "\r\n");
    return lines;
}

}  // namespace ovx
