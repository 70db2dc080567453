#pragma once
#include <QString>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/result.h"
class QObject;
class QWidget;

// What all windows have in common: texts, message boxes, the way to other programs, and work that takes time.
//
// When the program is to end, `QCoreApplication::exit` ends every window's loop. From then on every box and dialog
// answers at once, as if it had been cancelled: no loop around one may go on after that answer.
namespace ovx {
class MailSystem;

inline QString toQt(std::string_view text) { return QString::fromUtf8(text.data(), qsizetype(text.size())); }
QString withoutAltKey(const QString& label);  // "&Save" is "Save"

// --- Message boxes. Their text is never markup ---
enum class BoxSign { information, question, warning, error };
enum class BoxButtons { ok, okCancel, yesNo, yesNoCancel, retryCancel };
enum class BoxAnswer { yes, no, cancel };  // OK and Retry are yes
BoxAnswer messageBox(QWidget* owner, std::string_view caption, std::string_view text, BoxSign sign, BoxButtons buttons);

void inform(QWidget* owner, std::string_view caption, std::string_view text);
void warn(QWidget* owner, std::string_view caption, std::string_view text);
bool confirm(QWidget* owner, std::string_view caption, std::string_view text, BoxSign sign = BoxSign::warning);
BoxAnswer askSaveChanges(QWidget* owner);  // no: discard them

// The catalogue's text, with the cause or detail of a failure in brackets; of several, a line each.
std::string messageText(MailSystem& system, const Status& failure);
std::string messageText(MailSystem& system, const std::vector<MessageId>& errors);

// --- Other programs ---
void openOnDesktop(std::string_view addressOrNativePath);
void openFile(std::string_view path);        // or folder; as the system writes paths
void openHelpTopic(std::string_view topic);  // "Section#anchor"; empty: the home page

// Runs it on another thread, under a busy cursor. Windows are painted meanwhile; keys and clicks wait.
void runBeside(const std::function<void()>& work);
// Runs it soon, unless the owner has gone by then, but never while a command waits in a dialog or for work beside: for
// what may destroy the page to which the command comes back.
void runBetweenCommands(QObject* owner, const std::function<void()>& action);

void resizeInLines(QWidget& window, int width, int height);  // of text; never beyond the screen

// For buttons that were there before the pages above them.
void putLastInTabOrder(const std::vector<QWidget*>& widgets);

}  // namespace ovx
