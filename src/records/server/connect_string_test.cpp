#include "records/server/connect_string.h"

#include <gtest/gtest.h>
namespace ovx {
namespace {

TEST(ConnectString, ShowsNoPasswordAndGetsItBack) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"DSN=mail;UID=ann;PWD=secret", "DSN=mail;UID=ann;PWD=**********"},
        {"pwd = one;; Password={t;w}};o} ;DSN=x", "pwd =**********;; Password=**********;DSN=x"},
        {"Driver={a;PWD=b};PWD=;MYPWD=c", "Driver={a;PWD=b};PWD=;MYPWD=c"},
        {"PWD={never;closed", "PWD=**********"},
    };
    for (const auto& [stored, shown] : cases) {
        EXPECT_EQ(maskConnectString(stored), shown);
        EXPECT_EQ(unmaskConnectString(shown, stored), stored);
    }
}

TEST(ConnectString, TakesWhatAnEditorChanged) {
    EXPECT_EQ(unmaskConnectString("Password=**********;DSN=new", "DSN=old;PWD=secret"), "Password=secret;DSN=new");
    EXPECT_EQ(unmaskConnectString("DSN=old;PWD=other", "DSN=old;PWD=secret"), "DSN=old;PWD=other");
    EXPECT_EQ(unmaskConnectString("DSN=**********;PWD=**********", "DSN=old"), "DSN=**********;PWD=");
}

}  // namespace
}  // namespace ovx
