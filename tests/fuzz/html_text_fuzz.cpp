// A stranger's HTML as plain text: its lines end with CR LF alone, and it comes back from its HTML form as it was.
#include <cstdint>
#include <cstdlib>

#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "message/html/html_text.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    const std::string_view html(reinterpret_cast<const char*>(data), size);
    const std::string text = htmlToText(html);
    if (text.size() > 2 * html.size() || (isValidUtf8(html) && !isValidUtf8(text))) std::abort();
    std::string lines = text;
    replaceAll(lines, "\r\n", "\n");
    if (lines.find('\r') != lines.npos) std::abort();
    replaceAll(lines, "\n", "\r\n");
    if (lines != text) std::abort();

    const auto words = [](std::string from) {
        std::erase_if(from, isBlankOrLineEnd);
        return from;
    };
    if (words(htmlToText(textToHtml(text))) != words(text)) std::abort();
    return 0;
}
