#pragma once
#include <string>
#include <string_view>

#include "core/settings/checks.h"
#include "records/service/daily_send_limits.h"
namespace ovx {

// The group that always exists: new users are in it, and users whose own group does not exist.
constexpr std::string_view defaultGroupName = "<Default>";

// The folders that mail programs know by their purpose: "Archive", "Sent", "Deleted", "Drafts", "Junk E-mail".
// clang-format off
constexpr unsigned getSpecialFolderCount() { return 5; }
std::string_view getSpecialFolderName(unsigned kind);  // empty beyond them

// The rights and limits of all users who are in it, of whatever domain; a section of "groups.ini".
struct Group {
    bool          enableUsers = true;
    CutText<100>  name;
    bool          useMaxMailSizeKB         = false;
    unsigned      maxMailSizeKB            = 1024;
    bool          sendFailureOnMailTooBig  = true;
    bool          useMaxAccountSizeKB      = false;
    unsigned      maxAccountSizeKB         = 2048;
    bool          sendFailureOnAccountFull = true;
    bool          useMaxMailSendsPerDay    = false;
    unsigned      maxMailSendsPerDay       = 50;
    bool          useMaxMailSendsPerDayKB  = false;
    unsigned      maxMailSendsPerDayKB     = 10240;
    unsigned      maxBlockListEntries      = 200;
    unsigned      maxAddressBookEntries    = 200;
    unsigned      maxCustomFilters         = 20;
    unsigned      maxPOP3Retrs             = 3;
    unsigned      maxRedirectionEntries    = 64;
    bool          enableAccountLogs             = true;
    bool          allowMailRecv                 = true;
    bool          allowSMTPAuth                 = true;
    bool          allowWebMailSendToExternal    = true;
    bool          allowPOP3                     = true;
    bool          allowIMAP4                    = true;
    bool          allowWebMail                  = true;
    bool          useOnlySecureLogin            = false;
    bool          allowPOP3RetrWebMailEdit      = true;
    bool          allowAutoResponseWebMailEdit  = true;
    bool          allowFiltersWebMailEdit       = true;
    bool          allowAddressBookWebMailEdit   = true;
    bool          allowPasswordWebMailEdit      = true;
    bool          allowFromAddressWebMailEdit   = false;
    bool          useOnlyWebMailDomain          = false;  // this and its domain are stored, and used nowhere
    CutText<100>  onlyWebMailDomain;
    bool          allowAutoResponses = true;
    bool          useDefaultDirs     = true;  // made when the account's data is set up
    ExtensionList defaultDirs{"Archive;Sent;Deleted;Drafts;Junk E-mail"};
    bool          usePermanentDirs = true;  // made as well, and the account can neither delete nor rename them
    ExtensionList permanentDirs{"Archive;Sent;Deleted;Drafts;Junk E-mail"};
    bool          useSharedAddressBooks = false;
    ExtensionList sharedAddressBooks;
    bool          allowPOP3RetrIMAP4LoginTrigger    = true;
    bool          allowPOP3RetrPOP3LoginTrigger     = true;
    bool          allowPOP3RetrWebMailLoginTrigger  = true;
    bool          allowPOP3RetrWebMailManualTrigger = true;
    bool          allowRedirectionWebMailEdit       = true;
    bool          allowFileStoreWebMailEdit         = true;
    bool          allowOwnName                      = true;  // others see what its users say of themselves
    bool          useMaxRecipientsPerDay            = false;
    unsigned      maxRecipientsPerDay               = 200;

    bool operator==(const Group&) const = default;
    bool hasName(std::string_view text) const { return equalsNoCase(name.str(), text); }
    void check(Checks& checks);
    Status validate() const { return firstFault(*this); }
    DailySendLimits getSendLimits() const;  // of each user
    bool maySendOut() const { return allowSMTPAuth || (allowWebMail && allowWebMailSendToExternal); }

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enableusers",                       r.enableUsers);
        field("group",                             r.name);
        field("usemaxmailsizekb",                  r.useMaxMailSizeKB);
        field("maxmailsizekb",                     r.maxMailSizeKB);
        field("sendfailureonmailtoobig",           r.sendFailureOnMailTooBig);
        field("usemaxaccountsizekb",               r.useMaxAccountSizeKB);
        field("maxaccountsizekb",                  r.maxAccountSizeKB);
        field("sendfailureonaccountfull",          r.sendFailureOnAccountFull);
        field("usemaxmailsendsperday",             r.useMaxMailSendsPerDay);
        field("maxmailsendsperday",                r.maxMailSendsPerDay);
        field("usemaxmailsendsperdaykb",           r.useMaxMailSendsPerDayKB);
        field("maxmailsendsperdaykb",              r.maxMailSendsPerDayKB);
        field("maxblocklistentries",               r.maxBlockListEntries);
        field("maxaddressbookentries",             r.maxAddressBookEntries);
        field("maxcustomfilters",                  r.maxCustomFilters);
        field("maxpop3retrs",                      r.maxPOP3Retrs);
        field("maxredirectionentries",             r.maxRedirectionEntries);
        field("enableaccountlogs",                 r.enableAccountLogs);
        field("allowmailrecv",                     r.allowMailRecv);
        field("allowsmtpauth",                     r.allowSMTPAuth);
        field("allowwebmailsendtoexternal",        r.allowWebMailSendToExternal);
        field("allowpop3",                         r.allowPOP3);
        field("allowimap4",                        r.allowIMAP4);
        field("allowwebmail",                      r.allowWebMail);
        field("useonlysecurelogin",                r.useOnlySecureLogin);
        field("allowpop3retrwebmailedit",          r.allowPOP3RetrWebMailEdit);
        field("allowautoresponsewebmailedit",      r.allowAutoResponseWebMailEdit);
        field("allowfilterswebmailedit",           r.allowFiltersWebMailEdit);
        field("allowaddressbookwebmailedit",       r.allowAddressBookWebMailEdit);
        field("allowpasswordwebmailedit",          r.allowPasswordWebMailEdit);
        field("allowfromaddresswebmailedit",       r.allowFromAddressWebMailEdit);
        field("useonlywebmaildomain",              r.useOnlyWebMailDomain);
        field("onlywebmaildomain",                 r.onlyWebMailDomain);
        field("allowautoresponses",                r.allowAutoResponses);
        field("usedefaultdirs",                    r.useDefaultDirs);
        field("defaultdirs",                       r.defaultDirs);
        field("usepermanentdirs",                  r.usePermanentDirs);
        field("permanentdirs",                     r.permanentDirs);
        field("usesharedaddressbooks",             r.useSharedAddressBooks);
        field("sharedaddressbooks",                r.sharedAddressBooks);
        field("allowpop3retrimap4logintrigger",    r.allowPOP3RetrIMAP4LoginTrigger);
        field("allowpop3retrpop3logintrigger",     r.allowPOP3RetrPOP3LoginTrigger);
        field("allowpop3retrwebmaillogintrigger",  r.allowPOP3RetrWebMailLoginTrigger);
        field("allowpop3retrwebmailmanualtrigger", r.allowPOP3RetrWebMailManualTrigger);
        field("allowredirectionwebmailedit",       r.allowRedirectionWebMailEdit);
        field("allowfilestorewebmailedit",         r.allowFileStoreWebMailEdit);
        field("allowownname",                      r.allowOwnName);
        field("usemaxrecipientsperday",            r.useMaxRecipientsPerDay);
        field("maxrecipientsperday",               r.maxRecipientsPerDay);
    }
};
// clang-format on

}  // namespace ovx
