#include "store/mail_state.h"

#include <gtest/gtest.h>

#include "testing/test_folder.h"
namespace ovx {
namespace {

TEST(MessageFileName, ReadsEveryNameWithTwoSeparators) {
    const struct {
        const char* name;
        std::optional<MessageFileName> parsed;
    } cases[] = {
        {"12_17_abc.txt", MessageFileName{12, {17}, "abc"}},
        {"C:\\x_y\\12_17_abc.txt", MessageFileName{12, {17}, "abc"}},
        {"12_17_a.b.c", MessageFileName{12, {17}, "a.b"}},
        {"x_17_abc.txt", MessageFileName{0, {17}, "abc"}},
        {"a_b_c_d.txt", MessageFileName{0, {0}, "d"}},
        {"12_17_.txt", MessageFileName{12, {17}, ""}},
        {"_17_abc.txt", {}},
        {"12_17abc.txt", {}},
        {"", {}},
    };
    for (const auto& c : cases) {
        const auto parsed = MessageFileName::parse(c.name);
        ASSERT_EQ(parsed.has_value(), c.parsed.has_value()) << c.name;
        if (!parsed) continue;
        EXPECT_EQ(parsed->uid, c.parsed->uid) << c.name;
        EXPECT_EQ(parsed->flags, c.parsed->flags) << c.name;
        EXPECT_EQ(parsed->suffix, c.parsed->suffix) << c.name;
    }
}

TEST(MailState, FindsItsFileAfterAFlagChange) {
    const TestFolder folder;
    ASSERT_TRUE(platform::replaceFile(folder / "17_16_s.txt", "text"));
    ASSERT_TRUE(platform::replaceFile(folder / "170_16_s.txt", "another"));
    const auto mail = MailState::fromFile(folder / "17_16_s.txt");
    ASSERT_TRUE(mail);
    EXPECT_EQ(mail->size, 4u);
    ASSERT_TRUE(platform::moveFile(folder / "17_16_s.txt", folder / "17_17_s.txt"));
    EXPECT_EQ(mail->resolvePath(), folder / "17_17_s.txt");
    ASSERT_TRUE(platform::removeFile(folder / "17_17_s.txt"));
    EXPECT_EQ(mail->resolvePath(), folder / "17_16_s.txt");
    EXPECT_FALSE(MailState::fromFile(folder / "12_17_.txt"));
}

}  // namespace
}  // namespace ovx
