#include "server/service_control.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/files.h"
#include "testing/test_folder.h"
#include "testing/test_waiting.h"
namespace ovx {
namespace {

TEST(ServiceControl, TellsTheHelperWhatToStartAndWhatToWaitFor) {
    TestFolder folder;
    const auto former = std::filesystem::current_path();
    std::filesystem::current_path(platform::nativePath(folder.path()));
    (void)platform::replaceFile("loader", "");
    EXPECT_FALSE(switchToApplication("loader", "sync", true));  // there is no helper

    (void)platform::replaceFile("svcflip", "#!/bin/sh\necho \"$1\" > part && mv part order\n");
    std::filesystem::permissions("svcflip", std::filesystem::perms::owner_all);
    EXPECT_FALSE(switchToApplication("missing", "sync", true));
    EXPECT_FALSE(switchToService("NOT_INSTALLED", "sync"));
    EXPECT_TRUE(switchToApplication("loader", "sync", true));
    waitUntil([] { return platform::fileExists("order"); });
    EXPECT_EQ(platform::readFile("order"), "@loader@sync@toapplicationhide\n");
    std::filesystem::current_path(former);
}

}  // namespace
}  // namespace ovx
