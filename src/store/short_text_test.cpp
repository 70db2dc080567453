#include "store/short_text.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {

TEST(ShortText, HoldsWhatFitsAndRefusesTheRest) {
    const std::string letters = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-";
    for (std::size_t from = 0; from < letters.size(); ++from)
        for (const std::size_t size : {0, 1, 2, 3, 5, 31, 32}) {
            const std::string text = letters.substr(from, size);
            const auto packed = ShortText::pack(text);
            ASSERT_TRUE(packed) << text;
            EXPECT_EQ(packed->text(), text);
            EXPECT_EQ(packed->isEmpty(), text.empty());
        }
    for (const std::string_view text : {"a.b", "a b", "\xC3\xA9", "123456789012345678901234567890123"})
        EXPECT_FALSE(ShortText::pack(text)) << text;
}

}  // namespace
}  // namespace ovx
