/*
 * Holds what the windows share: message boxes, error texts, opening things on the desktop, waiting
 * for work, and layout help. The box functions go through one class, which cleans the text and
 * reduces the pressed button to yes, no or cancel. Slow work runs in a thread of its own while a
 * local event loop keeps the windows painted. Actions that must not run inside the current event
 * handler are put off until control is back in the event loop.
 */
#include "gui/windows.h"

#include <QApplication>
#include <QMessageBox>
#include <QPushButton>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QScreen>
#include <QSocketNotifier>
#include <future>

#include "core/jobs/program_runner.h"
#include "platform/native_paths.h"
#include "server/mail_system.h"
namespace ovx {
namespace {

// Maps buttons to answers by their role rather than by their name, so boxes with standard buttons
// and with their own share `ask`.
class MessageBox : public QMessageBox {
public:
    MessageBox(QWidget* owner, std::string_view caption, std::string_view text, BoxSign sign) : QMessageBox(owner) {
        setWindowTitle(toQt(caption));
        // Texts can contain file content or names such as <Default>, which Qt might otherwise take
        // for markup.
        setTextFormat(Qt::PlainText);
        setText(toQt(text).remove('\r').replace(":\t", ": ").trimmed());  // a label's tab stops make no column
        // Indexed by the value of `BoxSign`, so the entries must keep its order, and a new sign
        // needs an entry here.
        constexpr Icon icons[] = {Information, Question, Warning, Critical};
        setIcon(icons[int(sign)]);
    }
    BoxAnswer ask() {
        exec();
        // With no button pressed the answer is cancel. OK, Retry and Save have the accepting role
        // and give yes; No and Discard give no.
        const ButtonRole role = clickedButton() ? buttonRole(clickedButton()) : RejectRole;
        if (role == AcceptRole || role == YesRole) return BoxAnswer::yes;
        return role == RejectRole ? BoxAnswer::cancel : BoxAnswer::no;
    }
};

QMessageBox::StandardButtons standardButtons(BoxButtons buttons) {
    switch (buttons) {
        case BoxButtons::okCancel: return QMessageBox::Ok | QMessageBox::Cancel;
        case BoxButtons::yesNo: return QMessageBox::Yes | QMessageBox::No;
        case BoxButtons::yesNoCancel: return QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel;
        case BoxButtons::retryCancel: return QMessageBox::Retry | QMessageBox::Cancel;
        // Also serves `BoxButtons::ok`, which has no case of its own.
        default: return QMessageBox::Ok;
    }
}

}  // namespace

QString withoutAltKey(const QString& label) {
    // Drops the mark and keeps the character after it: "&Browse" becomes "Browse", and a doubled
    // mark becomes a single "&".
    return QString(label).replace(QRegularExpression("&(.)"), "\\1").trimmed();
}

BoxAnswer messageBox(QWidget* owner, std::string_view caption, std::string_view text, BoxSign sign,
                     BoxButtons buttons) {
    MessageBox box(owner, caption, text, sign);
    box.setStandardButtons(standardButtons(buttons));
    return box.ask();
}
void inform(QWidget* owner, std::string_view caption, std::string_view text) {
    messageBox(owner, caption, text, BoxSign::information, BoxButtons::ok);
}
void warn(QWidget* owner, std::string_view caption, std::string_view text) {
    messageBox(owner, caption, text, BoxSign::warning, BoxButtons::ok);
}
// Anything but Yes counts as a refusal, closing the box included.
bool confirm(QWidget* owner, std::string_view caption, std::string_view text, BoxSign sign) {
    return messageBox(owner, caption, text, sign, BoxButtons::yesNo) == BoxAnswer::yes;
}
// The roles carry the meaning for `ask`: Save gives yes, Discard gives no and Cancel gives cancel.
// Save is the default, so Enter doesn't lose changes.
BoxAnswer askSaveChanges(QWidget* owner) {
    MessageBox box(owner, "Unsaved changes", "Do you want to save before leaving?", BoxSign::warning);
    box.setDefaultButton(box.addButton("&Save", QMessageBox::AcceptRole));
    box.addButton("&Discard", QMessageBox::DestructiveRole);
    box.addButton(QMessageBox::Cancel);
    return box.ask();
}

std::string messageText(MailSystem& system, const Status& failure) {
    const std::string text = system.server().getMessage(failure.error());
    return failure.cause().empty() ? text : text + " (" + failure.cause() + ")";
}
// Puts one message on a line, with no break after the last; an empty list gives an empty text.
std::string messageText(MailSystem& system, const std::vector<MessageId>& errors) {
    std::string text;
    for (const MessageId error : errors) text += (text.empty() ? "" : "\r\n") + system.server().describe(error);
    return text;
}

// The program is started detached and the result is dropped, so callers aren't told when nothing
// opens.
void openOnDesktop(std::string_view addressOrNativePath) {
    (void)startDetached({.arguments = {"xdg-open", std::string(addressOrNativePath)}});
}
// Made absolute first, so that the path doesn't depend on the working folder of the program that
// opens it.
void openFile(std::string_view path) { openOnDesktop(platform::nativePath(platform::absolutePath(path))); }
void openHelpTopic(std::string_view topic) {
    openOnDesktop(std::string(productSite) + (topic.empty() ? "/help" : "/help/") + std::string(topic));
}

// Blocks the caller until `work` has ended, but keeps handling events other than user input.
// `work` runs in another thread and so must not touch widgets.
void runBeside(const std::function<void()>& work) {
    QApplication::setOverrideCursor(Qt::WaitCursor);
    const auto restore = qScopeGuard(&QApplication::restoreOverrideCursor);
    QEventLoop loop;
    platform::WakeUp ended;
    QSocketNotifier notifier(ended.descriptor(), QSocketNotifier::Read);
    QObject::connect(&notifier, &QSocketNotifier::activated, &loop, &QEventLoop::quit);
    // The async policy matters: a deferred call would not begin before `get`, and the loop would
    // wait for a wake-up that never comes. The guard gives the signal even if `work` throws.
    auto done = std::async(std::launch::async, [&] {
        const auto wake = qScopeGuard([&] { ended.set(); });
        work();
    });
    loop.exec(QEventLoop::ExcludeUserInputEvents);
    // Passes an exception from `work` on to the caller.
    done.get();
}

// Qt keeps to that rule itself when it deletes an object later.
void runBetweenCommands(QObject* owner, const std::function<void()>& action) {
    // A throwaway object carries the action: it runs when the event loop deletes the object.
    // `owner` is the context of the connection, so if it dies first the action is dropped rather
    // than run on a dead window.
    auto* turn = new QObject;
    QObject::connect(turn, &QObject::destroyed, owner, [action] { action(); });
    turn->deleteLater();
}

// Measures in text lines, so windows grow with the font: at 16 pixels a line, 48 by 26 becomes 768
// by 416. The size is capped a little below the free screen area, by 2 lines across and 3 down.
void resizeInLines(QWidget& window, int width, int height) {
    const int line = window.fontMetrics().height();
    window.resize((QSize(width, height) * line).boundedTo(window.screen()->availableSize() - QSize(2, 3) * line));
}

// Moves the widgets one after another to the end, so they finish in the order given.
void putLastInTabOrder(const std::vector<QWidget*>& widgets) {
    for (QWidget* widget : widgets) {
        // The focus chain is a ring, so what precedes the window is its last widget. From there
        // the search goes back past widgets that take no focus or hand it to another; meeting
        // `widget` itself means it is already last.
        QWidget* last = widget->window()->previousInFocusChain();
        while (last != widget && (last->focusPolicy() == Qt::NoFocus || last->focusProxy()))
            last = last->previousInFocusChain();
        if (last != widget) QWidget::setTabOrder(last, widget);
    }
}

}  // namespace ovx
