#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>
namespace ovx {

// The elements that a browser has open behind the tags that it was given. It takes ages over hundreds of thousands
// within each other, and over paragraphs each of which begins with all the fonts that nobody has closed.
class OpenElements {
public:
    enum class Answer {
        fits,
        closeAllFirst,  // with `closeAll`
        tooMuch,        // it was closed often enough: leave the tag out
    };
    // Names must live as long as this. One that was not to be written is not open.
    Answer open(std::string_view name);
    void close(std::string_view name);
    std::string closeAll();  // the tags that do it

private:
    enum class Kind { alone, cell, formatting, item, paragraph, block, table, phrase };
    struct Element {
        std::string_view name;
        Kind kind;
        bool isLeftOver = false;  // formatting whose paragraph has ended: the next begins with it
    };
    static Kind kindOf(std::string_view name);
    std::size_t startOfCell() const;  // what lies in front of it neither ends nor goes on in there
    void end(std::size_t at);         // and what it holds, but formatting goes on behind it
    void endItem();
    void endParagraph();
    void closeLast(std::string_view name, Kind kind);
    std::size_t countLeftOver() const;

    std::vector<Element> open_;
    std::size_t repeated_ = 0;  // formatting that elements began with
    unsigned timesClosed_ = 0;
};

}  // namespace ovx
