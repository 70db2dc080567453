#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// A stranger's HTML, made fit to be shown to its reader. No markup is copied: text, lists, tables, links, pictures and
// fonts are written anew with the attributes of their appearance. Other tags go and leave their text; scripts, style
// sheets and whatever holds a document of its own go with their content. Links lead to the web or to a mail address,
// and open outside the frame. The time grows with the text alone, and so does a browser's: beyond some hundred elements
// within each other all are closed.
namespace ovx {

struct HtmlFilterOptions {
    bool isQuote = false;  // it becomes part of another document, so "body" goes too

    // Each answers the address that takes the place of one; without it the address stays as it is.
    using Link = std::function<std::string(std::string_view)>;
    Link linkContentId = {};   // gets what follows "cid:" in the address of a picture
    Link linkWebPicture = {};  // gets the address of one that the reader's browser would fetch from elsewhere
    Link linkMailto = {};      // gets what follows "mailto:" in a link
    // Sees the address of every picture first. What it answers is trusted.
    std::function<std::optional<std::string>(std::string_view address)> linkOwnPicture = {};
};

// The result goes to `sink` piece by piece, each ending between two tags or inside a text. False when that stops it.
using HtmlSink = std::function<bool(std::string_view piece)>;
[[nodiscard]] bool filterHtml(std::string_view html, const HtmlFilterOptions& options, const HtmlSink& sink);
std::string filterHtml(std::string_view html, const HtmlFilterOptions& options = {});
// Texts that are read one after the other. None changes how the next looks, or hides it.
[[nodiscard]] bool filterHtml(const std::vector<std::string>& texts, const HtmlFilterOptions& options,
                              const HtmlSink& sink);

}  // namespace ovx
