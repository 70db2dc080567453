#pragma once
#include "remoteadmin/ra_api.h"

// The endpoints for what the running server holds besides settings and accounts.
namespace ovx {

// --- Logs ---
BaseVM getServerLogs(RAApi& api);
BaseVM getServerLogContent(RAApi& api);
BaseVM postServerLogsDelete(RAApi& api);
BaseVM getAccountLogs(RAApi& api);
BaseVM getAccountLogContent(RAApi& api);
BaseVM postAccountLogsDelete(RAApi& api);

// --- Who is in, who is kept out, and what waits ---
BaseVM getLoggedInUsers(RAApi& api);
BaseVM getBlockedIPs(RAApi& api);
BaseVM postBlockedIPsDelete(RAApi& api);
BaseVM postBlockedIPsDownload(RAApi& api);
BaseVM postClearQueue(RAApi& api);

// --- Certificates and keys ---
FileAnswer getCertificates(RAApi& api);  // their list, or the file of the one that the query names
BaseVM postCertificatesCreate(RAApi& api);
BaseVM postCertificatesImport(RAApi& api);
BaseVM postCertificatesDelete(RAApi& api);
BaseVM postGetDKIMKey(RAApi& api);
BaseVM postGenerateDKIMKey(RAApi& api);

BaseVM getBrowse(RAApi& api);  // a folder of the server's machine, for choosing a path

}  // namespace ovx
