#include "platform/wake_up.h"

#include <gtest/gtest.h>

#include <thread>
namespace ovx::platform {
namespace {

TEST(WakeUp, IsSetForWhoeverItWakes) {
    constexpr int rounds = 5000;
    WakeUp there, back;
    const auto take = [](WakeUp& signal) {
        waitForAny({&signal});
        const bool isSet = signal.isSet();
        signal.clear();
        return isSet && !signal.wait({});
    };
    const std::jthread other([&] {
        for (int i = 0; i < rounds; ++i) {
            (void)take(there);
            back.set();
        }
    });
    int wrong = 0;
    for (int i = 0; i < rounds; ++i) {
        there.set();
        wrong += !take(back);
    }
    EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace ovx::platform
