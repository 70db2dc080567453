// Filters the HTML of its input as WebMail shows it; a picture of the message becomes "/picture?id=SECRET&cid=...".
#include <iostream>
#include <iterator>

#include "core/text/escapes.h"
#include "webmail/html/html_filter.h"

int main() {
    const std::string html(std::istreambuf_iterator<char>(std::cin), {});
    const auto link = [](std::string_view id) { return "/picture?id=SECRET&cid=" + ovx::urlEscape(id); };
    std::cout << ovx::filterHtml(html, {.linkContentId = link});
}
