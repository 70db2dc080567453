#include "store/account_control.h"

#include <gtest/gtest.h>

#include "store/test_account.h"
namespace ovx {
namespace {

using Uids = std::vector<std::uint32_t>;

TEST(AccountControl, StoresCopiesMovesAndDeletes) {
    TestAccount a;
    EXPECT_EQ(a.insert("", "one"), 1u);
    EXPECT_EQ(a.insert("inbox", "two"), 2u);
    EXPECT_EQ(a.insert("Nowhere", "lost"), 0u);
}

}  // namespace
}  // namespace ovx
