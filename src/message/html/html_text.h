#pragma once
#include <string>
#include <string_view>

// Turns the text of a message from one form into the other. Both forms are UTF-8; the time grows with the text alone.
namespace ovx {

// What a reader without HTML gets to see: no markup, comments, scripts or styles. Blocks, rows and items end a line,
// with CR LF, and an empty line stands before a paragraph; a blank parts the cells of a row.
std::string htmlToText(std::string_view html);
// "<div>...</div>" with each line end as "<br>". Columns stay where they were: a row of blanks as it is, and a tab as
// many blanks as it has in a text. A lone CR vanishes with the byte behind it.
std::string textToHtml(std::string_view text);

}  // namespace ovx
