#include "platform/named_pipe.h"

#include <gmock/gmock.h>

#include "platform/system.h"
namespace ovx::platform {
namespace {
using testing::ElementsAre, testing::IsEmpty;

TEST(NamedPipe, KeepsLinesForAReaderWhoComesLater) {
    const std::string name = "test-" + std::to_string(processId());
    NamedPipe writer(name);
    EXPECT_TRUE(writer.write("first"));
    EXPECT_TRUE(writer.write(""));
    NamedPipe reader(name);
    EXPECT_THAT(reader.read(), ElementsAre("first", ""));
    EXPECT_THAT(reader.read(), IsEmpty());

    int fitting = 0;
    while (writer.write(std::string(1000, 'x'))) ASSERT_LT(++fitting, 10000);  // nobody reads, and it does not wait
    EXPECT_EQ(reader.read().size(), std::size_t(fitting));
    EXPECT_TRUE(writer.write("again"));
    reader.removeName();
}

}  // namespace
}  // namespace ovx::platform
