#pragma once
#include <string>
#include <string_view>
#include <vector>
namespace ovx {

// Cuts HTML into texts and tags where a browser would, in one pass and without building a tree, so that no nesting and
// no size of a tag can hold it up. Comments, declarations and a tag that never ends are passed over, and so is the
// content of the elements in which a browser sees no markup and shows no text.
class HtmlScanner {
public:
    struct Attribute {
        std::string_view name, value;  // as they stand in the text; the value without its quotes
    };
    struct Token {
        enum Kind { text, openingTag, closingTag } kind = text;
        std::string_view content;  // of a text, or a whole tag
        std::string name;          // of a tag, in small letters; a very long one is cut
        bool closesItself = false;
        std::vector<Attribute> attributes;  // the first 1000
    };

    explicit HtmlScanner(std::string_view html) : html_(html) {}
    const Token* next();  // good until the next call; null at the end

private:
    bool readTag();
    void readAttribute();
    void skipComment();
    void skipBehind(char end);
    void skipRawText();
    template <class Belongs>
    std::string_view take(Belongs belongs);

    const std::string_view html_;
    std::size_t at_ = 0;
    Token token_;
};

}  // namespace ovx
