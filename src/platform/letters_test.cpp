#include "platform/letters.h"

#include <gtest/gtest.h>
namespace ovx::platform {
namespace {

TEST(Letters, AreTheSameInAnyCaseOfAnyAlphabet) {
    EXPECT_EQ(foldCase("ÜBERSICHT Brötchen"), "übersicht brötchen");
    EXPECT_EQ(foldCase("ПРИВЕТ ΟΔΌΣ"), foldCase("привет οδός"));
    EXPECT_EQ(foldCase("\xDC-\xC3 日本\xF0\x9F\x98"), "\xDC-\xC3 日本\xF0\x9F\x98");
}

}  // namespace
}  // namespace ovx::platform
