#include "remoteadmin/api_paths.h"

#include <algorithm>

#include "remoteadmin/accounts/accounts_api.h"
#include "remoteadmin/jobs/jobs_api.h"
#include "remoteadmin/settings/settings_api.h"
#include "remoteadmin/state/state_api.h"
#include "remoteadmin/status_api.h"
namespace ovx {
namespace {

// clang-format off
constexpr ApiPath paths[] = {
    // path                             GET                             POST
    {"reinitialise",                    nullptr,                        postReinitialise},

    // Settings
    {"general",                         getGeneral,                     postGeneral},
    {"logging",                         getLogging,                     postLogging},
    {"messages",                        getMessages,                    postMessages},
    {"remoteadmin",                     getRemoteAdmin,                 postRemoteAdmin},
    {"smtp",                            getSMTP,                        postSMTP},
    {"pop3",                            getPOP3,                        postPOP3},
    {"imap4",                           getIMAP4,                       postIMAP4},
    {"webmail",                         getWebMail,                     postWebMail},
    {"ldap",                            getLDAP,                        postLDAP},
    {"outmail",                         getOutMail,                     postOutMail},
    {"pop3retrievals",                  getPOP3Retrievals,              postPOP3Retrievals},
    {"spam",                            getSPAM,                        postSPAM},
    {"contentfiltering",                getContentFiltering,            postContentFiltering},
    {"antivirusfiltering",              getAntivirusFiltering,          postAntivirusFiltering},
    {"wizardservices",                  getWizardServices,              postWizardServices},
    {"wizardstaticroute",               getWizardStaticRoute,           postWizardStaticRoute},
    {"antivirusfiltering\\testscanner", nullptr,                        postAntivirusScannerTest},
    {"antivirusfiltering\\catalog",     getAntivirusFilteringCatalog,   nullptr},
    {"contentfiltering\\catalog",       getContentFilteringCatalog,     nullptr},
    {"spam\\rblpresets",                getSPAMRBLPresets,              nullptr},
    {"countries",                       getCountries,                   nullptr},
    {"languages",                       getLanguages,                   nullptr},

    // What the running server holds
    {"serverlogs",                      getServerLogs,                  nullptr},
    {"serverlogs\\content",             getServerLogContent,            nullptr},
    {"serverlogsdelete",                nullptr,                        postServerLogsDelete},
    {"accountlogs",                     getAccountLogs,                 nullptr},
    {"accountlogs\\content",            getAccountLogContent,           nullptr},
    {"accountlogsdelete",               nullptr,                        postAccountLogsDelete},
    {"loggedinusers",                   getLoggedInUsers,               nullptr},
    {"blockedips",                      getBlockedIPs,                  nullptr},
    {"blockedipsdelete",                nullptr,                        postBlockedIPsDelete},
    {"blockedipsdownload",              getHandedFile,                  postBlockedIPsDownload},
    {"outmailclearqueue",               nullptr,                        postClearQueue},
    {"certificates",                    getCertificates,                nullptr},
    {"certificatescreate",              nullptr,                        postCertificatesCreate},
    {"certificatesimport",              nullptr,                        postCertificatesImport},
    {"certificatesdelete",              nullptr,                        postCertificatesDelete},
    {"outmailgetdkimkey",               nullptr,                        postGetDKIMKey},
    {"outmailgeneratedkimkey",          nullptr,                        postGenerateDKIMKey},
    {"browse",                          getBrowse,                      nullptr},

    // Tests
    {"outmailtestdns\\start",           nullptr,                        postTestDNS},
    {"outmailtestdkimtxt\\start",       nullptr,                        postTestDKIMTxt},
    {"outmailtestroute\\start",         nullptr,                        postTestRoute},
    {"outmailtestretrievals\\start",    nullptr,                        postTestRetrieval},
    {"outmaillookup\\start",            nullptr,                        postLookup},
    {"mailinglisttest\\start",          nullptr,                        postMailingListTest},
    {"diagnosticsreport\\start",        nullptr,                        postDiagnostics},
    {"outmailtest\\status",             getTestStatus,                  postTestStop},
    {"outmailtest\\stop",               getTestStatus,                  postTestStop},

    // Tools; all their paths for status and stop mean the same job
    {"backupexport\\estimate",          nullptr,                        postBackupEstimate},
    {"backupexport\\start",             nullptr,                        postBackupExport},
    {"backupexport\\download",          getBackupDownload,              postBackupExport},
    {"backupexport\\link",              getBackupLink},
    {"backupexport\\status",            getToolStatus,                  postToolStop},
    {"backupexport\\stop",              getToolStatus,                  postToolStop},
    {"backuprestore\\upload",           getBackupUpload,                postBackupUpload},
    {"backuprestore\\read",             nullptr,                        postBackupRead},
    {"backuprestore\\start",            nullptr,                        postBackupRestore},
    {"backuprestore\\status",           getToolStatus,                  postToolStop},
    {"backuprestore\\stop",             getToolStatus,                  postToolStop},
    {"cleanup\\scan",                   nullptr,                        postCleanupScan},
    {"cleanup\\delete",                 nullptr,                        postCleanupDelete},
    {"cleanup\\status",                 getToolStatus,                  postToolStop},
    {"cleanup\\stop",                   getToolStatus,                  postToolStop},
    {"ovxtransfer\\start",              nullptr,                        postOVXTransfer},
    {"ovxtransfer\\status",             getToolStatus,                  postToolStop},
    {"ovxtransfer\\stop",               getToolStatus,                  postToolStop},
    {"odbctransfer\\start",             nullptr,                        postODBCTransfer},
    {"odbctransfer\\status",            getToolStatus,                  postToolStop},
    {"odbctransfer\\stop",              getToolStatus,                  postToolStop},
    {"bayesautolearn\\start",           nullptr,                        postBayesAutoLearn},
    {"bayesaddspam\\start",             nullptr,                        postBayesAddSpam},
    {"bayesaddnonspam\\start",          nullptr,                        postBayesAddNonSpam},
    {"bayes\\status",                   getToolStatus,                  postToolStop},
    {"bayes\\stop",                     getToolStatus,                  postToolStop},
    {"bayesstatus",                     getBayesStatus,                 nullptr},
    {"bayesreset",                      nullptr,                        postBayesReset},
    {"bayesremove",                     nullptr,                        postBayesRemove},
    {"odbc\\testdatabase",              nullptr,                        postODBCTestDatabase},
    {"odbc\\createtables",              nullptr,                        postODBCCreateTables},
    {"configurationreport",             getHandedFile,                  postConfigurationReport},

    // Accounts
    {"domains",                         getDomains,                     postDomainsDelete},
    {"domains\\delete",                 getDomains,                     postDomainsDelete},
    {"domain",                          getDomain,                      postDomain},
    {"groups",                          getGroups,                      postGroupsDelete},
    {"groups\\delete",                  getGroups,                      postGroupsDelete},
    {"group",                           getGroup,                       postGroup},
    {"users",                           getUsers,                       postUsersDelete},
    {"users\\delete",                   getUsers,                       postUsersDelete},
    {"users\\people",                   getUsersPeople,                 nullptr},
    {"users\\move",                     nullptr,                        postUsersMove},
    {"user",                            getUser,                        postUser},
    {"user\\clone",                     nullptr,                        postUserClone},
    {"user\\directories",               getUserDirectories,             nullptr},
    {"user\\addressbookimport",         nullptr,                        postUserAddressBookImport},
    {"user\\addressbookexport",         getHandedFile,                  postUserAddressBookExport},
    {"wizarduser",                      getWizardUser,                  postWizardUser},
    {"importuserscsv",                  nullptr,                        postImportUsersCSV},
    {"exportuserscsv",                  getHandedFile,                  postExportUsersCSV},
    {"mailinglists",                    getMailingLists,                postMailingListsDelete},
    {"mailinglists\\delete",            getMailingLists,                postMailingListsDelete},
    {"mailinglists\\move",              nullptr,                        postMailingListsMove},
    {"mailinglist",                     getMailingList,                 postMailingList},
    {"sharedaddressbooks",              getSharedAddressBooks,          postSharedAddressBooksDelete},
    {"sharedaddressbooks\\delete",      getSharedAddressBooks,          postSharedAddressBooksDelete},
    {"sharedaddressbook",               getSharedAddressBook,           postSharedAddressBook},
    {"sharedaddressbook\\addusers",     nullptr,                        postSharedAddressBookAddUsers},
    {"sharedaddressbook\\import",       nullptr,                        postSharedAddressBookImport},
    {"sharedaddressbook\\export",       getHandedFile,                  postSharedAddressBookExport},
    {"accounts\\users",                 getUserNames,                   nullptr},
    {"accounts\\domains",               getDomainNames,                 nullptr},
    {"accounts\\groups",                getGroupNames,                  nullptr},
    {"accounts\\sharedaddressbooks",    getSharedAddressBookNames,      nullptr},
};
// clang-format on

}  // namespace

std::span<const ApiPath> allApiPaths() { return paths; }

const ApiPath* findApiPath(std::string_view name) {
    const auto* found = std::ranges::find(paths, name, &ApiPath::name);
    return found == std::end(paths) ? nullptr : found;
}

}  // namespace ovx
