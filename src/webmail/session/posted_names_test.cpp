#include "webmail/session/posted_names.h"

#include <gmock/gmock.h>

#include <algorithm>
namespace ovx {
namespace {

TEST(PostedNames, MayHoldCommas) {
    const std::vector<std::string_view> there{"Smith", "Smith, John", "a", "b", "a,b", "c,d,e"};
    const std::pair<std::string_view, std::vector<std::string>> cases[] = {
        {"Smith, John", {"Smith, John"}},
        {"Smith, Ann,Smith,,none,", {"Smith, Ann", "Smith", "none"}},
        {"a,b,a,c,d,e", {"a,b", "a", "c,d,e"}},
        {"a,b\r\nc\n", {"a,b", "c"}},
        {"a\nb\n", {"a", "b"}},
        {"", {}},
    };
    for (const auto& [posted, names] : cases)
        EXPECT_EQ(postedNames(posted, [&](auto name) { return std::ranges::count(there, name) > 0; }), names) << posted;
}

}  // namespace
}  // namespace ovx
