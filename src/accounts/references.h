#pragma once
#include "accounts/lists/mailing_list_state.h"
#include "accounts/name_changes.h"
#include "core/settings/edited_record.h"
#include "records/accounts/account_records.h"
#include "records/accounts/mailing_list_settings.h"
#include "records/delivery/out_mail_settings.h"
#include "records/filtering/antivirus_filtering_settings.h"
#include "records/filtering/content_filtering_settings.h"
#include "records/ldap/ldap_settings.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "records/server/mail_server_settings.h"
#include "records/smtp/smtp_settings.h"
#include "records/store/account_settings.h"
#include "records/webmail/web_mail_settings.h"
namespace ovx {

// The table of references: each field of each record that names a domain, a group, a user, a mailing list, a shared
// address book or a certificate. Whoever renames, moves or deletes one of these asks it, through accounts/following.h,
// and nobody has a list of his own. Whoever adds a field that names one adds its row here. (Aliases are no fields: they
// hang off their user, and come and go with him in `Aliases::follow`.)

// A field follows to a new name. When there is none, since the record is deleted or has left the domain, then ...
struct WhenGone {
    enum What {
        goes,     // the name goes, too; in place of a group comes the default group
        stays,    // it says something about mail of that name, whoever has it; no visitor gets it
        refuses,  // without it mail or protection would be lost: the deletion is refused, and names who needs it
    } what = goes;
    bool* option = nullptr;  // is switched off when it has no name left
};
inline constexpr WhenGone goes{WhenGone::goes}, stays{WhenGone::stays}, refuses{WhenGone::refuses};
inline WhenGone switchesOff(bool& option, bool hasNothingElse = true) {
    return {WhenGone::goes, hasNothingElse ? &option : nullptr};
}

// clang-format off

// --- The registry ---
void eachReference(Domain& r, auto&& row) {
    const bool converts = r.mode == DomainMode::alias;
    row(Names::member,  r.catchAllUser,         switchesOff(r.useCatchAllUser));
    row(Names::member,  r.domainAdmins,         switchesOff(r.useDomainAdmins));
    row(Names::group,   r.domainAdminPutInGroup, switchesOff(r.useDomainAdminPutInGroup));
    row(Names::domain,  r.multiDomainAdmin,     switchesOff(r.useMultiDomainAdmin));
    row(Names::domain,  r.convertDomain,        switchesOff(r.enabled, converts && r.useConvertDomain));
    row(Names::account, r.convertAddress,       switchesOff(r.enabled, converts && !r.useConvertDomain));
}
void eachReference(Group& r, auto&& row) {
    row(Names::sharedAddressBook, r.sharedAddressBooks, switchesOff(r.useSharedAddressBooks));
}
void eachReference(User& r, auto&& row) {
    row(Names::group, r.group, goes);
}
void eachReference(MailingListSettings& r, auto&& row) {
    row(Names::address, r.triggeredReplyTo, switchesOff(r.useTriggeredReplyTo));
    row(Names::address, r.triggeredFrom,    switchesOff(r.useTriggeredFrom));
    row(Names::address, r.notifyAddresses,  switchesOff(r.useNotifyAddress));
}
void eachReference(MailingListMembers& r, auto&& row) {
    row(Names::address, r.addresses, goes);
    row(Names::group,   r.groups,    goes);
    row(Names::domain,  r.domains,   goes);
}

// --- Mailboxes ---
void eachReference(AccountSettings& r, auto&& row) {
    row(Names::address, r.redirection.addresses,             switchesOff(r.redirection.enabled));
    row(Names::address, r.autoResponses.replyTo,             switchesOff(r.autoResponses.useReplyTo));
    row(Names::address, r.options.webMailReplyTo,            switchesOff(r.options.useWebMailReplyTo));
    row(Names::account, r.options.webMailDefaultFromAddress, switchesOff(r.options.useWebMailDefaultFromAddress));
    row(Names::address, r.filter.blockList,                  stays);
    for (AccountCustomFilter& filter : r.filter.customFilters)
        row(Names::address, filter.fromAddress, stays);
}

// --- The server and its services ---
void eachReference(MailServerSettings& r, auto&& row) {
    row(Names::domain,  r.primaryDomain,               stays);
    row(Names::address, r.adminEmail,                  stays);
    row(Names::address, r.insertCopyOfLoopedMailsInto, switchesOff(r.useInsertCopyOfLoopedMailsInto));
}
void eachReference(ServiceSettingsListening& r, auto&& row) {
    row(Names::certificate, r.sslCertificate, r.usesTLS() ? refuses : stays);
}
void eachReference(SPAMSettings& r, auto&& row) {
    row(Names::address, r.spamTrapAddresses,    stays);
    row(Names::account, r.bayesLearnFromUsers,  switchesOff(r.useBayesLearnByUsers, r.bayesLearnFromGroups.empty()));
    row(Names::group,   r.bayesLearnFromGroups, switchesOff(r.useBayesLearnByUsers, r.bayesLearnFromUsers.empty()));
}
void eachReference(SMTPSettings& r, auto&& row) {
    eachReference(static_cast<ServiceSettingsListening&>(r), row);
    eachReference(r.spam, row);
}
void eachReference(POP3RetrSettings& r, auto&& row) {
    for (POP3RetrAuto& retrieval : r.retrievals) {
        row(Names::account, retrieval.forAddresses,
            switchesOff(retrieval.connection.enabled, !retrieval.useHeaderAddresses));
        // What is collected says the old domain in its header, and is converted from then on.
        for (POP3RetrAuto::HeaderDomain rule : itemsOf(retrieval.domains)) {
            std::string local = rule.useConvertDomain ? rule.convertDomain : rule.domain;
            const std::string before = local;
            row(Names::domain, local, stays);
            if (local == before) continue;
            rule.useConvertDomain = true;
            rule.convertDomain = local;
            (void)retrieval.domains.update(rule.domain, rule);
        }
    }
}
void eachReference(OutMailSettings& r, auto&& row) {
    row(Names::domain, r.localIps, goes);  // a key for DKIM stays with the domain that publishes it
}
void eachReference(FilterActionSettings& r, bool isInUse, auto&& row) {
    row(Names::account, r.addresses, isInUse ? refuses : goes);
    if (r.type == FilterActionType::renameSender) row(Names::address, r.text1.text, stays);
}
void eachReference(ContentFilteringSettings& r, auto&& row) {
    for (ContentFilterRuleSettings& rule : r.rules.items) {
        for (ContentFilterConditionSettingsEx& entry : rule.conditions)
            row(Names::address, entry.condition.match.text.text, stays);
        for (FilterActionSettings& action : rule.actions) eachReference(action, r.enabled && rule.enabled, row);
    }
}
void eachReference(AntivirusFilteringSettings& r, auto&& row) {
    for (AntivirusScannerSettings& scanner : r.scanners.items)
        for (FilterActionSettings& action : scanner.actions) eachReference(action, r.enabled && scanner.enabled, row);
}
void eachReference(WebMailSettings& r, auto&& row) {
    eachReference(static_cast<ServiceSettingsListening&>(r), row);
    row(Names::group,   r.placeInGroup,          stays);  // without it nobody signs up
    row(Names::account, r.cloneUser,             switchesOff(r.useCloneUser));
    row(Names::address, r.signupNoticeAddresses, switchesOff(r.useSendNoticeMail));
    row(Names::domain,  r.signupDomains,         switchesOff(r.enableAutoSignups));
}
void eachReference(LDAPSettings& r, auto&& row) {
    eachReference(static_cast<ServiceSettingsListening&>(r), row);
    for (LDAPDatabaseSettings& database : r.databases) {
        row(Names::domain,            database.domains,            goes);
        row(Names::group,             database.groups,             goes);
        row(Names::sharedAddressBook, database.sharedAddressBooks, goes);
    }
}

// clang-format on

}  // namespace ovx
