#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "address/notice_addresses.h"
#include "records/filtering/missing_files.h"
#include "records/service/service_settings_listening.h"
namespace ovx {

// clang-format off
// The folder of the pages for browsers that call the server by this name.
struct WebMailDomainTemplate {
    std::string domain;
    std::string dir;

    bool operator==(const WebMailDomainTemplate&) const = default;
    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("domain", r.domain);
        field("dir",    r.dir);
    }
    Status validate(MissingFiles missing = MissingFiles::refused) const;
};

// A domain in which visitors may make themselves an account.
struct WebMailSignupDomain {
    std::string domain;
    bool        useOnlyVisibleOnDomain = false;  // offered only to browsers that call the server by the name below
    std::string onlyVisibleOnDomain;

    bool operator==(const WebMailSignupDomain&) const = default;
    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("domain",                 r.domain);
        field("useonlyvisibleondomain", r.useOnlyVisibleOnDomain);
        field("onlyvisibleondomain",    r.onlyVisibleOnDomain);
    }
    Status validate() const;
};

// Whatever is put together from several lists comes in order.
void setItems(std::vector<WebMailDomainTemplate>& list, std::vector<WebMailDomainTemplate> items);
void setItems(std::vector<WebMailSignupDomain>& list, std::vector<WebMailSignupDomain> items);

// The settings of the WebMail service; the file "webmail.ini".
struct WebMailSettings : ServiceSettingsListening {
    static constexpr std::size_t mostDomainTemplates = 1000, mostSignupDomains = 1000;

    WebMailSettings() : ServiceSettingsListening({.index = 3, .ports = "8000", .sslPorts = "8100"}) {}

    unsigned        maxSessions            = 2000;
    unsigned        idleSessionTimeoutMins = 120;
    unsigned        maxMailsPerPage        = 25;
    bool            readHTMLFirst          = true;
    bool            openNextAfterDelete    = true;
    bool            useBaseMessage         = false;  // a footer for all mail that is sent
    MultiLineText   baseMessage            = {"Powered by Quenbyte Orvex Mail Server"};
    bool            useXOriginatingIP      = false;
    bool            disableHTMLReading     = false;
    std::string     defaultTemplateDir     = "webmail\\default\\";  // see `setDefaultTemplateDir`
    std::vector<WebMailDomainTemplate> domainTemplates;             // sorted: see `storeDomainTemplate`
    unsigned        maxRecipientsPerMail   = 128;
    bool            enableAutoSignups      = false;
    bool            useSendWelcomeMail     = false;
    bool            useSendNoticeMail      = false;
    NoticeAddresses signupNoticeAddresses;
    unsigned        maxSignupsPerDay       = 200;
    unsigned        maxSignupsPerDayPerIP  = 10;
    std::string     placeInGroup           = "<Default>";
    bool            useCloneUser           = false;  // a new account begins as a copy of this user's
    EmailAddress    cloneUser;
    std::vector<WebMailSignupDomain> signupDomains;  // sorted: see `storeSignupDomain`
    bool            allowHTMLComposing        = true;
    bool            useDeleteDraftsAfterSend  = true;
    bool            usePasswordReset          = true;
    bool            useArchiveButton          = true;
    std::string     archiveButtonToDir        = "Archive";
    bool            useJunkButton             = true;
    std::string     junkButtonToDir           = "Junk E-mail";
    bool            useAntiBotGraphicOnLogin  = false;
    bool            useAntiBotGraphicOnSignup = true;
    bool            useDomainListOnLogin      = false;
    bool            useRequiredSignupFields   = false;
    ExtensionList   requiredSignupFields      = {"firstName;surname;street;city;state;postcode"};
    bool            requiredSignupPasswordResetQuestion = true;
    std::string     defaultLanguage           = "en";  // see `setDefaultLanguage`

    bool operator==(const WebMailSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettingsListening::eachField(r, field);
        field("maxsessions",                         r.maxSessions);
        field("idlesessiontimeoutmins",              r.idleSessionTimeoutMins);
        field("maxmailsperpage",                     r.maxMailsPerPage);
        field("readhtmlfirst",                       r.readHTMLFirst);
        field("opennextafterdelete",                 r.openNextAfterDelete);
        field("usebasemessage",                      r.useBaseMessage);
        field("basemessage",                         r.baseMessage);
        field("usexoriginatingip",                   r.useXOriginatingIP);
        field("disablehtmlreading",                  r.disableHTMLReading);
        field("defaulttemplatedir",                  r.defaultTemplateDir);
        field("domaintemplates",                     r.domainTemplates);
        field("maxrecipientspermail",                r.maxRecipientsPerMail);
        field("enableautosignups",                   r.enableAutoSignups);
        field("usesendwelcomemail",                  r.useSendWelcomeMail);
        field("usesendnoticemail",                   r.useSendNoticeMail);
        field("sendnoticemailaddress",               r.signupNoticeAddresses);
        field("maxsignupsperday",                    r.maxSignupsPerDay);
        field("maxsignupsperdayperip",               r.maxSignupsPerDayPerIP);
        field("placeingroup",                        r.placeInGroup);
        field("usecloneuser",                        r.useCloneUser);
        field("cloneuser",                           r.cloneUser);
        field("signupdomains",                       r.signupDomains);
        field("allowhtmlcomposing",                  r.allowHTMLComposing);
        field("usedeletedraftsaftersend",            r.useDeleteDraftsAfterSend);
        field("usepasswordreset",                    r.usePasswordReset);
        field("usearchivebutton",                    r.useArchiveButton);
        field("archivebuttontodir",                  r.archiveButtonToDir);
        field("usejunkbutton",                       r.useJunkButton);
        field("junkbuttontodir",                     r.junkButtonToDir);
        field("useantibotgraphiconlogin",            r.useAntiBotGraphicOnLogin);
        field("useantibotgraphiconsignup",           r.useAntiBotGraphicOnSignup);
        field("usedomainlistonlogin",                r.useDomainListOnLogin);
        field("userequiredsignupfields",             r.useRequiredSignupFields);
        field("requiredsignupfields",                r.requiredSignupFields);
        field("requiredsignuppasswordresetquestion", r.requiredSignupPasswordResetQuestion);
        field("defaultlanguage",                     r.defaultLanguage);
    }
    void readValues(const SettingsFileIni& file);  // entries of the lists that are incomplete or refused are dropped

    void check(Checks& checks);  // a disabled record is valid
    Status validate() const { return firstFault(*this); }
    std::vector<std::string> describe() const;

    void setDefaultTemplateDir(std::string_view path);  // it ends with a separator unless it is empty
    void setDefaultLanguage(std::string_view code);     // today's code; "en" for none

    // Each replaces an entry that says the same and keeps its list in order. A valid entry for which the list has no
    // room answers false.
    Result<bool> storeDomainTemplate(WebMailDomainTemplate entry, MissingFiles missing = MissingFiles::refused);
    Result<bool> storeSignupDomain(WebMailSignupDomain entry);
    void removeDomainTemplate(std::string_view domain);
    void removeSignupDomain(const WebMailSignupDomain& entry);

    const std::string& getTemplateDirForHost(std::string_view host) const;
    std::vector<std::string> getVisibleSignupDomains(std::string_view host) const;  // each once

private:
    void checkSignups(Checks& checks);
};
// clang-format on

}  // namespace ovx
