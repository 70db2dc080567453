#pragma once
#include <string>
#include <string_view>

#include "core/text/strings.h"
namespace ovx {

// Every line end as CR LF, as mail has them: browsers, scripts and people with an editor write LF alone.
inline std::string withLineEnds(std::string_view text) {
    std::string lines = stripCarriageReturns(text);
    replaceAll(lines, "\n", "\r\n");
    return lines;
}

}  // namespace ovx
