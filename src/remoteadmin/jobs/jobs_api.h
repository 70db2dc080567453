#pragma once
#include "remoteadmin/ra_api.h"

// The endpoints that run tests and tools. One that starts a job answers at once and leaves it in a slot of the session.
namespace ovx {

// --- The slots: a GET tells how the job does, a POST stops and forgets it ---
BaseVM getTestStatus(RAApi& api);
BaseVM postTestStop(RAApi& api);
BaseVM getToolStatus(RAApi& api);
BaseVM postToolStop(RAApi& api);

// --- Jobs for the slot of tests ---
BaseVM postTestRetrieval(RAApi& api);
BaseVM postTestDNS(RAApi& api);
BaseVM postTestRoute(RAApi& api);
BaseVM postTestDKIMTxt(RAApi& api);
BaseVM postLookup(RAApi& api);
BaseVM postMailingListTest(RAApi& api);
BaseVM postDiagnostics(RAApi& api);

// --- Jobs for the slot of tools ---
BaseVM postBackupEstimate(RAApi& api);
BaseVM postBackupExport(RAApi& api);
BaseVM postBackupRead(RAApi& api);
BaseVM postBackupRestore(RAApi& api);
BaseVM postCleanupScan(RAApi& api);
BaseVM postCleanupDelete(RAApi& api);
BaseVM postOVXTransfer(RAApi& api);
BaseVM postODBCTransfer(RAApi& api);
BaseVM postBayesAutoLearn(RAApi& api);
BaseVM postBayesAddSpam(RAApi& api);
BaseVM postBayesAddNonSpam(RAApi& api);

// --- What needs no slot ---
FileAnswer getBackupDownload(RAApi& api);
BaseVM getBackupLink(RAApi& api);
BaseVM getBackupUpload(RAApi& api);  // how large it may be
BaseVM postBackupUpload(RAApi& api);
std::uint64_t getLargestBackupUpload();  // as the disk has room for it
BaseVM postConfigurationReport(RAApi& api);
BaseVM postODBCTestDatabase(RAApi& api);
BaseVM postODBCCreateTables(RAApi& api);
BaseVM getBayesStatus(RAApi& api);
BaseVM postBayesReset(RAApi& api);
BaseVM postBayesRemove(RAApi& api);

}  // namespace ovx
