#include "platform/letters.h"

#include <gtest/gtest.h>
namespace ovx::platform {
namespace {

TEST(Letters, AreTheSameInAnyCaseOfAnyAlphabet) {
    EXPECT_EQ(foldCase("ÜBERSICHT Brötchen"), "übersicht brötchen");
    EXPECT_EQ(foldCase("ПРИВЕТ ΟΔΌΣ"), foldCase("привет οδός"));
    EXPECT_EQ(foldCase("\xDC-\xC3 日本\xF0\x9F\x98\xC0\x80"), "\xDC-\xC3 日本\xF0\x9F\x98\xC0\x80");
    EXPECT_TRUE(containsInAnyCase("FİYAT TEKLİFİ", "fiyat"));
    EXPECT_FALSE(containsInAnyCase("any", ""));
}

}  // namespace
}  // namespace ovx::platform
