#pragma once
#include <optional>
#include <set>

#include "accounts/user_edit.h"
#include "accounts/whole_edit.h"
#include "core/settings/edited_record.h"
#include "gui/dialogs.h"
#include "gui/wizard/wizard.h"
#include "records/access/imap4_settings.h"
#include "records/access/pop3_settings.h"
#include "records/accounts/domain.h"
#include "records/delivery/out_mail_settings.h"
#include "records/ldap/ldap_settings.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "records/server/mail_server_settings.h"
#include "records/smtp/smtp_settings.h"
#include "records/webmail/web_mail_settings.h"
class QBoxLayout;
class QLabel;
namespace ovx {
class Banner;

// One page of the wizard as it is now: what it shows and where its buttons lead. It is made anew whenever it is shown.
struct WizardStep {
    using Way = std::function<std::optional<WizardPage>()>;  // nothing: the page stays, and has said why
    static Way to(WizardPage page) {
        return [page] { return page; };
    }

    QString title;
    Icon icon;
    form::Rows rows;
    Way next = {}, back = {}, skip = {};  // a button without one is grey; "Skip" is not there
    form::Action check = {};              // once it is in sight
};

// The wizard's window: a page at a time, with the buttons.
class DlgWizard : public CTreeDialogBasic {
public:
    explicit DlgWizard(QWidget* owner);
    void run(WizardPage start, std::function<WizardStep(WizardPage)> stepOf);
    void leaveOnlySkip();

private:
    void show(WizardPage page);
    void go(const WizardStep::Way& way);
    void showButtons();
    void reject() override;

    std::function<WizardStep(WizardPage)> stepOf_;
    WizardStep step_{};
    bool isFinished_ = false;
    Banner* banner_;
    QLabel* heading_;
    QBoxLayout* body_;
    QWidget* page_ = nullptr;
    QPushButton *skip_, *back_, *next_, *close_;
};

// What the pages share besides the window.
struct WizardRun {
    DlgWizard& window;
    MailSystem& system;
    const WizardStart& start;

    bool succeeded(const Status& outcome, std::string_view failureCaption) const;  // else it shows why not
};

// A page that only asks, a paragraph a row.
form::Rows wizardTexts(std::initializer_list<QString> paragraphs);
// The choice between MX hosts and a relay, with the button that tests the name servers.
form::Rows wizardRouteRows(OutgoingRoute& route, const form::Row& test);

// The pages about the server's settings, with their working copies.
class WizardSettingsPages {
public:
    explicit WizardSettingsPages(const WizardRun& run);
    WizardStep welcome(), askTransfer(), general(), services(), outMailRoute(), spam(), askDiagnostics(), finished();

private:
    struct ServiceRow;
    std::vector<ServiceRow> serviceRows();
    void takeCopies();
    void transfer();
    bool loadSpamLevel();  // false when he would rather keep his settings
    // A stored setting that the wizard does not show is wrong: tells so, and greys what depends on it.
    void checkStored(const Status& valid, const std::string& subject, const std::string& captionSubject);
    form::Rule isSound(std::string subject) const;
    template <class Record>
    bool save(EditedRecord<Record>& edited, std::string_view failureCaption);  // else it has told why not

    const WizardRun& run_;
    EditedRecord<MailServerSettings> general_;
    EditedRecord<SMTPSettings> smtp_, spam_;  // the latter for its anti-spam options
    EditedRecord<POP3Settings> pop3_;
    EditedRecord<IMAP4Settings> imap4_;
    EditedRecord<WebMailSettings> webMail_;
    EditedRecord<LDAPSettings> ldap_;
    EditedRecord<RemoteAdminSettings> remoteAdmin_;
    EditedRecord<OutMailSettings> outMail_;
    int spamLevel_ = -1, askedSpamLevel_ = -1;  // picked, and the last that he was asked about
    std::set<std::string> unsound_;             // by subject
};

// The pages that add domains, with their users or their static route.
class WizardAccountPages {
public:
    explicit WizardAccountPages(const WizardRun& run) : run_(run), currentDomain_(run.start.domain) {}
    WizardStep askDomain(), domain(), askUser(), user(), userPersonalData(), askStaticRoute(), staticRoute();

private:
    Accounts& accounts() const;
    std::optional<WizardPage> addDomain(), checkUser(), addUser(), addStaticRoute();
    // Makes a change of the accounts and saves it. False when nothing of it was made; it has told why.
    bool save(std::string_view failureCaption, const std::function<AccountChange(WholeEdit&)>& make) const;

    const WizardRun& run_;
    std::string currentDomain_;
    unsigned domainsAdded_ = 0, usersAdded_ = 0;  // the latter to the current domain
    Domain domain_;                               // these hold what was typed until it is added
    UserEdit user_;
    bool selectDefaultGroup_ = true;
    StaticRoute storedRoute_, route_;
};

}  // namespace ovx
