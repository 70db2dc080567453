#include "remoteadmin/api_paths.h"

#include "net/dns/name_resolution.h"
#include "testing/net/dns_test_server.h"
#include "testing/remoteadmin/test_admin.h"
namespace ovx {
namespace {

// By what a reply is known: a key or value in it, or the action of its log line. "-" is the empty envelope.
struct Expected {
    std::string path, get, post;
};

std::vector<Expected> expectedPaths() {
    // clang-format off
    std::vector<Expected> all{
        {"status",                         "services",               "-"},
        {"reinitialise",                   "-",                      "success"},
        {"general",                        "primaryDomain",          "locked"},
        {"logging",                        "fileSizeKB",             "Update Logging Settings"},
        {"messages",                       "messages",               "Update Messages"},
        {"remoteadmin",                    "sslCertificates",        "Update Remote Admin Settings"},
        {"smtp",                           "authPass",               "Update SMTP Settings"},
        {"pop3",                           "sslCertificates",        "Update POP3 Settings"},
        {"imap4",                          "subscribeAutomatically", "Update IMAP4 Settings"},
        {"webmail",                        "signupDomains",          "Update WebMail Settings"},
        {"ldap",                           "databases",              "Update LDAP Settings"},
        {"outmail",                        "staticRoutes",           "Update OutMail Settings"},
        {"pop3retrievals",                 "account-domains",        "Update POP3Retr Settings"},
        {"spam",                           "spamRBLs",               "Update SPAM Settings"},
        {"contentfiltering",               "rules",                  "Update Content Filtering Settings"},
        {"antivirusfiltering",             "scanners",               "Update Antivirus Filtering Settings"},
        {"wizardservices",                 "useOutMail",             "Update Wizard Services"},
        {"wizardstaticroute",              "locked",                 "errorWizardStaticRouteInvalidDomain"},
        {"antivirusfiltering/testscanner", "-",                      "Test Antivirus Scanner"},
        {"antivirusfiltering/catalog",     "approvedScanners",       "-"},
        {"contentfiltering/catalog",       "ruleNotify",             "-"},
        {"spam/rblpresets",                "rbl",                    "-"},
        {"countries",                      "countries",              "-"},
        {"languages",                      "languages",              "-"},
        {"serverlogs",                     "sizeKB",                 "-"},
        {"serverlogs/content",             "errorLogFileUnavailable", "-"},
        {"serverlogsdelete",               "-",                      "Delete Server Logs"},
        {"accountlogs",                    "files",                  "-"},
        {"accountlogs/content",            "content",                "-"},
        {"accountlogsdelete",              "-",                      "Delete Account Logs"},
        {"loggedinusers",                  "users",                  "-"},
        {"blockedips",                     "ips",                    "-"},
        {"blockedipsdelete",               "-",                      "releasedCount"},
        {"blockedipsdownload",             "-",                      "Download Blocked IPs"},
        {"outmailclearqueue",              "-",                      "deleteCount"},
        {"certificates",                   "details",                "-"},
        {"certificatescreate",             "-",                      "errorCreateCertificateFailed"},
        {"certificatesimport",             "-",                      "errorImportCertificateFailed"},
        {"certificatesdelete",             "-",                      "Delete SSL Certificates"},
        {"outmailgetdkimkey",              "-",                      "publicKey"},
        {"outmailgeneratedkimkey",         "-",                      "errorGenerateDKIMKeyFailed"},
        {"browse",                         "drives",                 "-"},
        {"outmailtestdns/start",           "-",                      "dns"},
        {"outmailtestdkimtxt/start",       "-",                      "Test DKIM TXT Record"},
        {"outmailtestroute/start",         "-",                      "route"},
        {"outmailtestretrievals/start",    "-",                      "retrievals"},
        {"outmaillookup/start",            "-",                      "Lookup"},
        {"mailinglisttest/start",          "-",                      "mailinglist"},
        {"diagnosticsreport/start",        "-",                      "diagnostics"},
        {"backupexport/estimate",          "-",                      "backup-estimate"},
        {"backupexport/start",             "-",                      "errorBackupExportInvalidPath"},
        {"backupexport/download",          "-",                      "errorBackupExportInvalidPath"},
        {"backupexport/link",              "link",                   "-"},
        {"backuprestore/upload",           "mostBytes",              "errorBackupRestoreFailed"},
        {"backuprestore/read",             "-",                      "errorBackupRestoreInvalidPath"},
        {"backuprestore/start",            "-",                      "errorBackupRestoreInvalidPath"},
        {"cleanup/scan",                   "-",                      "cleanup-scan"},
        {"cleanup/delete",                 "-",                      "errorCleanupDeleteFailed"},
        {"ovxtransfer/start",              "-",                      "errorOVXTransferInvalidPath"},
        {"odbctransfer/start",             "-",                      "errorODBCTransferFailed"},
        {"odbc/testdatabase",              "-",                      "Test ODBC Database"},
        {"odbc/createtables",              "-",                      "Create ODBC Database Table"},
        {"configurationreport",            "-",                      "Configuration Report"},
        {"bayesstatus",                    "status",                 "-"},
        {"bayesautolearn/start",           "-",                      "Bayesian Auto-Learn"},
        {"bayesaddspam/start",             "-",                      "Bayesian Add SPAM"},
        {"bayesaddnonspam/start",          "-",                      "Bayesian Add Non-SPAM"},
        {"bayesreset",                     "-",                      "Reset Bayesian Database"},
        {"bayesremove",                    "-",                      "Remove Expired Bayesian Tokens"},
        {"domains",                        "domains",                "Delete Domains"},
        {"domains/delete",                 "domains",                "Delete Domains"},
        {"domain",                         "domainDir",              "errorDomainInvalidName"},
        {"groups",                         "groups",                 "Delete Groups"},
        {"groups/delete",                  "groups",                 "Delete Groups"},
        {"group",                          "isDefault",              "errorGroupInvalidName"},
        {"users",                          "canAddUser",             "Delete Users"},
        {"users/delete",                   "canAddUser",             "Delete Users"},
        {"users/people",                   "last",                   "-"},
        {"users/move",                     "-",                      "Move Users"},
        {"user",                           "userDirectory",          "errorUserNoneExistsDomain"},
        {"user/clone",                     "-",                      "Clone User"},
        {"user/directories",               "directories",            "-"},
        {"user/addressbookimport",         "-",                      "errorFileUpload"},
        {"user/addressbookexport",         "-",                      "Export User Address Book"},
        {"wizarduser",                     "locked",                 "Create Wizard User"},
        {"importuserscsv",                 "-",                      "errorImportUsersCSVFailed"},
        {"exportuserscsv",                 "-",                      "errorExportUsersCSVFailed"},
        {"mailinglists",                   "canAddMailingList",      "Delete Mailing Lists"},
        {"mailinglists/delete",            "canAddMailingList",      "Delete Mailing Lists"},
        {"mailinglists/move",              "-",                      "Move Mailing Lists"},
        {"mailinglist",                    "triggerText",            "Create Mailing List"},
        {"sharedaddressbooks",             "sharedAddressBooks",     "Delete Shared Address Books"},
        {"sharedaddressbooks/delete",      "sharedAddressBooks",     "Delete Shared Address Books"},
        {"sharedaddressbook",              "originalName",           "errorSharedAddressBookInvalidName"},
        {"sharedaddressbook/addusers",     "-",                      "Add Users To Shared Address Book"},
        {"sharedaddressbook/import",       "-",                      "errorFileUpload"},
        {"sharedaddressbook/export",       "-",                      "Export Shared Address Book"},
        {"accounts/users",                 "users",                  "-"},
        {"accounts/domains",               "domains",                "-"},
        {"accounts/groups",                "<Default>",              "-"},
        {"accounts/sharedaddressbooks",    "sharedAddressBooks",     "-"},
    };
    // clang-format on
    for (const std::string job :
         {"outmailtest", "backupexport", "backuprestore", "cleanup", "ovxtransfer", "odbctransfer", "bayes"})
        for (const char* last : {"/status", "/stop"}) all.push_back({job + last, "done", "done"});
    return all;
}

TEST_F(RemoteAdminTest, EachPathAnswersWithItsOwnRecord) {
    const DNSTestServer names;
    const NameServerInstead instead(names.address());
    for (const auto& [path, get, post] : expectedPaths()) {
        for (const auto& [isPost, mark] : {std::pair(false, get), std::pair(true, post)}) {
            const std::size_t logged = log().size();
            const std::string reply = (isPost ? admin.post(path) : admin.get(path)).text();
            const bool isKnown =
                containsText(reply, '"' + mark + '"') || containsText(log().substr(logged), "Action=[" + mark + "]");
            EXPECT_TRUE(mark == "-" ? reply == R"({"data":null})" : isKnown) << path << ": " << reply;
        }
        for (const char* slot : {"outmailtest/stop", "cleanup/stop"}) admin.post(slot);  // or the next finds it taken
    }
}

TEST(ApiPaths, EachCanBeFound) {
    for (const ApiPath& path : allApiPaths()) EXPECT_EQ(findApiPath(toLowerCase(path.name)), &path) << path.name;
    EXPECT_EQ(allApiPaths().size() + 1, expectedPaths().size()) << "all but \"status\"";
}

}  // namespace
}  // namespace ovx
