#pragma once
#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMetaProperty>
#include <QPlainTextEdit>
#include <QSocketNotifier>
#include <QTabWidget>
#include <QTemporaryFile>
#include <QTreeWidget>
#include <atomic>
#include <clocale>
#include <future>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <utility>

#include "gui/list_ctrl_ex.h"
#include "gui/windows.h"
#include "platform/wake_up.h"
#include "testing/test_waiting.h"
namespace ovx {

// The windows of all tests live on one thread of their own, on no screen.
class WindowThread : public testing::Environment {
public:
    static void start() {
        if (thread_.joinable()) return;
        thread_ = std::thread([] {
            QTemporaryFile screen;  // the smallest that the windows must fit
            screen.open();
            screen.write(R"({"screens": [{"name": "small", "width": 1280, "height": 720}]})");
            screen.flush();
            qputenv("QT_QPA_PLATFORM", "offscreen:configfile=" + screen.fileName().toLocal8Bit());
            qputenv("QT_QPA_PLATFORMTHEME", "");
            qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString& text) {
                if (!text.startsWith("This plugin does not")) fprintf(stderr, "%s\n", qPrintable(text));
            });
            int count = 1;
            char name[] = "test", *arguments[] = {name};
            QApplication application(count, arguments);
            // Qt's plug-ins use this thread's data until the process ends.
            [[maybe_unused]] static const auto* const keeper = new QObject;
            screen.remove();
            std::setlocale(LC_ALL, "C");
            QApplication::setQuitOnLastWindowClosed(false);
            QSocketNotifier notifier(posted_.descriptor(), QSocketNotifier::Read);
            QObject::connect(&notifier, &QSocketNotifier::activated, takePosted);
            for (++rounds_; !isEnding_; ++rounds_) QApplication::exec();
        });
        waitUntil([] { return rounds_ > 0; });
    }
    // Qt's own queue would do, but the thread sanitizer cannot see its locks.
    static void post(std::function<void()> work) {
        const std::scoped_lock hold(lock_);
        queue_.push_back(std::move(work));
        posted_.set();
    }
    // As at the program's end.
    static void closeAll() {
        const int before = rounds_;
        post([] { QCoreApplication::exit(); });
        waitUntil([&] { return rounds_ > before; });
    }

private:
    static void takePosted() {
        const std::scoped_lock hold(lock_);
        posted_.clear();
        for (auto& work : std::exchange(queue_, {})) QMetaObject::invokeMethod(qApp, work, Qt::QueuedConnection);
    }
    void TearDown() override {
        if (!thread_.joinable()) return;
        post([] { isEnding_ = true, QCoreApplication::exit(); });
        thread_.join();
    }
    static inline std::mutex lock_;  // guards the next two
    static inline std::vector<std::function<void()>> queue_;
    static inline platform::WakeUp posted_;
    static inline std::thread thread_;
    static inline std::atomic<int> rounds_{0};
    static inline bool isEnding_ = false;
};
inline const auto* const windowThread = testing::AddGlobalTestEnvironment(new WindowThread);

// For tests: somebody who works the topmost window while the test reads on, a line for each thing he does:
//
//     person.open([&] { runSettings(nullptr, system); });
//     person.type("Primary domain", "example.org");
//     person.press("Save");
//     EXPECT_EQ(person.answer("Save settings", "OK"), "The admin email address is invalid.");
//
// He finds things as a screen reader does: by their label or text without its Alt key, among what is in sight, and in
// a group as "Group title/Add". What is missing or grey throws. He waits while the cursor is busy. When he goes, all
// windows close: declare him after all that they use.
class Person {
public:
    using Texts = std::vector<std::string>;
    Person() { WindowThread::start(); }
    ~Person() { WindowThread::closeAll(); }

    // Both run it on the windows' thread. The first returns when it has ended or waits in a window.
    void open(std::function<void()> run) {
        ask([] {});
        WindowThread::post(std::move(run));
        for (int posted = 0; posted < 3; ++posted) ask([] {});  // what it posted, and what that posted
    }
    template <class Function>
    std::invoke_result_t<Function> ask(Function function) {
        std::packaged_task<std::invoke_result_t<Function>()> task(function);
        auto result = task.get_future();
        waitUntil([&] { return whenIdle(std::ref(task)); });
        return result.get();
    }

    // --- Windows ---
    std::string title() {  // empty when there is none
        return ask([] { return top() ? top()->windowTitle().toStdString() : ""; });
    }
    void await(const std::string& wanted) {
        if (!waitUntil([&] { return title() == wanted; })) fail(title() + " instead of " + wanted);
    }
    std::string text() {  // of all labels in sight, a line each
        return ask([] {
            QStringList texts;
            for (const QLabel* label : window().findChildren<QLabel*>())
                if (label->isVisible() && label->window() == top() && !label->text().isEmpty()) texts << label->text();
            return texts.join('\n').toStdString();
        });
    }
    std::string answer(const std::string& caption, const std::string& button) {  // what the box said
        await(caption);
        const std::string said = text();
        press(button);
        return said;
    }
    void key(int code, const std::string& field = {}) {
        QWidget* widget = ask([&] { return field.empty() ? &window() : &usable<QWidget>(field); });
        open([=] {
            QKeyEvent event(QEvent::KeyPress, code, Qt::NoModifier);
            QApplication::sendEvent(widget, &event);
        });
    }
    // Into the folder that OVX_SCREENSHOTS names, if any.
    void screenshot(const std::string& name) {
        const QString folder = qEnvironmentVariable("OVX_SCREENSHOTS");
        if (!folder.isEmpty()) ask([&] { window().grab().save(folder + "/" + toQt(name) + ".png"); });
    }

    // --- Fields ---
    void press(const std::string& button) {  // also a check box or radio button
        QAbstractButton* found = ask([&] { return &usable<QAbstractButton>(button); });
        open([=] { found->click(); });
    }
    void type(const std::string& field, const std::string& text) {  // in place of what it holds; or picks that offer
        ask([&] {
            QWidget* widget = &usable<QWidget>(field, false);
            if (auto* line = qobject_cast<QLineEdit*>(widget)) return line->setText(toQt(text));
            if (auto* box = qobject_cast<QPlainTextEdit*>(widget)) return box->setPlainText(toQt(text));
            auto* offers = qobject_cast<QComboBox*>(widget);
            if (!offers || offers->findText(toQt(text)) < 0) fail(field + " does not take " + text);
            offers->setCurrentIndex(offers->findText(toQt(text)));
        });
    }
    std::string value(const std::string& field) {
        return ask([&] {
            const QWidget& widget = find<QWidget>(field, false);
            return widget.property(widget.metaObject()->userProperty().name()).toString().toStdString();
        });
    }
    bool isChecked(const std::string& box) {
        return ask([&] { return find<QAbstractButton>(box).isChecked(); });
    }
    bool isEnabled(const std::string& name) {  // the button of that name, else the field
        return ask([&] { return find<QWidget>(name).isEnabled(); });
    }
    bool isFieldEnabled(const std::string& name) {
        return ask([&] { return find<QWidget>(name, false).isEnabled(); });
    }
    bool sees(const std::string& name) {
        return ask([&] { return search<QWidget>(name, true) != nullptr; });
    }
    void awaitEnabled(const std::string& name) {
        if (!waitUntil([&] { return sees(name) && isEnabled(name); })) fail(name + " stays grey");
    }

    // --- Lists ---
    Texts rows(const std::string& list) {  // their cells joined by "|"
        return ask([&] {
            Texts rows;
            for (const ListItem& item : find<ListCtrlEx>(list).items()) {
                std::string& row = rows.emplace_back();
                for (const std::string& cell : item.cells) row += (&cell == &item.cells.front() ? "" : "|") + cell;
            }
            return rows;
        });
    }
    void select(const std::string& list, const std::vector<int>& rows) {
        ask([&] {
            auto& view = usable<ListCtrlEx>(list);
            view.clearSelection();
            for (const int row : rows)
                view.selectionModel()->setCurrentIndex(view.model()->index(row, 0),
                                                       QItemSelectionModel::Select | QItemSelectionModel::Rows);
        });
    }

    // --- The settings sheet ---
    void goTo(const std::string& node) {
        ask([&] {
            auto& tree = *window().findChild<QTreeWidget*>();
            const auto found = tree.findItems(toQt(node), Qt::MatchExactly | Qt::MatchRecursive);
            if (found.isEmpty()) fail("no node " + node);
            tree.setCurrentItem(found.front());
        });
        open([] {});
    }
    std::string node() {
        return ask([] { return window().findChild<QTreeWidget*>()->currentItem()->text(0).toStdString(); });
    }
    void showTab(const std::string& caption) {
        ask([&] {
            auto& tabs = *window().findChild<QTabWidget*>();
            for (int i = 0; i < tabs.count(); ++i)
                if (tabs.tabText(i) == toQt(caption)) return tabs.setCurrentIndex(i);
            fail("no tab " + caption);
        });
    }

    // --- For `ask` ---
    static QWidget* top() {
        if (QWidget* modal = QApplication::activeModalWidget()) return modal;
        for (QWidget* window : QApplication::topLevelWidgets())
            if (window->isVisible()) return window;
        return nullptr;
    }
    static QWidget& window() {
        if (!top()) fail("no window");
        return *top();
    }
    template <class Widget>
    static Widget& find(const std::string& name, bool buttonsToo = true) {
        Widget* found = search<Widget>(name, buttonsToo);
        if (!found) fail("no \"" + name + "\" in \"" + window().windowTitle().toStdString() + "\"");
        return *found;
    }

private:
    [[noreturn]] static void fail(const std::string& why) { throw std::runtime_error(why); }

    static bool whenIdle(const std::function<void()>& work) {
        std::promise<bool> wasIdle;
        auto answer = wasIdle.get_future();
        const auto attempt = [&work, done = std::make_shared<std::promise<bool>>(std::move(wasIdle))] {
            const bool isIdle = !QApplication::overrideCursor();
            if (isIdle) work();
            done->set_value(isIdle);
        };
        WindowThread::post(attempt);
        return answer.get();
    }
    static bool isCalled(const QWidget& widget, const QString& own, const QString& wanted) {
        if (own == wanted) return true;
        for (const QWidget* above = &widget; above; above = above->parentWidget())
            if (const auto* group = qobject_cast<const QGroupBox*>(above))
                if (withoutAltKey(group->title()) + "/" + own == wanted) return true;
        return false;
    }
    template <class Widget>
    static Widget* search(const std::string& name, bool buttonsToo) {
        Widget* field = nullptr;
        for (QWidget* each : window().findChildren<QWidget*>()) {
            auto* widget = dynamic_cast<Widget*>(each);
            if (!widget || !each->isVisible() || each->window() != top()) continue;
            const auto* button = qobject_cast<QAbstractButton*>(each);
            if (button && buttonsToo && isCalled(*each, withoutAltKey(button->text()), toQt(name))) return widget;
            if ((!button || buttonsToo) && !field && isCalled(*each, each->accessibleName(), toQt(name)))
                field = widget;
        }
        return field;
    }
    template <class Widget>
    static Widget& usable(const std::string& name, bool buttonsToo = true) {
        Widget& widget = find<Widget>(name, buttonsToo);
        if (!widget.isEnabled()) fail("\"" + name + "\" is grey");
        return widget;
    }
};

}  // namespace ovx
