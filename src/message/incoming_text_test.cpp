#include "message/incoming_text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "net/line_buffer.h"
#include "testing/message/test_emails.h"
namespace ovx {
namespace {

// How much of the bytes it takes for the message, when they come in two pieces.
std::size_t findEnd(std::string_view bytes, std::size_t cut, bool bareLFEnds) {
    const EmailPtr mail = createEmail(false, IPAddress("10.0.0.1"));
    IncomingText text(*mail, 100);
    LineBuffer buffer;
    buffer.setBodyLines(true);
    buffer.setBareLfLineEnds(bareLFEnds);
    std::size_t fed = 0;
    for (const std::string_view piece : {bytes.substr(0, cut), bytes.substr(cut)}) {
        std::ranges::copy(piece, buffer.room().begin());
        buffer.received(piece.size());
        fed += piece.size();
        for (std::string line; buffer.extractLine(line, 1000);) {
            const IncomingText::Line next{line, false, buffer.hasBareLfEnd()};
            if (text.isEnd(next)) return fed - buffer.size();
            EXPECT_TRUE(text.add(next));
        }
    }
    return bytes.npos;
}

// Whatever else counted as the end, what follows it would pass for commands.
TEST(IncomingText, EndsAtADotBetweenTwoWholeLineEndsAlone) {
    const TestEmails emails;
    constexpr std::size_t length = 5;
    for (std::size_t number = 0; number < std::size_t(std::pow(5, length)); ++number) {
        std::string bytes;
        for (std::size_t rest = number; bytes.size() < length; rest /= 5) bytes += " x.\r\n"[rest % 5];
        const std::size_t dot = ("\r\n" + bytes).find("\r\n.\r\n");
        const std::size_t end = dot == bytes.npos ? dot : dot + 3;
        for (std::size_t cut = 0; cut < length; ++cut)
            for (const bool bareLFEnds : {false, true})
                EXPECT_EQ(findEnd(bytes, cut, bareLFEnds), end) << testing::PrintToString(bytes) << cut << bareLFEnds;
    }
}

}  // namespace
}  // namespace ovx
