#pragma once
#include <string>
#include <string_view>

#include "address/email_address.h"
#include "core/settings/checks.h"
#include "records/accounts/group.h"
namespace ovx {

// What the server does with mail for a domain.
enum class DomainMode : unsigned {
    standard,  // local users and mailing lists
    alias,     // its addresses are converted to others
    backup,    // accepts mail on behalf of another server
};
void readValue(const SettingsFileIni& file, std::string_view key, DomainMode& value);
void writeValue(SettingsFileIni& file, std::string_view key, const DomainMode& value, const WriteOptions&);

// One mail domain; a section of "domains.ini".
// clang-format off
struct Domain {
    bool          enabled = false;
    CutText<100>  name;
    DomainMode    mode = DomainMode::standard;
    ExtensionList dirs;  // where folders of new users and lists are made; set them with `setDirs`
    bool          useMaxUsers        = false;
    unsigned      maxUsers           = 0;
    bool          useMaxMailingLists = false;
    unsigned      maxMailingLists    = 0;
    bool          useCatchAllUser    = false;
    CutText<100>  catchAllUser;             // a user or a mailing list of the domain
    bool          relayMails       = false;  // mail for unknown users is sent on instead of refused
    bool          useConvertDomain = true;   // alias domains: replace the domain, or else the whole address
    CutText<100>  convertDomain;
    EmailAddress  convertAddress;
    bool          useDomainAdmins = false;
    ExtensionList domainAdmins;
    bool          useMaxAliasesPerUser     = false;
    unsigned      maxAliasesPerUser        = 0;
    bool          useDomainAdminPutInGroup = false;
    std::string   domainAdminPutInGroup{defaultGroupName};
    bool          useMultiDomainAdmin      = false;
    ExtensionList multiDomainAdmin;             // other domains that the administrators may administer
    bool          useBackupAllowUsers = false;  // backup domains: accept only the users that the file lists
    std::string   backupAllowUsersFile;

    bool operator==(const Domain&) const = default;
    bool hasName(std::string_view text) const { return equalsNoCase(name.str(), text); }
    bool isStandard() const { return mode == DomainMode::standard; }
    bool usesBackupAllowList() const { return enabled && mode == DomainMode::backup && useBackupAllowUsers; }
    // Whether an alias domain says where its addresses lead, and a backup domain whom it accepts.
    bool namesRecipients() const;

    void setDirs(const ExtensionList& folders);  // each gets its backslashes
    std::string getRandomDir() const;            // empty when there is none
    void check(Checks& checks);                  // the record alone, not the registry around it
    Status validate() const { return firstFault(*this); }

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",               r.enabled);
        field("domain",                r.name);
        field("mode",                  r.mode);
        field("dir",                   r.dirs);
        field("usemaxusers",           r.useMaxUsers);
        field("maxusers",              r.maxUsers);
        field("usemaxmailinglists",    r.useMaxMailingLists);
        field("maxmailinglists",       r.maxMailingLists);
        field("usecatchcalluser",      r.useCatchAllUser);
        field("catchalluser",          r.catchAllUser);
        field("relaymails",            r.relayMails);
        field("useconvertdomain",      r.useConvertDomain);
        field("convertdomain",         r.convertDomain);
        field("convertaddress",        r.convertAddress);
        field("usedomainadmins",       r.useDomainAdmins);
        field("domainadmins",          r.domainAdmins);
        field("usemaxaliasesperuser",  r.useMaxAliasesPerUser);
        field("maxaliasesperuser",     r.maxAliasesPerUser);
        field("usedomainadminputingroup", r.useDomainAdminPutInGroup);
        field("domainadminputingroup", r.domainAdminPutInGroup);
        field("usemultidomainadmin",   r.useMultiDomainAdmin);
        field("multidomainadmin",      r.multiDomainAdmin);
        field("usebackupallowusers",   r.useBackupAllowUsers);
        field("backupallowusersfile",  r.backupAllowUsersFile);
    }
    void readValues(const SettingsFileIni&) { setDirs(ExtensionList(dirs)); }
};
// clang-format on

}  // namespace ovx
