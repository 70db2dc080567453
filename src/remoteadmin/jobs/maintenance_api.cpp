#include "accounts/odbc/odbc_access.h"
#include "core/text/strings.h"
#include "remoteadmin/jobs/job_start.h"
#include "remoteadmin/settings/settings_endpoint.h"
#include "server/mail_system.h"
#include "tools/cleanup_tool.h"
#include "tools/odbc_transfer_tool.h"
#include "tools/transfer_tool.h"
namespace ovx {
namespace {

constexpr auto maintenanceSlot = &RASessionState::toolsSlot;
constexpr JobKind scanning{maintenanceSlot, "cleanup-scan", "Cleanup Scan", "errorCleanupScanFailed", "Scanning..."};
constexpr JobKind deleting{maintenanceSlot, "cleanup-delete", "Cleanup Delete", "errorCleanupDeleteFailed",
                           "Deleting..."};
constexpr JobKind importing{.slot = maintenanceSlot,
                            .name = "ovx-transfer",
                            .logAction = "OVX2 Transfer",
                            .error = "errorOVXTransferFailed",
                            .keepsSession = true};
constexpr JobKind converting{.slot = maintenanceSlot,
                             .name = "odbc-transfer",
                             .logAction = "ODBC Transfer",
                             .error = "errorODBCTransferFailed",
                             .firstAction = "Converting...",
                             .keepsSession = true};
constexpr std::string_view completed = "Completed.";

// --- Cleanup ---

void fillScanStatus(const AccountToolCleanup& tool, JobStatusRecord& status) {
    status.scannedDirs = tool.getScannedDirCount();
    if (status.running) {
        status.action = "Scanning... (" + uintToString(*status.scannedDirs) + " directories scanned, " +
                        uintToString(tool.getFoundDirCount() + tool.getFoundFileCount()) + " items found)";
        return;
    }
    status.action = completed;
    for (const CleanupEntry& dir : tool.getDirEntries()) status.lines.push_back(dir.path);
    for (const CleanupEntry& file : tool.getFileEntries()) status.lines.push_back(file.path);
}

auto deleteStatusFor(std::size_t dirs, std::size_t files) {
    return [=](const AccountToolCleanup& tool, JobStatusRecord& status) {
        if (status.running) {
            status.action = "Deleting... (" + uintToString(tool.getDeletedDirCount()) + " of " + uintToString(dirs) +
                            " directories, " + uintToString(tool.getDeletedFileCount()) + " of " + uintToString(files) +
                            " files)";
            return;
        }
        status.action = completed;
        for (const CleanupEntry& dir : tool.getDirEntries())
            status.failures.push_back({dir.path, "Could not delete directory"});
        for (const CleanupEntry& file : tool.getFileEntries())
            status.failures.push_back({file.path, "Could not delete file"});
    };
}

std::vector<std::string> postedPaths(RAApi& api, std::string_view field) {
    return splitString(stripCarriageReturns(api.form().getField(field)), '\n');
}

// --- The database ---

// clang-format off
constexpr ErrorKey odbcErrors[] = {
    {MessageId::accountDirectoryNotSpecified, "errorOdbcInvalidDir"},
    {MessageId::invalidODBCConnectString,     "errorOdbcInvalidConnectStr"},
    {MessageId::invalidODBCTable,             "errorOdbcInvalidTable"},
    {MessageId::invalidODBCDomainColumn,      "errorOdbcInvalidColumnDomain"},
    {MessageId::invalidODBCUserColumn,        "errorOdbcInvalidColumnUser"},
    {MessageId::invalidODBCPasswordColumn,    "errorOdbcInvalidColumnPass"},
    {MessageId::invalidODBCDirectoryColumn,   "errorOdbcInvalidColumnDir"},
    {MessageId::invalidODBCGroupColumn,       "errorOdbcInvalidColumnInGroup"},
    {MessageId::invalidODBCEnabledColumn,     "errorOdbcInvalidColumnEnabled"},
};
// clang-format on

// The general settings with what the form says about the database; nothing of it is saved.
MailServerSettings postedDatabase(RAApi& api) {
    auto settings = getCurrentSettings<MailServerSettings>(api);
    (void)fieldsFromForm(api.form(), settings, odbcFields);
    return settings;
}

BaseVM askDatabase(RAApi& api, std::string_view action, std::string_view otherError,
                   std::string (*ask)(const MailServerSettings&)) {
    const MailServerSettings settings = postedDatabase(api);
    const Status valid = settings.validateOdbc();
    const std::string error = valid ? ask(settings) : std::string(errorKeyOf(valid.error(), odbcErrors, otherError));
    api.log().logResult(action, {}, error.empty());
    return makeTestResponse(error);
}

auto transferStatusOf(const MailServer& server) {
    return [&server](const AccountToolIniToODBC& tool, JobStatusRecord& status) {
        status.action = status.running ? converting.firstAction : completed;
        status.progress = {tool.getTotalCount(), tool.getDoneCount(), tool.getFailedCount()};
        status.lines = tool.getChanges();
        if (const Status result = tool.getResult(); !result)
            status.failures.push_back({"ODBC Database", withCause(server.getMessage(result.error()), result.cause())});
    };
}

}  // namespace

BaseVM postConfigurationReport(RAApi& api) {
    return api.handOutFile("Configuration Report", "errorConfigurationReportFailed",
                           [&](std::string_view file) { return api.system().writeSetupReport(file); });
}

BaseVM postCleanupScan(RAApi& api) {
    return startTool<AccountToolCleanup>(api, scanning, {}, fillScanStatus, [](auto& tool) -> Status {
        std::vector<MessageId> errors;
        if (tool.startScan(false, errors)) return {};
        return errors.empty() ? MessageId::anErrorOccurred : errors.front();
    });
}

BaseVM postCleanupDelete(RAApi& api) {
    const auto dirs = postedPaths(api, "dirs"), files = postedPaths(api, "files");
    if (dirs.empty() && files.empty()) return refuseJob(deleting);
    const auto details = StartDetails::ofSuccessAlone(uintToString(dirs.size() + files.size()) + " items");
    return startTool<AccountToolCleanup>(api, deleting, details, deleteStatusFor(dirs.size(), files.size()),
                                         [&](auto& tool) {
                                             for (const std::string& dir : dirs) tool.addDirEntry(dir);
                                             for (const std::string& file : files) tool.addFileEntry(file);
                                             return tool.startDelete();
                                         });
}

BaseVM postOVXTransfer(RAApi& api) {
    const std::string path = api.form().getField("path");
    if (path.empty()) return makeErrorResponse("errorOVXTransferInvalidPath");
    if (!platform::folderExists(path)) return makeErrorResponse("errorOVXTransferDirNotFound");
    const auto fill = [&server = api.server()](const OVXTransferTool& tool, JobStatusRecord& status) {
        addFailureRows(server, tool.getLines(), status);
    };
    using Login = OVXTransferTool::AdminLogin;
    const Login login = api.form().isFieldTrue("useOlderLogin") ? Login::isTheOlderOne : Login::staysAsItIs;
    return startTool<OVXTransferTool>(api, importing, path, fill, [&](auto& tool) { return tool.start(path, login); });
}

BaseVM postODBCTransfer(RAApi& api) {
    const bool toFile = api.form().getField("direction") == "to-file";
    const std::string details = toFile ? "ODBC to file system" : "File system to ODBC";
    const MailServerSettings settings = postedDatabase(api);
    if (const Status valid = settings.validateOdbc(); !valid) return refuseJob(api, converting, details, valid);

    BaseVM reply =
        startTool<AccountToolIniToODBC>(api, converting, details, transferStatusOf(api.server()), [&](auto& tool) {
            return toFile ? tool.startODBCToIni(settings, api.form().isFieldTrue("merge"))
                          : tool.startIniToODBC(settings);
        });
    if (reply.errors.empty()) reply.data["progress"] = JobStatusRecord::Progress().toJson();
    return reply;
}

BaseVM postODBCTestDatabase(RAApi& api) {
    return askDatabase(api, "Test ODBC Database", "errorText", testODBCDatabase);
}
BaseVM postODBCCreateTables(RAApi& api) {
    return askDatabase(api, "Create ODBC Database Table", "createErrorText", createODBCUserTable);
}

}  // namespace ovx
