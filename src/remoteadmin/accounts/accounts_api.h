#pragma once
#include "remoteadmin/ra_api.h"

// The endpoints for all that the registry keeps. A GET without a name answers a new record; a POST creates one, or
// changes the one that its "original..." keys name. Changes are in force at once, and a refused one leaves nothing.
namespace ovx {

BaseVM getDomains(RAApi& api);
BaseVM postDomainsDelete(RAApi& api);
BaseVM getDomain(RAApi& api);
BaseVM postDomain(RAApi& api);

BaseVM getGroups(RAApi& api);
BaseVM postGroupsDelete(RAApi& api);
BaseVM getGroup(RAApi& api);
BaseVM postGroup(RAApi& api);

BaseVM getUsers(RAApi& api);
BaseVM getUsersPeople(RAApi& api);  // what they are called, a part at a time
BaseVM postUsersDelete(RAApi& api);
BaseVM postUsersMove(RAApi& api);
BaseVM getUser(RAApi& api);
BaseVM postUser(RAApi& api);
BaseVM postUserClone(RAApi& api);
BaseVM getUserDirectories(RAApi& api);
BaseVM getWizardUser(RAApi& api);
BaseVM postWizardUser(RAApi& api);
BaseVM postImportUsersCSV(RAApi& api);
BaseVM postExportUsersCSV(RAApi& api);

BaseVM getMailingLists(RAApi& api);
BaseVM postMailingListsDelete(RAApi& api);
BaseVM postMailingListsMove(RAApi& api);
BaseVM getMailingList(RAApi& api);
BaseVM postMailingList(RAApi& api);

BaseVM getSharedAddressBooks(RAApi& api);
BaseVM postSharedAddressBooksDelete(RAApi& api);
BaseVM getSharedAddressBook(RAApi& api);
BaseVM postSharedAddressBook(RAApi& api);

// --- Contacts for a form and from it; these store nothing ---
BaseVM postSharedAddressBookAddUsers(RAApi& api);
BaseVM postSharedAddressBookImport(RAApi& api);
BaseVM postSharedAddressBookExport(RAApi& api);
BaseVM postUserAddressBookImport(RAApi& api);
BaseVM postUserAddressBookExport(RAApi& api);

// --- Names to choose from ---
BaseVM getUserNames(RAApi& api);
BaseVM getDomainNames(RAApi& api);
BaseVM getGroupNames(RAApi& api);
BaseVM getSharedAddressBookNames(RAApi& api);

}  // namespace ovx
