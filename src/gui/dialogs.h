#pragma once
#include <QDialog>
#include <QDialogButtonBox>
#include <QTimer>
#include <string>

#include "gui/form.h"
class QPushButton;
namespace ovx {
class SingleThreadByPool;

// A modal window with help on F1. It lives on its caller's stack.
class CTreeDialogBasic : public QDialog {
public:
    // Without a topic of its own it has that of its owner's window.
    CTreeDialogBasic(QWidget* owner, const QString& title, std::string helpTopic = {});

    bool run() { return exec() == Accepted; }
    virtual std::string helpTopic() const;
    void showHelp() const { openHelpTopic(helpTopic()); }
    // The display has died and the process ends, without destructors: stops and saves what it can, and shows nothing.
    virtual void secureWork() {}

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    const std::string helpTopic_;
};

// One form with buttons below it. Its fields write at once: give it a copy, and take that when `run` was true.
class CTreeDialog : public CTreeDialogBasic {
public:
    CTreeDialog(QWidget* owner, const QString& title, std::string helpTopic = {});

    // The size, in lines of text, is the least: it gets what its rows need.
    void setRows(const form::Rows& rows, int width = 26, int height = 0);
    // The dialog stays while `isAcceptable` is false, which says why.
    void addOkCancel(const form::Rule& isAcceptable = {}, const QString& okText = "OK");
    QPushButton* addClose();
    void addHelp();
    QPushButton* addButton(const QString& text, const form::Action& action,
                           QDialogButtonBox::ButtonRole role = QDialogButtonBox::ActionRole);
    form::Form& form() { return *form_; }

private:
    form::Form* form_;
    QDialogButtonBox* buttons_;
};

// All of it at once: the rows, OK and Cancel.
bool editInDialog(QWidget* owner, const QString& title, const form::Rows& rows, const form::Rule& isAcceptable = {},
                  std::string helpTopic = {});

// A dialog that watches a job, ten times a second while it runs: `showProgress`, then the rows that are never edited
// and all rules. It has Close and Help; Esc and the close box follow Close.
class JobDialog : public CTreeDialog {
protected:
    enum class Closing { afterTheJob, stopsTheJob };
    JobDialog(QWidget* owner, const QString& title, std::string helpTopic, Closing closing = Closing::afterTheJob);

    void addCancel();                     // the button that stops the job
    void watch(SingleThreadByPool& job);  // it has just been started
    void stopJob();                       // `finish` follows before this returns
    bool isBusy() const { return job_ != nullptr; }
    void showState();

    virtual void begin() {}  // once the window is there
    virtual void showProgress() {}
    virtual void finish(bool /*wasStopped*/) {}  // the last progress is shown and it is not busy any more
    virtual void showButtons() {}                // after every change of the form or the job

    // `clean` when nothing went wrong, else "Stopped." or "Completed with 2 failures."
    static std::string outcomeText(std::string_view clean, bool wasStopped, std::size_t failures);

private:
    void showEvent(QShowEvent* event) override;
    void reject() override;
    void secureWork() override;
    void halt();
    void tick(bool wasStopped);

    const Closing closing_;
    QPushButton *close_, *cancel_ = nullptr;
    SingleThreadByPool* job_ = nullptr;
    QTimer timer_;
    bool hasBegun_ = false;
};

}  // namespace ovx
