#pragma once
#include <string>
#include <string_view>

#include "tools/basic_tools.h"
class QWidget;

// The windows of the server's tools. Each function returns when its window has closed and its job has ended.
namespace ovx {
struct MailServerSettings;
struct OutgoingRoute;
struct POP3RetrConnection;

void runBackupTool(QWidget* owner, MailSystem& system);
void runCleanupTool(QWidget* owner, MailSystem& system);
void runUserExportTool(QWidget* owner, MailSystem& system);
void runUserImportTool(QWidget* owner, MailSystem& system);

// These need all edits of accounts to be closed.
void runRestoreTool(QWidget* owner, MailSystem& system);
void runOVXTransferTool(QWidget* owner, MailSystem& system);
enum class ODBCTransfer { fileToODBC, mergeIntoFile, replaceFile };
void runODBCProgress(QWidget* owner, MailSystem& system, const MailServerSettings& settings, ODBCTransfer way);

// Without a help topic they have that of the Tools page. `subject` has an entry a line.
void runBasicTool(QWidget* owner, MailSystem& system, BasicToolMode tool, std::string_view subject,
                  std::string_view expected = {}, std::string helpTopic = {});
void runDiagnostics(QWidget* owner, MailSystem& system);
// These two have the help of their owner's window.
void runRouteTest(QWidget* owner, MailSystem& system, const OutgoingRoute& route);
void runRetrievalTest(QWidget* owner, MailSystem& system, const POP3RetrConnection& connection);

void showLoggedInUsers(QWidget* owner, MailSystem& system);
void showBlockedAntiHammeringIPs(QWidget* owner, MailSystem& system);

}  // namespace ovx
