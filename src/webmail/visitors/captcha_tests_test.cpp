#include "webmail/visitors/captcha_tests.h"

#include <gmock/gmock.h>

#include "core/text/strings.h"
#include "platform/clock.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {

using namespace std::chrono_literals;
constexpr int most = CaptchaTests::maxPerAddress;

// Its pictures are the codes in plain text.
struct CaptchaTestsTest : testing::Test {
    std::uint32_t create(std::string_view address = "10.0.0.1") {
        return captchas.createCaptcha(IPAddress(address), "").id;
    }
    std::string look(std::uint32_t id) {
        return platform::readFile(captchas.getImagePath(id).value_or("")).value_or("");
    }

    TestFolder folder;
    CaptchaTests captchas{
        folder.path(), [](std::string_view code, std::string_view, std::string_view file) {
            return std::string_view(platform::File(file, platform::File::Open::createNew).write(code) ? "" : "full");
        }};
};

TEST_F(CaptchaTestsTest, EachIsGoodForOneTryWithinFiveMinutes) {
    const std::uint32_t right = create(), wrong = create(), late = create();
    const std::string rightCode = look(right), wrongCode = look(wrong), lateCode = look(late);
    EXPECT_THAT(rightCode, testing::MatchesRegex("[3-9A-HJKMNP-Y]{6}"));
    platform::ClockShift later(200s);
    EXPECT_TRUE(captchas.verify(right, toLowerCase(rightCode)));
    EXPECT_FALSE(captchas.verify(right, rightCode));
    EXPECT_FALSE(captchas.verify(wrong, ""));
    EXPECT_FALSE(captchas.verify(wrong, wrongCode));
    later.advance(101s);
    EXPECT_FALSE(captchas.verify(late, lateCode));
    EXPECT_THAT(*platform::listNames(folder.path()), testing::IsEmpty());
}

TEST_F(CaptchaTestsTest, AreNotCountedForAnAddressThatManyShare) {
    const std::uint32_t first = captchas.createCaptcha(std::nullopt, "").id;
    const platform::ClockShift later(20s);
    for (int i = 0; i < most; ++i) ASSERT_NE(captchas.createCaptcha(std::nullopt, "").id, 0u);
    EXPECT_TRUE(captchas.verify(first, look(first)));
}

TEST_F(CaptchaTestsTest, NobodyTakesThemAll) {
    for (int i = 0; i < most; ++i) ASSERT_NE(create(), 0u);
    EXPECT_EQ(captchas.createCaptcha(IPAddress("10.0.0.1"), "").errorText,
              "Unable to generate another captcha image for your IP.");
    {
        const UnreachableFolder away(folder.path());
        EXPECT_EQ(create("10.0.0.2"), 0u) << "and it gives its place back";
    }
    for (int i = 0; i < 1000 - most; ++i)
        ASSERT_NE(create("2001:db8:" + intToString(i / most) + ":" + intToString(i % most) + "::1"), 0u);
    EXPECT_EQ(create("2001:db8:1:ff::1"), 0u) << "a home is one address";
    const platform::ClockShift later(1min);  // the log is told once in that time
    const CaptchaTests::Made another = captchas.createCaptcha(IPAddress("10.0.0.2"), "");
    EXPECT_NE(another.id, 0u);
    EXPECT_THAT(another.news, testing::HasSubstr("Too many at once: 1 gave way"));
    EXPECT_EQ(platform::listNames(folder.path())->size(), 1000u);
}

TEST_F(CaptchaTestsTest, WhoeverAsksInAnothersNameLocksHimOutForMoments) {
    const std::uint32_t first = create();
    platform::ClockShift later(1s);
    for (int i = 1; i < most; ++i) create();
    ASSERT_EQ(create(), 0u);
    later.advance(10s);
    EXPECT_NE(create(), 0u);
    EXPECT_EQ(captchas.getImagePath(first), std::nullopt);
}

TEST_F(CaptchaTestsTest, APictureNeedsABackground) {
    EXPECT_EQ(drawCaptcha("ABC", folder.path(), folder / "out"), "Unable to find any background images.");
    ASSERT_TRUE(platform::replaceFile(folder / "broken.JPG", ""));
    EXPECT_EQ(drawCaptcha("ABC", folder.path(), folder / "out"), "Unable to load background.");
}

}  // namespace
}  // namespace ovx
