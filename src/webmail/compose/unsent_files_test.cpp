#include "webmail/compose/unsent_files.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {
namespace {

using namespace std::chrono_literals;

TEST(UnsentFiles, AMailThatWasLeftAloneMakesRoomForAnother) {
    platform::ClockShift clock(0s);
    UnsentFiles all(100);
    const std::string film = *platform::makeTemporaryFile(testing::TempDir(), "film");
    const auto mailOf = [&](const char* user) {
        return std::make_shared<UnsentFiles::OfMail>(all, SharedPlaces::Holder{user});
    };
    const auto anns = mailOf("ann"), bobs = mailOf("bob");
    auto isAtWork = anns->use();
    const auto place = anns->add(film, 80);
    ASSERT_NE(place, nullptr);
    EXPECT_EQ(bobs->add("plan", 30), nullptr);
    isAtWork.reset();
    clock.advance(2s);
    EXPECT_NE(bobs->add("plan", 30), nullptr);
    EXPECT_TRUE(platform::fileIsAbsent(film));
}

}  // namespace
}  // namespace ovx
