#pragma once
#include <string>
#include <string_view>

#include "tools/tool_job.h"
namespace ovx {

class MailSystem;

// Takes over the data of an installation of an earlier major version: copies its folders over this one's, rewrites the
// settings as UTF-8, loads them and adapts them. Accounts and mail that are here stay, and others come to them. Nothing
// is taken back, so all paths are looked at first: a row for each that lies elsewhere, and nothing is done. Only a run
// that came to its end says "Completed.". All edits of accounts must be closed: row ("All", `accountsDirectoryLocked`).
class OVXTransferTool : public ToolJobWithLines<ToolLogLine> {
public:
    explicit OVXTransferTool(MailSystem& system);
    enum class AdminLogin { staysAsItIs, isTheOlderOne };
    Status start(std::string_view sourceFolder, AdminLogin login = AdminLogin::staysAsItIs);

private:
    class Run;
    MailSystem& system_;
};

// The first folder beside the program's own that has the name of an earlier version; empty when there is none. With
// `versionedOnly` the name must tell the version.
std::string findOlderInstallation(bool versionedOnly);

struct SettingsConversionResult {
    bool ok = false;
    unsigned total = 0, changed = 0;  // settings files
    std::string message;              // why it is not ok
};
// Rewrites every settings file in a folder and below it as UTF-8. What users stored is left alone.
SettingsConversionResult convertSettingsFolder(std::string_view root);

}  // namespace ovx
