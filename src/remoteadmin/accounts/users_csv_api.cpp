// Users from and to CSV files. The request waits for the tool, as long as its connection lasts.
#include "core/text/strings.h"
#include "remoteadmin/accounts/posted_csv.h"
#include "remoteadmin/accounts/registry_edit.h"
#include "remoteadmin/fields.h"
#include "server/mail_server.h"
#include "tools/user_csv_tool.h"
namespace ovx {
namespace {
constexpr std::string_view importingUsers = "Import Users CSV", userImportFailed = "errorImportUsersCSVFailed",
                           exportingUsers = "Export Users CSV", userExportFailed = "errorExportUsersCSVFailed",
                           stopped = "the connection was closed";

// clang-format off
void exportFields(Fields& field, UserCSVExportSettings& s) {
    field("useDomain",         s.useDomain);
    field("domainField",       s.domainField);
    field("useGroup",          s.useGroup);
    field("groupField",        s.groupField);
    field("useUser",           s.useUser);
    field("userField",         s.userField);
    field("usePassword",       s.usePassword);
    field("passwordField",     s.passwordField);
    field("useEmailAddress",   s.useEmailAddress);
    field("emailAddressField", s.emailAddressField);
    field("useDir",            s.useDir);
    field("dirField",          s.dirField);
    field("useEnabled",        s.useEnabled);
    field("enabledField",      s.enabledField);
    field("enabledTrue",       s.enabledTrue);
    field("enabledFalse",      s.enabledFalse);
}
// clang-format on

bool isQueryTrue(const RAApi& api, std::string_view name) { return PostedValue(api.query(name)).flag(); }

// It stands in the query, since the body is the file.
UserCSVImportSettings readMapping(const RAApi& api) {
    return {.indexes = isQueryTrue(api, "indexes"),
            .useEnabled = isQueryTrue(api, "useEnabled"),
            .enabledField = api.query("enabledField"),
            .enabledTrue = api.query("enabledTrue"),
            .enabledFalse = api.query("enabledFalse"),
            .enabledSet = isQueryTrue(api, "enabledSet"),
            .useDomain = isQueryTrue(api, "useDomain"),
            .domainField = api.query("domainField"),
            .domainSet = api.query("domainSet"),
            .userField = api.query("userField"),
            .passField = api.query("passField"),
            .useGroup = isQueryTrue(api, "useGroup"),
            .groupField = api.query("groupField"),
            .groupSet = api.query("groupSet"),
            .useDir = isQueryTrue(api, "useDir"),
            .dirField = api.query("dirField")};
}

// False when the connection is told to stop first. Either way the run is over: it stops between two users.
bool runsToItsEnd(ToolJob& tool, const RAApi& api) {
    platform::waitForAny({&tool.ended(), &api.stopSignal()});
    if (!tool.isRunning()) return true;
    tool.requestStop();
    platform::waitForAny({&tool.ended()});
    return false;
}

BaseVM proposeMapping(RAApi& api, const PostedCsv& csv) {
    const UserCSVImportSettings guess = guessUserCsvMapping(*csv.file());
    api.log().logResult(importingUsers, csv.name() + " (parse)", true);
    return makeResponse({{"stage", int(chooseColumns)},
                         {"filename", csv.name()},
                         {"isIndexes", guess.indexes},
                         {"columns", csv.listColumns(guess.indexes)},
                         {"map", JsonValue::Object{{"userColumn", guess.userField},
                                                   {"passwordColumn", guess.passField},
                                                   {"domainColumn", guess.domainField},
                                                   {"groupColumn", guess.groupField},
                                                   {"enabledColumn", guess.enabledField},
                                                   {"dirColumn", guess.dirField}}}});
}

BaseVM reportImport(RAApi& api, const std::string& name, const ImportUserCSVTool& tool) {
    const unsigned imported = tool.getImportedCount(), skipped = tool.getSkippedCount(), failed = tool.getFailedCount();
    JsonValue errors;
    for (const ToolLogLine& line : tool.getLines())
        errors.append(line.text + ": " + withCause(api.server().getMessage(line.code), line.cause));
    api.log().logResult(importingUsers,
                        name + " (" + uintToString(imported) + " imported, " + uintToString(failed) + " failed)", true);
    return makeResponse({{"stage", int(rowsTaken)},
                         {"filename", name},
                         {"isIndexes", false},
                         {"imported", imported},
                         {"skipped", skipped},
                         {"failed", failed},
                         {"total", imported + skipped + failed},
                         {"errors", errors}});
}

BaseVM importUsers(RAApi& api, const PostedCsv& csv) {
    const std::string& name = csv.name();
    const auto fail = [&](std::string_view cause) {
        api.log().logResult(importingUsers, withCause(name, cause), false);
        return makeErrorResponse(userImportFailed);
    };
    const UserCSVImportSettings mapping = readMapping(api);
    if (!mapping.isValid()) return fail({});

    RegistryEdit edit(api, RegistryEdit::Length::lasting);
    if (!edit.begin(importingUsers, name)) return makeErrorResponse(userImportFailed);
    auto tool = makePoolJob<ImportUserCSVTool>(api.system());
    const Status started = tool->startImport(edit.session(), csv.file(), mapping, isQueryTrue(api, "updateExisting"));
    if (!started) return edit.refuse(importingUsers, name, started, userImportFailed);
    if (!runsToItsEnd(*tool, api)) return fail(stopped);
    return edit.end(importingUsers, name) ? reportImport(api, name, *tool) : makeErrorResponse(userImportFailed);
}

}  // namespace

BaseVM postImportUsersCSV(RAApi& api) {
    PostedCsv csv(api);
    const bool isUploaded = api.form().body().getKind() == HTTPBodyKind::multipart;
    if (isUploaded ? !csv.openUpload().empty() : !csv.openOnServer(api.query("path")))
        return makeErrorResponse(userImportFailed);
    if (csv.file()->isUtf16()) return makeErrorResponse("errorImportUsersCSVUtf16");
    return isCommitPhase(api) ? importUsers(api, csv) : proposeMapping(api, csv);
}

BaseVM postExportUsersCSV(RAApi& api) {
    const std::string path = api.form().getField("path");
    const auto fail = [&](std::string_view cause) {
        api.log().logResult(exportingUsers, withCause(path, cause), false);
        return makeErrorResponse(userExportFailed);
    };
    UserCSVExportSettings columns;
    (void)fieldsFromForm(api.form(), columns, exportFields, Absent::clears);
    if (path.empty() || path != controlCharactersToBlanks(path) || !columns.isValid()) return fail({});

    auto tool = makePoolJob<ImportUserCSVTool>(api.system());
    if (const Status started = tool->startExport(path, columns); !started) {
        api.log().logError(exportingUsers, path, started);
        return makeErrorResponse(userExportFailed);
    }
    if (!runsToItsEnd(*tool, api)) return fail(stopped);
    if (tool->getLineCount() > 0) return fail(tool->getLine(0).cause);
    using enum HandedFiles::Life;
    api.session().files.add(api.path(), path, liesInTempFolder(path) ? session : lasting);
    api.log().logResult(exportingUsers, path, true);
    return makeResponseOf("filePath", path);
}

}  // namespace ovx
