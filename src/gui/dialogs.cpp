#include "gui/dialogs.h"

#include <QBoxLayout>
#include <QKeyEvent>
#include <QPushButton>
#include <utility>

#include "core/jobs/thread_pool.h"
namespace ovx {

CTreeDialogBasic::CTreeDialogBasic(QWidget* owner, const QString& title, std::string helpTopic)
    : QDialog(owner), helpTopic_(std::move(helpTopic)) {
    setWindowTitle(title);
}

std::string CTreeDialogBasic::helpTopic() const {
    const auto* owner = parentWidget() ? dynamic_cast<const CTreeDialogBasic*>(parentWidget()->window()) : nullptr;
    return helpTopic_.empty() && owner ? owner->helpTopic() : helpTopic_;
}
void CTreeDialogBasic::keyPressEvent(QKeyEvent* event) {
    event->key() == Qt::Key_F1 ? showHelp() : QDialog::keyPressEvent(event);
}

// --- A form with buttons ---

CTreeDialog::CTreeDialog(QWidget* owner, const QString& title, std::string helpTopic)
    : CTreeDialogBasic(owner, title, std::move(helpTopic)), form_(new form::Form) {
    auto* layout = new QVBoxLayout(this);
    layout->setSpacing(fontMetrics().height() * 2 / 3);
    layout->addWidget(form::scrolling(form_, this), 1);
    layout->addWidget(buttons_ = new QDialogButtonBox(this));
}

void CTreeDialog::setRows(const form::Rows& rows, int width, int height) {
    form_->setRows(rows);
    form_->layout()->setContentsMargins({});
    const auto buttons = buttons_->buttons();
    putLastInTabOrder({buttons.begin(), buttons.end()});

    const int line = fontMetrics().height();
    const QMargins edge = layout()->contentsMargins();
    width = std::max(width, form_->minimumSizeHint().width() / line + 4);
    const int content = form_->hasHeightForWidth() ? form_->heightForWidth(width * line - edge.left() - edge.right())
                                                   : form_->sizeHint().height();
    const int around = edge.top() + edge.bottom() + layout()->spacing() + QPushButton("OK").sizeHint().height();
    resizeInLines(*this, width, std::max(height, (content + around) / line + 1));
}

QPushButton* CTreeDialog::addButton(const QString& text, const form::Action& action,
                                    QDialogButtonBox::ButtonRole role) {
    QPushButton* button = buttons_->addButton(text, role);
    button->setAutoDefault(role != QDialogButtonBox::HelpRole);
    connect(button, &QPushButton::clicked, this, action);
    return button;
}
void CTreeDialog::addOkCancel(const form::Rule& isAcceptable, const QString& okText) {
    const auto ok = [this, isAcceptable] {
        if (!isAcceptable || isAcceptable()) accept();
    };
    addButton(okText, ok, QDialogButtonBox::AcceptRole)->setDefault(true);
    addButton(
        "Cancel", [this] { reject(); }, QDialogButtonBox::RejectRole);
}
QPushButton* CTreeDialog::addClose() {
    return addButton(
        "Close", [this] { reject(); }, QDialogButtonBox::RejectRole);
}
void CTreeDialog::addHelp() {
    addButton(
        "Help", [this] { showHelp(); }, QDialogButtonBox::HelpRole);
}

bool editInDialog(QWidget* owner, const QString& title, const form::Rows& rows, const form::Rule& isAcceptable,
                  std::string helpTopic) {
    CTreeDialog dialog(owner, title, std::move(helpTopic));
    dialog.setRows(rows);
    dialog.addOkCancel(isAcceptable);
    return dialog.run();
}

// --- Watching a job ---

JobDialog::JobDialog(QWidget* owner, const QString& title, std::string helpTopic, Closing closing)
    : CTreeDialog(owner, title, std::move(helpTopic)), closing_(closing), close_(addClose()) {
    addHelp();
    timer_.setInterval(100);
    connect(&timer_, &QTimer::timeout, this, [this] { tick(false); });
    form().onChange = [this] { showState(); };
}

void JobDialog::addCancel() {
    cancel_ = addButton("Cancel", [this] { stopJob(); });
}

void JobDialog::showEvent(QShowEvent* event) {
    CTreeDialog::showEvent(event);
    if (std::exchange(hasBegun_, true)) return;
    showState();
    QMetaObject::invokeMethod(
        this, [this] { begin(); }, Qt::QueuedConnection);
}

void JobDialog::showState() {
    form().applyRules();
    close_->setEnabled(!isBusy() || closing_ == Closing::stopsTheJob);
    if (cancel_) cancel_->setEnabled(isBusy());
    showButtons();
}

void JobDialog::watch(SingleThreadByPool& job) {
    job_ = &job;
    timer_.start();
    showProgress();
    showState();
    if (cancel_) cancel_->setFocus();
}

void JobDialog::tick(bool wasStopped) {
    const bool hasEnded = wasStopped || !job_->isRunning();  // asked first, so that its last words are shown
    showProgress();
    if (hasEnded) {
        timer_.stop();
        job_ = nullptr;
    }
    showState();
    if (!hasEnded) return;
    if (cancel_) close_->setFocus();
    finish(wasStopped);
    showState();
}

void JobDialog::halt() {
    timer_.stop();
    runBeside([this] { job_->stop(std::chrono::hours(1)); });
}
void JobDialog::stopJob() {
    if (!isBusy()) return;
    const bool wasRunning = job_->isRunning();
    halt();
    tick(wasRunning);
}
void JobDialog::reject() {
    if (!close_->isEnabled()) return;
    if (isBusy()) halt();
    CTreeDialog::reject();
}

void JobDialog::secureWork() {
    if (isBusy()) job_->stop(std::chrono::seconds(30));
}

std::string JobDialog::outcomeText(std::string_view clean, bool wasStopped, std::size_t failures) {
    if (wasStopped) return "Stopped.";
    if (failures == 0) return std::string(clean);
    return "Completed with " + std::to_string(failures) + (failures == 1 ? " failure." : " failures.");
}

}  // namespace ovx
