#pragma once
#include "records/server/mail_server_settings.h"
#include "testing/test_folder.h"
namespace ovx {

// For tests: a database of their own for a table of users.
class TestDatabase {
public:
    void describeIn(MailServerSettings& settings) const {
        settings.odbcConnectString = "Driver=SQLite3;Database=" + platform::nativePath(folder_ / "users.db");
        if (settings.accountPath.empty()) settings.accountPath = FolderPath(folder_.path());
    }

private:
    TestFolder folder_;
};

}  // namespace ovx
