#pragma once
#include "remoteadmin/ra_api.h"

// The endpoints that show and change settings. A GET answers all keys of a record; a POST changes those that it names.
namespace ovx {

BaseVM getGeneral(RAApi& api);
BaseVM postGeneral(RAApi& api);
BaseVM getLogging(RAApi& api);
BaseVM postLogging(RAApi& api);
BaseVM getMessages(RAApi& api);
BaseVM postMessages(RAApi& api);

// --- Services ---
BaseVM getRemoteAdmin(RAApi& api);
BaseVM postRemoteAdmin(RAApi& api);
BaseVM getSMTP(RAApi& api);
BaseVM postSMTP(RAApi& api);
BaseVM getPOP3(RAApi& api);
BaseVM postPOP3(RAApi& api);
BaseVM getIMAP4(RAApi& api);
BaseVM postIMAP4(RAApi& api);
BaseVM getWebMail(RAApi& api);
BaseVM postWebMail(RAApi& api);
BaseVM getLDAP(RAApi& api);
BaseVM postLDAP(RAApi& api);
BaseVM getOutMail(RAApi& api);
BaseVM postOutMail(RAApi& api);
BaseVM getPOP3Retrievals(RAApi& api);
BaseVM postPOP3Retrievals(RAApi& api);

// --- Filters ---
BaseVM getSPAM(RAApi& api);
BaseVM postSPAM(RAApi& api);
BaseVM getContentFiltering(RAApi& api);
BaseVM postContentFiltering(RAApi& api);
BaseVM getAntivirusFiltering(RAApi& api);
BaseVM postAntivirusFiltering(RAApi& api);
BaseVM postAntivirusScannerTest(RAApi& api);  // of one that need not be saved

// --- First steps ---
BaseVM getWizardServices(RAApi& api);
BaseVM postWizardServices(RAApi& api);
BaseVM getWizardStaticRoute(RAApi& api);
BaseVM postWizardStaticRoute(RAApi& api);

// --- What there is to choose from ---
BaseVM getSPAMRBLPresets(RAApi& api);
BaseVM getContentFilteringCatalog(RAApi& api);
BaseVM getAntivirusFilteringCatalog(RAApi& api);
BaseVM getCountries(RAApi& api);
BaseVM getLanguages(RAApi& api);

}  // namespace ovx
