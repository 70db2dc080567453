#include "gui/wizard/dlg_wizard.h"

#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>

#include "gui/banner.h"
#include "server/mail_system.h"
namespace ovx {

DlgWizard::DlgWizard(QWidget* owner) : CTreeDialogBasic(owner, "Setup Wizard", "SetupWizards") {
    const int line = fontMetrics().height();
    banner_ = new Banner(Qt::Vertical, this);
    heading_ = new QLabel(this);
    heading_->setFont(headingFont(*this));
    heading_->setContentsMargins(0, 0, line, 0);

    auto* buttons = new QHBoxLayout;
    buttons->setSpacing(line / 2);
    buttons->setContentsMargins(0, 0, line, 0);
    const auto addButton = [&](const QString& text, const form::Action& action) {
        auto* button = new QPushButton(text, this);
        connect(button, &QPushButton::clicked, this, action);
        buttons->addWidget(button);
        return button;
    };
    skip_ = addButton("&Skip >>", [this] { go(step_.skip); });
    buttons->addStretch();
    back_ = addButton("< &Back", [this] { go(step_.back); });
    next_ = addButton("&Next >", [this] { isFinished_ ? accept() : go(step_.next); });
    buttons->addSpacing(line / 2);
    close_ = addButton("Close", [this] { reject(); });

    body_ = new QVBoxLayout;
    body_->setContentsMargins(line * 3 / 2, line * 3 / 2, line / 2, line);
    body_->setSpacing(line);
    body_->addWidget(heading_);
    body_->addLayout(buttons);
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(banner_);
    layout->addLayout(body_);
    resizeInLines(*this, 62, 46);
}

void DlgWizard::run(WizardPage start, std::function<WizardStep(WizardPage)> stepOf) {
    stepOf_ = std::move(stepOf);
    show(start);
    exec();
    delete std::exchange(page_, nullptr);  // while what it edits is there
}

void DlgWizard::go(const WizardStep::Way& way) {
    if (const auto page = WizardStep::Way(way)()) show(*page);
}

void DlgWizard::show(WizardPage page) {
    delete page_;
    step_ = stepOf_(page);
    isFinished_ = page == WizardPage::finished;
    setWindowTitle(step_.title);
    heading_->setText(step_.title);
    banner_->setIcon(step_.icon);

    auto* form = new form::Form;
    form->setRows(step_.rows);
    form->layout()->setContentsMargins(0, 0, fontMetrics().height(), 0);
    body_->insertWidget(1, page_ = form::scrolling(form, this), 1);
    page_->show();
    showButtons();
    putLastInTabOrder({skip_, back_, next_, close_});

    next_->setFocus();
    for (QWidget* each = form->nextInFocusChain(); form->isAncestorOf(each); each = each->nextInFocusChain()) {
        const auto* button = qobject_cast<QAbstractButton*>(each);
        const bool isUnchosen = button && each->inherits("QRadioButton") && !button->isChecked();
        if (!(each->focusPolicy() & Qt::TabFocus) || !each->isEnabled() || isUnchosen) continue;
        each->setFocus();
        break;
    }
    if (step_.check)
        QMetaObject::invokeMethod(
            form, [form, check = step_.check] { form->perform(check); }, Qt::QueuedConnection);
}

void DlgWizard::showButtons() {
    skip_->setVisible(bool(step_.skip));
    back_->setEnabled(bool(step_.back));
    next_->setText(isFinished_ ? "&Finish" : "&Next >");
    next_->setEnabled(isFinished_ || step_.next);
    next_->setDefault(true);
    close_->setEnabled(!isFinished_);
}
void DlgWizard::leaveOnlySkip() {
    step_.next = step_.back = {};
    showButtons();
}

void DlgWizard::reject() {
    if (!isFinished_ && confirm(this, "Close setup wizard", "Are you sure you want to close the setup wizard?"))
        CTreeDialogBasic::reject();
}

// --- What pages share ---

bool WizardRun::succeeded(const Status& outcome, std::string_view failureCaption) const {
    if (!outcome) warn(&window, failureCaption, messageText(system, outcome));
    return bool(outcome);
}

form::Rows wizardTexts(std::initializer_list<QString> paragraphs) {
    return {form::note(QStringList(paragraphs).join("\n\n"))};
}

form::Rows wizardRouteRows(OutgoingRoute& r, const form::Row& test) {
    using namespace form;
    // clang-format off
    return {
        radio("&Independent mode (recommended)", r.method.value, r.toMXHosts).under({
            hint("Independent mode allows outgoing email to be delivered directly to other email servers using MX "
                 "lookups. This is usually the preferred option and does not depend on an ISP's SMTP service."),
            radio("&Auto-detect DNS hosts (recommended)", r.useDns, false),
            radio("Use &DNS hosts",                       r.useDns, true).under({lines({}, r.dns)}),
            test,
        }),
        radio("&Relay mode", r.method.value, r.toRelay).under({
            hint("Relay mode routes outgoing email via a particular SMTP server. This is usually required by email "
                 "servers with a dynamic Internet IP address."),
            text  ("SMTP relay &host", r.relayHost),
            number("SMTP relay p&ort", r.relayPort),
        }),
    };
    // clang-format on
}

void runWizard(QWidget* owner, MailSystem& system, const WizardStart& start) {
    DlgWizard window(owner);
    const WizardRun run{window, system, start};
    WizardSettingsPages settings(run);
    WizardAccountPages accounts(run);
    window.run(start.page, [&](WizardPage page) {
        switch (page) {
            case WizardPage::welcome: return settings.welcome();
            case WizardPage::askTransfer: return settings.askTransfer();
            case WizardPage::general: return settings.general();
            case WizardPage::services: return settings.services();
            case WizardPage::outMailRoute: return settings.outMailRoute();
            case WizardPage::spam: return settings.spam();
            case WizardPage::askDomain: return accounts.askDomain();
            case WizardPage::domain: return accounts.domain();
            case WizardPage::askUser: return accounts.askUser();
            case WizardPage::user: return accounts.user();
            case WizardPage::userPersonalData: return accounts.userPersonalData();
            case WizardPage::askStaticRoute: return accounts.askStaticRoute();
            case WizardPage::staticRoute: return accounts.staticRoute();
            case WizardPage::askDiagnostics: return settings.askDiagnostics();
            default: return settings.finished();
        }
    });
}

}  // namespace ovx
