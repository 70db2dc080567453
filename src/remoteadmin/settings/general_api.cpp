#include "core/settings/password_mask.h"
#include "records/server/connect_string.h"
#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey generalErrors[] = {
    {MessageId::invalidPrimaryDomain,                "errorPrimaryDomainInvalid"},
    {MessageId::invalidAdminEmail,                   "errorAdminEmailInvalid"},
    {MessageId::maxAccountSizeBelowMaxMailSize,      "errorMaxAccountSmallerThanMaxMail"},
    {MessageId::maxAccountSizeIsZero,                "errorMaxAccountSizeTooSmall"},
    {MessageId::maxMailSizeIsZero,                   "errorMaxMailSizeTooSmall"},
    {MessageId::serviceStartDelayTooHigh,            "errorNtStartDelayInvalid"},
    {MessageId::accountDirectoryNotSpecified,        "errorAccountDirInvalid"},
    {MessageId::invalidAccountDirectory,             "errorAccountDirInvalid"},
    {MessageId::autoReloadTimeTooShort,              "errorAutoReloadTooSmall"},
    {MessageId::invalidSkeletonPassword,             "errorSkeletonPassInvalid"},
    {MessageId::invalidServerBindIP,                 "errorBindIpInvalid"},
    {MessageId::antiHammerMaxFailedAttemptsIsZero,   "errorMaxLoginFailsTooSmall"},
    {MessageId::maxConnectionsPerIPIsZero,           "errorConnectionsPerIpTooSmall"},
    {MessageId::loopProtectionMaxSimilarMailsIsZero, "errorMaxSimilarMailsTooLow"},
    {MessageId::loopProtectionMaxMailsPerPairIsZero, "errorMaxMailsPerPairTooLow"},
    {MessageId::invalidLoopProtectionAddress,        "errorMailLoopCopyToInvalid"},
    {MessageId::invalidThreadPoolSize,               "errorThreadPoolInvalid"},
    {MessageId::invalidODBCConnectString,            "errorOdbcConnectStrInvalid"},
    {MessageId::invalidODBCTable,                    "errorOdbcTableInvalid"},
    {MessageId::invalidODBCDomainColumn,             "errorOdbcColumnDomainInvalid"},
    {MessageId::invalidODBCUserColumn,               "errorOdbcColumnUserInvalid"},
    {MessageId::invalidODBCPasswordColumn,           "errorOdbcColumnPassInvalid"},
    {MessageId::invalidODBCDirectoryColumn,          "errorOdbcColumnDirInvalid"},
    {MessageId::invalidODBCGroupColumn,              "errorOdbcColumnInGroupInvalid"},
    {MessageId::invalidODBCEnabledColumn,            "errorOdbcColumnEnabledInvalid"},
};
// clang-format on

void connectString(Fields& field, std::string_view key, CutText<255>& text) {
    field.shown(key, [&] { return maskConnectString(text.str()); });
    field.posted(key, [&](const PostedValue& posted) { text = unmaskConnectString(posted.text(), text.str()); });
}

}  // namespace

// clang-format off
void generalFields(Fields& field, MailServerSettings& s) {
    field("primaryDomain",           s.primaryDomain);
    field("adminEmail",              s.adminEmail);
    field("accountPath",             s.accountPath);
    field("maxMailSizeKB",           s.maxMailSizeKB);
    field("maxAccountSizeKB",        s.maxAccountSizeKB);
    field("autoReloadMins",          s.autoReloadAndInitTimeMins);
    field("useBindIPs",              s.useBindIPs);
    field("bindIPs",                 s.bindIPs);
    field("startupAutoInit",         s.startupAutoInit);
    field("startupAutoHide",         s.startupAutoHide);
    field("startupNoNTServiceGUI",   s.startupNonServiceGUI);
    field("ntServiceStartDelaySecs", s.serviceStartDelaySecs);

    field("adminUser",                          s.adminUser);
    field("adminPass",                          s.adminPass);
    field("requireAdminLogin",                  s.useRequiresAdminLogin);
    field("useSkeletonPass",                    s.useSkeletonPass);
    field("skeletonPass",                       s.skeletonPass);
    field("useOnlyEmailLogin",                  s.useOnlyEmailLogin);
    field("antiHammerMaxFailedAttempts",        s.antiHammerMaxFailedAttempts);
    field("antiHammerStoreFailedLoginTimeSecs", s.antiHammerStoreFailedLoginTimeSecs);
    field("antiHammerBlockLoginTimeSecs",       s.antiHammerBlockLoginTimeSecs);
    field("useAntiHammerSafeIPs",               s.useAntiHammerSafeIPs);
    field("antiHammerSafeIPs",                  s.antiHammerSafeIPs);

    field("useMailLoopProtection",          s.useMailLoopProtection);
    field("maxSimilarMails",                s.maxSimilarMails);
    field("maxMailsPerPair",                s.maxMailsPerPair);
    field("useMailLoopFailure",             s.useMailLoopFailure);
    field("useInsertCopyOfLoopedMailsInto", s.useInsertCopyOfLoopedMailsInto);
    field.noticeAddresses("insertCopyOfLoopedMailsInto", s.insertCopyOfLoopedMailsInto);

    field("encryptPasswords",       s.encryptPasswords);
    field("threadPoolSize",         s.threadPoolSize);
    field("useMaxConnectionsPerIP", s.useMaxConnectionsPerIP);
    field("maxConnectionsPerIP",    s.maxConnectionsPerIP);
    field.choice("ipLookupMode",    s.ipLookupMode.value, {"ip4", "ip6", "ip4ip6", "ip6ip4"}, s.ipLookupMode.value);
    odbcFields(field, s);
}

void odbcFields(Fields& field, MailServerSettings& s) {
    field("useODBC",           s.useODBC);
    field("odbcTable",         s.odbcTable);
    field("odbcDomainColumn",  s.odbcDomainField);
    field("odbcUserColumn",    s.odbcUserField);
    field("odbcPassColumn",    s.odbcPassField);
    field("odbcInGroupColumn", s.odbcInGroupField);
    field("odbcEnabledColumn", s.odbcEnabledField);
    field("odbcDirColumn",     s.odbcDirField);
    connectString(field, "odbcConnectString", s.odbcConnectString);
}
// clang-format on

BaseVM getGeneral(RAApi& api) { return showSettings<MailServerSettings>(api, generalFields); }

BaseVM postGeneral(RAApi& api) {
    const Status saved = updateFromForm<MailServerSettings>(api, generalFields);
    api.logOutcome("Update General Settings", {}, saved);
    if (std::string& own = api.session().adminPassword; saved && api.form().hasField("adminPass"))
        own = unmaskPassword(api.form().getField("adminPass"), own);
    const bool locked = !saved && (saved.error() == MessageId::generalSettingsNotUpdatedAccountsEdited ||
                                   saved.error() == MessageId::serverSettingsNotLoadedAccountsEdited);
    if (!saved && !locked) return makeRefusal(saved, generalErrors);
    return makeResponse({{"locked", locked}, {"reinitRequired", !locked}});
}

}  // namespace ovx
