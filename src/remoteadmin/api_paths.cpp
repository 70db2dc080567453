#include "remoteadmin/api_paths.h"

#include <algorithm>

#include "remoteadmin/settings/settings_api.h"
#include "remoteadmin/state/state_api.h"
#include "remoteadmin/status_api.h"
namespace ovx {
namespace {

// clang-format off
constexpr ApiPath paths[] = {
    // path                             GET                             POST
    {"status",                          getStatus,                      nullptr},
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

    // Accounts
};
// clang-format on

}  // namespace

std::span<const ApiPath> allApiPaths() { return paths; }

const ApiPath* findApiPath(std::string_view name) {
    const auto* found = std::ranges::find(paths, name, &ApiPath::name);
    return found == std::end(paths) ? nullptr : found;
}

}  // namespace ovx
