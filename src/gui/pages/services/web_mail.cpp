#include "core/catalogue/languages.h"
#include "gui/pages/address_list.h"
#include "gui/pages/services/listening.h"
#include "gui/pages/services/service_nodes.h"
#include "gui/pickers/file_browse.h"
#include "gui/pickers/pickers.h"
#include "records/webmail/web_mail_settings.h"
namespace ovx {
namespace {
using namespace form;

// One that is not in the table shows as English, as it does in WebMail, and stays until another is picked.
Row languageChoice(const QString& label, WebMailSettings& s) {
    std::vector<std::string> names;
    for (unsigned i = 0; i < languageCount; ++i) names.emplace_back(getLanguageName(i));
    const Number place{[&s] { return findLanguageCode(s.defaultLanguage).value_or(*findLanguageCode("en")); },
                       [&s](std::int64_t picked) { s.setDefaultLanguage(getLanguageCode(unsigned(picked))); }};
    return choiceAt(label, place, names);
}

// Why an entry did not come into one of the record's lists; empty when it did.
std::string refusalOf(MailSystem& system, const Result<bool>& stored, std::size_t most) {
    if (!stored) return messageText(system, stored.status());
    return *stored ? "" : "The list is full, it cannot hold more than " + std::to_string(most) + " entries.";
}

// clang-format off
struct PageWebMailSessions : SettingsPage {
    PageWebMailSessions(SettingsNode& node, WebMailSettings& s) : SettingsPage(node, "Sessions", "sessions") {
        setRows({
            group("Session limits", {
                columns({
                    number("&Maximum sessions",               s.maxSessions),
                    number("&Idle session timeout (minutes)", s.idleSessionTimeoutMins),
                }, {
                    number("Maximum emails per &page",      s.maxMailsPerPage),
                    number("Maximum re&cipients per email", s.maxRecipientsPerMail),
                }),
            }),
            group("Session features", {
                languageChoice("Default Webmail lang&uage", s),
                columns({
                    check("Enable domain option &list during login",             s.useDomainListOnLogin),
                    check("Enable anti-bot security code &graphic during login", s.useAntiBotGraphicOnLogin),
                    check("Enable pass&word resetting",                          s.usePasswordReset),
                    check("&View emails in plain text only (disable HTML view)", s.disableHTMLReading),
                    check("View emails in &HTML first", s.readHTMLFirst).when([&s] { return !s.disableHTMLReading; }),
                }, {
                    check("&Open next email after deleting",                      s.openNextAfterDelete),
                    check("Insert &X-Originating-IP header into composed emails", s.useXOriginatingIP),
                    check("Allow &rich-text / HTML composing",                    s.allowHTMLComposing),
                    check("D&elete draft emails after sending",                   s.useDeleteDraftsAfterSend),
                }),
                check("Insert &base message into composed emails", s.useBaseMessage).under({
                    paragraphs({}, s.baseMessage),
                }),
                check("Enable &archive button (move to directory)", s.useArchiveButton)
                    .beside({text({}, s.archiveButtonToDir)}),
                check("Enable &junk button (move to directory)", s.useJunkButton)
                    .beside({text({}, s.junkButtonToDir)}),
            }),
        });
    }
};
// clang-format on

class PageWebMailTemplates : public SettingsPage {
public:
    PageWebMailTemplates(SettingsNode& node, WebMailSettings& s)
        : SettingsPage(node, "Templates", "templates"), settings_(s) {
        const Text defaultFolder{[&s] { return s.defaultTemplateDir; },
                                 [&s](const std::string& path) { s.setDefaultTemplateDir(path); }};
        const auto itemOf = [](const WebMailDomainTemplate& entry) { return ListItem{{entry.domain, entry.dir}}; };
        // clang-format off
        setRows({
            group("Templates", {
                folderRow(this, "Default &template", defaultFolder),
                list("Domain specific templates", {{{"Domain", 40}, {"Directory", 60}}},
                     itemsOf(s.domainTemplates, itemOf), {
                    {"&Add",    ListCommand::always, [this](ListCtrlEx&) { add(); }},
                    {"&Delete", ListCommand::remove, [this](ListCtrlEx& list) { remove(list); }},
                }),
            }),
        });
        // clang-format on
    }

private:
    void add() {
        DlgGetDomain picker(this, "Enter domain");
        std::string folder;
        if (!picker.run() || !browseForFolder(this, folder)) return;
        const std::string refusal = refusalOf(node.system(), settings_.storeDomainTemplate({picker.domain, folder}),
                                              WebMailSettings::mostDomainTemplates);
        if (!refusal.empty()) inform(this, "Add domain specific template", refusal);
    }
    void remove(ListCtrlEx& list) {
        for (const std::string& domain : list.getSelectedTexts()) settings_.removeDomainTemplate(domain);
    }

    WebMailSettings& settings_;
};

// clang-format off
struct DlgSignupDomain : SettingsDialog {
    DlgSignupDomain(QWidget* owner, SettingsNode& node, std::string_view title, WebMailSignupDomain& entry)
        : SettingsDialog(owner, node, title) {
        setRows({
            choice("&Domain", entry.domain, accountsOf(node).getDomainNames()),
            check("&Only allow sign-up via domain", entry.useOnlyVisibleOnDomain)
                .beside({text({}, entry.onlyVisibleOnDomain)}),
        }, 30);
    }
};

class PageWebMailSignups : public SettingsPage {
public:
    PageWebMailSignups(SettingsNode& node, WebMailSettings& s)
        : SettingsPage(node, "Automatic sign-ups", "automatic-sign-ups"), settings_(s) {
        const auto itemOf = [](const WebMailSignupDomain& entry) {
            return ListItem{{entry.domain, entry.useOnlyVisibleOnDomain ? entry.onlyVisibleOnDomain : ""}};
        };
        const auto isOn = [&s] { return s.enableAutoSignups; };
        setRows({
            check("&Enable automatic sign-ups", s.enableAutoSignups),
            columns({
                group("Automatic sign-ups", {
                    choice("Place in &group", s.placeInGroup, [&node] { return accountsOf(node).getGroupNames(); }),
                    check("Cl&one user", s.useCloneUser).under({
                        shown({}, [&s] { return s.cloneUser.getAddress(); })
                            .beside({button("Se&lect", [this] { selectCloneUser(); })}),
                    }),
                    check("&Required options to be completed", s.useRequiredSignupFields).under({
                        lines({}, s.requiredSignupFields),
                    }),
                    check("O&btain password resetting question",                   s.requiredSignupPasswordResetQuestion),
                    check("E&nable anti-bot security code graphic during sign-up", s.useAntiBotGraphicOnSignup),
                }),
            }, {
                group("Notifications", {
                    check("Send &welcome email",               s.useSendWelcomeMail),
                    check("&Send notification email to admin", s.useSendNoticeMail).under({
                        noticeAddressList(this, node, s.signupNoticeAddresses, MessageId::invalidNoticeAddress, "Add ad&min"),
                    }),
                }),
            }).when(isOn),
            group("Limits", {
                number("&Maximum sign-ups per day",                s.maxSignupsPerDay),
                number("Maximum sign-ups &per IP address per day", s.maxSignupsPerDayPerIP),
            }).when(isOn),
            group("Allowed sign-up domains", {
                list({}, {{{"Domain", 40}, {"Only allow sign-up via domain", 60}}}, itemsOf(s.signupDomains, itemOf), {
                    {"&Add",    ListCommand::always, [this](ListCtrlEx&) { addDomain(); }},
                    {"&Delete", ListCommand::remove, [this](ListCtrlEx& list) { removeDomains(list); }},
                }),
            }).when(isOn),
        });
    }
    // clang-format on

private:
    void selectCloneUser() {
        DlgGetAddressExisting picker(this, accountsOf(node), "Select clone user");
        if (picker.run()) settings_.cloneUser = EmailAddress(picker.addresses.front().getAddress());
    }
    void addDomain() {
        if (accountsOf(node).getDomainCount() == 0)
            return inform(this, "No domains exist",
                          "There are no existing domains to choose from.\r\n\r\nPlease add a domain and try again.");
        WebMailSignupDomain entry;
        DlgSignupDomain(this, node, "<New Sign-up Domain>", entry).runUntilStored("Add sign-up domain", [&] {
            return refusalOf(node.system(), settings_.storeSignupDomain(entry), WebMailSettings::mostSignupDomains);
        });
    }
    void removeDomains(ListCtrlEx& list) {
        for (const std::size_t index : list.getSelectedIndices(true))
            settings_.removeSignupDomain(WebMailSignupDomain(settings_.signupDomains[index]));
    }

    WebMailSettings& settings_;
};

class NodeWebMail : public ListeningNode<WebMailSettings> {
public:
    explicit NodeWebMail(DlgSettings& sheet)
        : ListeningNode(sheet, "Webmail", Icon::webMail, "Webmail", SSLOffer::implicitOnly) {}

private:
    void addPages(WebMailSettings& s) override {
        ListeningNode::addPages(s);
        addPage<PageWebMailSessions>(*this, s);
        addPage<PageWebMailTemplates>(*this, s);
        addPage<PageWebMailSignups>(*this, s);
    }
    Status update(WebMailSettings& s) override {
        const Accounts& accounts = accountsOf(*this);
        if (accounts.areUsersLoaded() && !accounts.groupExists(s.placeInGroup)) s.placeInGroup.clear();  // as it shows
        return ListeningNode::update(s);
    }
    std::optional<MessageId> findWarning(const WebMailSettings& s) const override {
        return server().hasWebMailSettingsWarning(s);
    }
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeWebMail(DlgSettings& sheet) { return std::make_unique<NodeWebMail>(sheet); }

}  // namespace ovx
