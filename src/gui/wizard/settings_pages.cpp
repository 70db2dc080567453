#include "gui/shell/shell_dialogs.h"
#include "gui/tools/tool_dialogs.h"
#include "gui/wizard/dlg_wizard.h"
#include "server/mail_system.h"
#include "tools/transfer_tool.h"
namespace ovx {
namespace {
using namespace form;
using Page = WizardPage;

std::optional<Page> onlyIf(bool mayLeave, Page page) { return mayLeave ? std::optional(page) : std::nullopt; }

// clang-format off
constexpr struct {
    void (SPAMSettings::*apply)();
    std::string_view (*describe)();
} spamLevels[] = {
    {&SPAMSettings::applyLevelDisabled, spamLevelTextDisabled},
    {&SPAMSettings::applyLevelMinimal,  spamLevelTextMinimal},
    {&SPAMSettings::applyLevelGood,     spamLevelTextGood},
    {&SPAMSettings::applyLevelMaximum,  spamLevelTextMaximum},
};
// clang-format on

}  // namespace

WizardSettingsPages::WizardSettingsPages(const WizardRun& run) : run_(run) {
    takeCopies();
    if (run_.start.page != Page::welcome) return;
    smtp_.made.enabled = smtp_.made.useSmtpAuth = smtp_.made.useSmtpAuthLogin = true;
    pop3_.made.enabled = imap4_.made.enabled = outMail_.made.enabled = true;
    webMail_.made.enabled = ldap_.made.enabled = remoteAdmin_.made.enabled = false;
    spam_.made.spam.applyLevelDisabled();
}

void WizardSettingsPages::takeCopies() {
    const auto take = [&server = run_.system.server()]<class... Records>(EditedRecord<Records>&... copies) {
        (copies.restart(*server.getSettings<Records>()), ...);
    };
    take(general_, smtp_, spam_, pop3_, imap4_, webMail_, ldap_, remoteAdmin_, outMail_);

    // What is still new, also in a later run: the first may have been closed at any page.
    if (general_.made.primaryDomain.empty())
        general_.made.useMailLoopProtection = false;  // it drops mail that merely looks alike
    if (outMail_.made == OutMailSettings()) {
        outMail_.made.queueLifeMins = 5 * 24 * 60;  // others wait as long for a server that is down,
        outMail_.made.useSendWarningMails = true;   // and tell the sender meanwhile
        outMail_.made.sendWarningMailsAfterMins = 4 * 60;
    }
}

template <class Record>
bool WizardSettingsPages::save(EditedRecord<Record>& edited, std::string_view failureCaption) {
    MailServer& server = run_.system.server();
    const auto update = [&](const Record& settings) {
        if constexpr (std::same_as<Record, MailServerSettings>)
            return server.updateServerSettingsFromWizard(settings);
        else
            return server.updateSettings(settings);
    };
    return run_.succeeded(server.saveEdited(edited, update), failureCaption);
}

void WizardSettingsPages::checkStored(const Status& valid, const std::string& subject,
                                      const std::string& captionSubject) {
    if (valid) return;
    unsound_.insert(subject);
    warn(&run_.window, captionSubject + " settings error",
         "There was a problem with the current " + subject + " Settings:\r\n\r\n" + messageText(run_.system, valid) +
             "\r\n\r\n" + subject + " Settings can be edited in more detail after the wizard has finished.");
}
Rule WizardSettingsPages::isSound(std::string subject) const {
    return [this, subject] { return !unsound_.contains(subject); };
}

// --- The beginning ---

WizardStep WizardSettingsPages::welcome() {
    return {"Welcome", Icon::program,
            wizardTexts({"Congratulations on choosing Orvex Mail Server 7.",
                         "This setup wizard will help you set up the most essential parts of your configuration, "
                         "allowing you to get your email server online in minutes.",
                         "You can re-run this wizard at any time in the future, as well as being able to edit all "
                         "settings in more detail after completing the wizard.",
                         "Click 'Next' to continue..."}),
            [] { return findOlderInstallation(true).empty() ? Page::general : Page::askTransfer; }};
}

WizardStep WizardSettingsPages::askTransfer() {
    const auto next = [this] {
        transfer();
        return Page::general;
    };
    return {.title = "Import existing Orvex Mail Server settings",
            .icon = Icon::tools,
            .rows = wizardTexts({"Setup has detected a previous installation of Orvex Mail Server.",
                                 "Would you like to import your existing accounts and configuration?",
                                 "Click 'Next' to run the Orvex Mail Server import tool now.\n"
                                 "Click 'Skip' to continue without importing any existing settings."}),
            .next = next,
            .skip = WizardStep::to(Page::general)};
}

void WizardSettingsPages::transfer() {
    runOVXTransferTool(&run_.window, run_.system);
    MailSystem::Errors errors;
    bool loaded = false;
    runBeside([&] { loaded = run_.system.loadSettings(errors); });
    if (!loaded) return warn(&run_.window, "Load settings", messageText(run_.system, errors));
    takeCopies();
}

WizardStep WizardSettingsPages::general() {
    MailServerSettings& s = general_.made;
    const auto next = [this] {
        constexpr std::string_view caption = "Save general settings";
        return onlyIf(leavesLoginPossible(&run_.window, general_.made, caption) && save(general_, caption),
                      Page::services);
    };
    const auto check = [this] {
        MailServerSettings others = general_.made;  // than the four of this page
        others.primaryDomain = "example.org";
        others.adminEmail = EmailAddress("admin@example.org");
        others.adminUser = others.adminPass.text = "user";
        checkStored(others.validate(), "General", "General");
    };
    // clang-format off
    const Row all = section({
        group("Server", {
            text("&Primary domain", s.primaryDomain),
            hint("This should be the host name of this server, although any name that resolves to its IP address is "
                 "usually acceptable."),
            text("&Admin email address", s.adminEmail),
            hint("Most servers have an administrator's address, which is used in failure messages and as a contact. "
                 "It is commonly the postmaster of the domain."),
        }),
        group("Admin login", {
            text    ("&Username", s.adminUser),
            password("Pass&word", s.adminPass),
            hint("If you intend to use remote admin or restrict access to the normal interface then you will need to "
                 "provide a user and password."),
        }),
    });
    // clang-format on
    return {.title = "General",
            .icon = Icon::general,
            .rows = {all.when(isSound("General"))},
            .next = next,
            .check = check};
}

// --- Services ---

struct WizardSettingsPages::ServiceRow {
    template <class Record>
    ServiceRow(WizardSettingsPages& pages, EditedRecord<Record>& copy, std::string text, std::string subject,
               std::string captionSubject, std::string saveCaption, QString hint)
        : enabled(copy.made.enabled),
          validate([&copy] { return copy.made.validate(); }),
          apply([&pages, &copy, saveCaption] { return pages.save(copy, saveCaption); }),
          text(text),
          subject(subject),
          captionSubject(captionSubject),
          hint(hint) {}

    bool& enabled;
    std::function<Status()> validate;
    std::function<bool()> apply;
    std::string text, subject, captionSubject;
    QString hint;
};

std::vector<WizardSettingsPages::ServiceRow> WizardSettingsPages::serviceRows() {
    // clang-format off
    return {
        {*this, smtp_, "Enable &SMTP", "SMTP", "SMTP", "Save SMTP settings",
         "SMTP is almost always required and allows email to be received from other email servers. SMTP "
         "Authentication is recommended as it will prevent your SMTP from being an open relay."},
        {*this, pop3_, "Enable &POP3", "POP3", "POP3", "Save POP3 settings",
         "POP3 allows users to use email clients such as Outlook to access their email."},
        {*this, imap4_, "Enable &IMAP4", "IMAP4", "IMAP4", "Save IMAP4 settings",
         "IMAP4 allows users to use email clients such as Outlook to access their email."},
        {*this, webMail_, "Enable &webmail", "WebMail", "WebMail", "Save WebMail settings",
         "Webmail allows users to access their email, send email and also manage their account through any web browser."},
        {*this, ldap_, "Enable &LDAP", "LDAP", "LDAP", "Save LDAP settings",
         "LDAP allows the use of shared address books and fast account information querying."},
        {*this, remoteAdmin_, "Enable &remote admin", "Remote Admin", "Remote admin", "Save remote admin settings",
         "Remote admin allows full server administration from a remote location using any web browser."},
        {*this, outMail_, "Enable &outgoing email", "Outgoing Email", "Outgoing email", "Save outgoing email settings",
         "Outgoing email allows emails to be sent from this email server to other email servers."},
    };
    // clang-format on
}

WizardStep WizardSettingsPages::services() {
    Rows rows;
    for (const ServiceRow& service : serviceRows()) {
        const Rule sound = isSound(service.subject);
        const auto text = [=] { return sound() ? service.text : "Enable " + service.subject + " (Settings Error)"; };
        Rows below{hint(service.hint)};
        if (&service.enabled == &smtp_.made.enabled)
            below.insert(below.begin(), check("Use SMTP &authentication", smtp_.made.useSmtpAuth));
        rows.push_back(check(toQt(service.text), service.enabled).titled(text).when(sound).under(below));
    }
    const auto back = [this] {
        smtp_.made.useSmtpAuthLogin = smtp_.made.useSmtpAuth;
        return Page::general;
    };
    const auto next = [this]() -> std::optional<Page> {
        smtp_.made.useSmtpAuthLogin = smtp_.made.useSmtpAuth;
        for (const ServiceRow& service : serviceRows())
            if (!unsound_.contains(service.subject) && !service.apply()) return {};
        return outMail_.made.enabled ? Page::outMailRoute : Page::spam;
    };
    const auto checkAll = [this] {
        for (const ServiceRow& service : serviceRows())
            checkStored(service.validate(), service.subject, service.captionSubject);
    };
    return {.title = "Services", .icon = Icon::services, .rows = rows, .next = next, .back = back, .check = checkAll};
}

WizardStep WizardSettingsPages::outMailRoute() {
    OutgoingRoute& route = outMail_.made.route;
    const auto test = [this, &route] {
        runBasicTool(&run_.window, run_.system,
                     route.useDns ? BasicToolMode::testListedDNSServers : BasicToolMode::testDetectedDNSServers,
                     listToLines(route.dns));
    };
    const auto next = [this] { return onlyIf(save(outMail_, "Save outgoing email settings"), Page::spam); };
    const auto back = [this] {
        return onlyIf(run_.succeeded(outMail_.made.validate(), "Check outgoing email settings"), Page::services);
    };
    return {.title = "Outgoing email route",
            .icon = Icon::outMail,
            .rows = {section(wizardRouteRows(route, button("Test DNS", test))).when(isSound("Outgoing Email"))},
            .next = next,
            .back = back,
            .check = [this] { checkStored(outMail_.made.validate(), "Outgoing Email", "Outgoing email"); }};
}

// --- Anti-spam ---

WizardStep WizardSettingsPages::spam() {
    SPAMSettings& s = spam_.made.spam;
    spamLevel_ = askedSpamLevel_ = -1;
    const bool isAlone = run_.start.page == Page::spam;
    const Rule sound = isSound("SPAM");
    const auto feature = [](const QString& text, bool& setting, const QString& purpose) {
        return check(text, setting).under({hint(purpose)});
    };
    // clang-format off
    const Row all = section({
        choiceAt("Preset le&vel", spamLevel_, {"Off", "Low", "Medium (Recommended)", "High"}).beside({
            button("&Load", [this] { loadSpamLevel(); }),
        }),
        status([this] { return spamLevel_ < 0 ? "" : std::string(spamLevels[spamLevel_].describe()); }),
        check("Enable &SPAM filtering", s.useSpam)
            .titled([sound] { return sound() ? "Enable &SPAM filtering" : "Enable SPAM (Settings Error)"; }).under({
            columns({feature("Enable real-time black lists (RBLs)", s.useSpamRBL,
                             "Block IP addresses listed as known SPAM sources.")},
                    {feature("Enable DomainKeys Identified Mail (DKIM)", s.useDKIM,
                             "Verify origin authenticity and email integrity.")}),
            columns({feature("Enable sender policy framework (SPF)", s.useSPF,
                             "Block IP addresses not authorised by domain's SPF records.")},
                    {feature("Enable grey list", s.useGreyList,
                             "Block clients that do not resend after a temporary fail.")}),
            columns({feature("Enable tarpitting", s.useTarpitting,
                             "Block IP addresses sending to non-existent recipients.")},
                    {feature("Enable sender domain check", s.useSenderDomainCheck,
                             "Block unauthorised email from local domains.")}),
            columns({feature("Enable transaction delays", s.useTransactionDelays,
                             "Block clients that time out prematurely.")},
                    {feature("Enable host list", s.useHost,
                             "Block IP addresses of known SPAM host names.")}),
            check("Enable SPAM tr&ap email addresses (*s allowed)", s.useSpamTrap).under({
                hint("Block IP addresses that scan websites for email addresses."),
                lines({}, s.spamTrapAddresses),
            }),
        }),
    });
    // clang-format on
    const Row remarks = hint(
        "Please note:\n- DKIM requires DNS records to be configured in outgoing email.\n"
        "- SPF requires DNS records to be configured.\n"
        "- Bayesian filtering is complex and must be configured separately.\n- All other settings should be checked.");
    const auto next = [=, this] {
        // Whoever has picked a level takes it for chosen. After a "No" he stays once: no page leads back to this one.
        if (spamLevel_ != askedSpamLevel_ && !loadSpamLevel()) return std::optional<Page>();
        return onlyIf(!sound() || save(spam_, "Save SPAM settings"), isAlone ? Page::finished : Page::askDomain);
    };
    return {.title = "SPAM filtering",
            .icon = Icon::filters,
            .rows = {all.when(sound), remarks},
            .next = next,
            .back = isAlone ? nullptr : WizardStep::to(outMail_.made.enabled ? Page::outMailRoute : Page::services),
            .check = [this] { checkStored(spam_.made.spam.validate(), "SPAM", "SPAM"); }};
}

bool WizardSettingsPages::loadSpamLevel() {
    askedSpamLevel_ = spamLevel_;
    if (spamLevel_ < 0 ||
        !confirm(&run_.window, "Load preset SPAM filter level",
                 "Warning, this will overwrite some existing SPAM filtering settings with new values determined by the "
                 "selected preset level. This includes deleting all existing RBLs regardless of whether or not others "
                 "are added. Bayesian filtering will be unaffected.\r\n\r\nAre you sure you want to continue?"))
        return false;
    (spam_.made.spam.*spamLevels[spamLevel_].apply)();
    return true;
}

// --- The end ---

WizardStep WizardSettingsPages::askDiagnostics() {
    const auto next = [this] {
        runDiagnostics(&run_.window, run_.system);
        return Page::finished;
    };
    return {.title = "Perform system diagnostics",
            .icon = Icon::tools,
            .rows = wizardTexts({"The setup wizard has almost completed. To test your settings for any problems you "
                                 "can now run the system diagnostics.",
                                 "Please note: performing the system diagnostics will test all systems of Orvex Mail "
                                 "Server as well as possibly connecting to various remote locations to test settings.",
                                 "This may consequently take several minutes to process.",
                                 "Click 'Next' to run diagnostics.\n"
                                 "Click 'Skip' to continue without running diagnostics."}),
            .next = next,
            .skip = WizardStep::to(Page::finished)};
}

WizardStep WizardSettingsPages::finished() {
    return {"Finished", Icon::save,
            wizardTexts({"The setup wizard has now completed.", "Click 'Finish' to exit the wizard."})};
}

}  // namespace ovx
