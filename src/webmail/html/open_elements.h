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
    // Names and whole tags must live as long as this. One that was not to be written is not open.
    Answer open(std::string_view name, std::string_view tag);
    bool close(std::string_view name);  // false: leave the tag out
    std::string closeAll();             // the tags that do it

private:
    enum class Kind { alone, cell, formatting, item, paragraph, block, table, phrase };
    struct Element {
        std::string_view name;
        Kind kind;
        bool isLeftOver = false;     // formatting whose paragraph has ended: the next begins with it
        std::string_view rows = {};  // of a table, the "tbody" or such in which its rows stand
        std::string_view tag = {};   // with its attributes
        std::size_t start = 0;       // so many tags stood before it
    };
    static Kind kindOf(std::string_view name);
    std::size_t behindLast(Kind one, Kind other) const;
    std::size_t startOfCell() const;  // what lies in front of it neither ends nor goes on in there
    bool isBetweenCells() const;      // where a browser puts all in front of the table
    void endCell();                   // formatting between a table's cells goes on behind them
    void end(std::size_t at);         // and what it holds, but formatting goes on behind it
    void leaveOver(std::size_t from);
    void endItem(std::string_view next);
    void endParagraph();
    std::size_t countLeftOver() const;
    void forgetAlike(std::string_view tag);

    std::vector<Element> open_;
    std::size_t repeated_ = 0;       // formatting that elements began with
    std::size_t repeatedInAll_ = 0;  // also what has been closed since
    std::size_t tags_ = 0;
    std::size_t moved_ = 0;  // what stood in blocks within formatting that was closed before them
    unsigned timesClosed_ = 0;
};

}  // namespace ovx
