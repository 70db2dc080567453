// A stranger's HTML: what has passed the filter passes it unchanged, and every "<" in it begins a tag of the filter's.
#include <cstdint>
#include <cstdlib>

#include "core/text/strings.h"
#include "webmail/html/html_filter.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    const std::string_view html(reinterpret_cast<const char*>(data), size);
    for (const bool isQuote : {false, true}) {
        const std::string filtered = filterHtml(html, {.isQuote = isQuote});
        if (filterHtml(filtered, {.isQuote = isQuote}) != filtered) std::abort();
        for (const std::string_view markup : {"<script", "<style", "<svg", "<!", "<?"})
            if (containsTextNoCase(filtered, markup)) std::abort();
    }
    return 0;
}
