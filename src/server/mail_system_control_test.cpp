#include "server/mail_system_control.h"

#include <gmock/gmock.h>

#include <thread>

using namespace ovx;
using ::testing::ElementsAre;

TEST(MailSystemControl, HandsOutRequestsInOrderAndTellsTheirOutcome) {
    MailSystemControl control;
    const int first = control.post(), second = control.post();
    EXPECT_TRUE(control.posted().wait(std::chrono::milliseconds(0)));
    EXPECT_EQ(control.takeNext(), first);

    platform::WakeUp stop;
    std::thread engine([&] { control.complete(first, {false, {MessageId::pop3PortNotOpened}}); });
    const auto outcome = control.fetchResult(first, stop);
    engine.join();
    ASSERT_TRUE(outcome);
    EXPECT_FALSE(outcome->succeeded);
    EXPECT_THAT(outcome->errors, ElementsAre(MessageId::pop3PortNotOpened));

    stop.set();  // the asking service is closed first: nobody waits for the second
    EXPECT_FALSE(control.fetchResult(second, stop));
    EXPECT_EQ(control.takeNext(), second);
    control.complete(second, {});
    EXPECT_FALSE(control.takeNext());
}
