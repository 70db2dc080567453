#pragma once
#include <cstddef>
#include <span>
#include <string>
#include <vector>
namespace ovx {

// Cuts a stream of bytes into lines. A line ends in CR LF, or in a bare LF too where that is allowed.
class LineBuffer {
public:
    static constexpr std::size_t fullSize = 102400;

    // Where the next bytes may be written; empty while the buffer is full. `received` says how many came.
    std::span<char> room();
    void received(std::size_t count);

    // Takes out one line without its end. A line that is longer than `most` loses its rest, and what follows a NUL; in
    // a body nothing is lost, see below. A full buffer without a line end counts as one line.
    bool extractLine(std::string& line, std::size_t most);
    std::size_t takeBytes(std::span<char> into);

    void setBareLfLineEnds(bool on);
    // While a mail's body is read every byte counts: a line longer than `most` comes as several pieces.
    void setBodyLines(bool on) { bodyLines_ = on; }
    bool isLineContinued() const { return continued_; }  // the last text was a piece, and more of its line follows
    bool hasBareLfEnd() const { return bareEnd_; }       // the last line ended in LF alone

    bool hasLine() const { return lineEnd_ != none; }
    bool isEmpty() const { return begin_ == end_; }
    std::size_t size() const { return end_ - begin_; }
    void clear();

private:
    static constexpr std::size_t none = std::size_t(-1);
    void findLineEnd(std::size_t from);
    void drop(std::size_t count);

    std::vector<char> bytes_;
    std::size_t begin_ = 0, end_ = 0;  // what is buffered
    std::size_t lineEnd_ = none;       // the LF of the first line
    bool bareLf_ = false, bodyLines_ = false, continued_ = false, bareEnd_ = false;
};

}  // namespace ovx
