/*
 * Feeds bytes into the buffer and compares the lines that come out: for a stream cut in different
 * places, lines that are too long, a full buffer and changes of mode. `feed` writes through `room`
 * and `received` as a connection does, and `lines` takes out all that is ready, with a "+" after
 * each piece whose line goes on.
 */
#include "net/line_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>
namespace ovx {
namespace {
constexpr std::size_t most = 1000;

void feed(LineBuffer& buffer, std::string_view bytes) {
    while (!bytes.empty()) {
        const auto room = buffer.room();
        // A full buffer would otherwise make this loop run forever with a count of 0.
        ASSERT_FALSE(room.empty());
        const std::size_t count = std::min(room.size(), bytes.size());
        std::copy_n(bytes.data(), count, room.data());
        buffer.received(count);
        bytes.remove_prefix(count);
    }
}
std::vector<std::string> lines(LineBuffer& buffer, std::size_t longest = most) {
    std::vector<std::string> out;
    for (std::string line; buffer.extractLine(line, longest);)
        out.push_back(line + (buffer.isLineContinued() ? "+" : ""));
    return out;
}
using Lines = std::vector<std::string>;

TEST(LineBuffer, CutsLinesHoweverTheBytesArrive) {
    const std::string_view stream = "a\nb\r\n\r\nc\r\r\nrest";
    for (const bool bareLf : {false, true}) {
        // Just the CR right before the LF belongs to the line end, so "c" keeps its first one.
        // Without bare line ends the LF after "a" is part of the text.
        const Lines expected = bareLf ? Lines{"a", "b", "", "c\r"} : Lines{"a\nb", "", "c\r"};
        for (std::size_t step = 1; step <= stream.size(); ++step) {
            LineBuffer buffer;
            buffer.setBareLfLineEnds(bareLf);
            Lines got;
            for (std::size_t at = 0; at < stream.size(); at += step) {
                feed(buffer, stream.substr(at, step));
                for (auto& line : lines(buffer)) got.push_back(line);
            }
            EXPECT_EQ(got, expected) << "in steps of " << step;
            // "rest" has no line end yet and stays in the buffer.
            EXPECT_EQ(buffer.size(), 4u);
        }
    }
}

TEST(LineBuffer, ACommandLosesWhatIsTooMuchAndABodyNothing) {
    LineBuffer buffer;
    feed(buffer, "abcdef\r\nabc\r\n" + std::string("x\0y", 3) + "\r\n");
    EXPECT_EQ(lines(buffer, 3), (Lines{"abc", "abc", "x"}));

    buffer.setBodyLines(true);
    feed(buffer, "abcdefg\r\nabc\r\n" + std::string("x\0y", 3) + "\r\nabc\r");
    // Seven letters come as 3 + 3 + 1, and the last piece carries no "+". The final "abc" with its
    // CR is held back, since its LF may follow.
    EXPECT_EQ(lines(buffer, 3), (Lines{"abc+", "def+", "g", "abc", std::string("x\0y", 3)}));
    feed(buffer, "\nabcd");  // the CR did belong to the line end
    EXPECT_EQ(lines(buffer, 3), (Lines{"abc", "abc+"}));
}

TEST(LineBuffer, TakesNoMoreThanItHoldsAndLosesNothingOfABurst) {
    LineBuffer buffer;
    // With CR LF a line takes 1024 bytes, so 100 of them fill the 102400 exactly.
    const std::string line(1022, 'x');
    while (buffer.size() < LineBuffer::fullSize) feed(buffer, line + "\r\n");
    EXPECT_TRUE(buffer.room().empty());
    EXPECT_EQ(lines(buffer, 2000), Lines(100, line));

    feed(buffer, std::string(LineBuffer::fullSize, 'y'));  // no end in sight: the whole of it is one line
    EXPECT_EQ(lines(buffer, 200000), Lines{std::string(LineBuffer::fullSize, 'y') + "+"});

    // The CR is the last byte that fits. Nothing comes out yet, and `room` still offers one byte
    // for the LF.
    feed(buffer, std::string(LineBuffer::fullSize - 1, 'z') + "\r");
    EXPECT_EQ(lines(buffer, 200000), Lines{});
    feed(buffer, "\n");
    EXPECT_EQ(lines(buffer, 200000), Lines{std::string(LineBuffer::fullSize - 1, 'z')});
}

TEST(LineBuffer, RawBytesAndModesLeaveTheRestInLines) {
    LineBuffer buffer;
    feed(buffer, "12345next\r\nx\ny\r\n");
    std::array<char, 5> raw;
    EXPECT_EQ(buffer.takeBytes(raw), 5u);
    EXPECT_EQ(std::string(raw.data(), 5), "12345");
    std::string line;
    ASSERT_TRUE(buffer.extractLine(line, most));
    EXPECT_EQ(line, "next");
    // The change must find the line end after "x", which was buffered while a bare LF did not
    // count.
    buffer.setBareLfLineEnds(true);
    EXPECT_EQ(lines(buffer), (Lines{"x", "y"}));

    buffer.setBareLfLineEnds(false);
    feed(buffer, "a\r\nb\r\n");
    EXPECT_EQ(buffer.takeBytes(std::span(raw).first(2)), 2u);  // the CR goes, its LF alone ends nothing
    EXPECT_EQ(lines(buffer), Lines{"\nb"});
}
}  // namespace
}  // namespace ovx
