#pragma once
#include <deque>
#include <optional>
#include <string>
#include <string_view>
namespace ovx {

// Breaks text into lines: at the last blank before the wrap column, or hard at the cut column, never inside a UTF-8
// character. Text is fed in pieces; finished lines are taken out one at a time, without their line ends.
class WordWrapping {
public:
    WordWrapping(std::size_t wrapColumn, std::size_t cutColumn);  // 2048 at the most
    void addText(std::string_view text);
    std::optional<std::string> getLine(bool flush);  // with `flush`, the unfinished last line too
    void finishLine();

private:
    void addByte(char c);
    void breakLine(std::size_t length, std::size_t dropped);

    const std::size_t wrapColumn_, cutColumn_;
    std::deque<std::string> lines_;
    std::string line_;
    std::size_t lastBlank_ = 0;  // none when 0: a line is not broken at its very start
};

}  // namespace ovx
