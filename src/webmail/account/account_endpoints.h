#pragma once
#include "webmail/session/web_mail_api_session.h"

// The pages on which somebody looks after his account. A GET answers a token for what it shows, and a POST with that
// changes what was changed there (http/shown_forms.h). One without a token is about the item that the last GET chose.
namespace ovx {

// --- navigation.cpp: what the frame around every page needs
BaseVM getNavbar(WebMailApiSession& api);  // the user's names, and the pages that the account may edit
BaseVM getLanguages(WebMailApi& api);
BaseVM getLanguage(WebMailApiSession& api);
BaseVM postLanguage(WebMailApiSession& api);

// --- address_book_page.cpp: shared books are shown with the user's own, and never changed
BaseVM getAddressBook(WebMailApiSession& api);
BaseVM getAddressBookContact(WebMailApiSession& api);
BaseVM postAddressBookContact(WebMailApiSession& api);
BaseVM getAddressBookGroup(WebMailApiSession& api);
BaseVM postAddressBookGroup(WebMailApiSession& api);
BaseVM postAddressBookDeleteContacts(WebMailApiSession& api);
BaseVM postAddressBookDeleteGroups(WebMailApiSession& api);
BaseVM postAddressBookExport(WebMailApiSession& api);

// --- address_book_import.cpp: the steps in their order
BaseVM getAddressBookImport(WebMailApiSession& api);
BaseVM postAddressBookImportFormat(WebMailApiSession& api);
BaseVM postAddressBookImportFile(WebMailApiSession& api);
BaseVM postAddressBookImportMap(WebMailApiSession& api);
BaseVM postAddressBookImportOverwrite(WebMailApiSession& api);

// --- options_page.cpp
BaseVM getPersonalInformation(WebMailApiSession& api);
BaseVM postPersonalInformation(WebMailApiSession& api);
BaseVM getAccountOptions(WebMailApiSession& api);
BaseVM postAccountOptions(WebMailApiSession& api);
BaseVM postChangePassword(WebMailApiSession& api);
bool canEditPassword(WebMailApiSession& api);

// --- auto_response_page.cpp
BaseVM getAutoResponse(WebMailApiSession& api);
BaseVM postAutoResponse(WebMailApiSession& api);
BaseVM getAutoResponseDefault(WebMailApiSession& api);

// --- signatures_page.cpp
BaseVM getSignatures(WebMailApiSession& api);
BaseVM postSignatures(WebMailApiSession& api);
BaseVM getSignaturesDefaultNew(WebMailApiSession& api);
BaseVM getSignaturesDefaultReply(WebMailApiSession& api);

// --- filters_page.cpp: the first begins a draft, the second saves it, and the others change only the draft
BaseVM getFilters(WebMailApiSession& api);
BaseVM postFilters(WebMailApiSession& api);
BaseVM getFiltersCustomFilter(WebMailApiSession& api);
BaseVM postFiltersCustomFilter(WebMailApiSession& api);
BaseVM postFiltersCustomFilterMoveUp(WebMailApiSession& api);
BaseVM postFiltersCustomFilterMoveDown(WebMailApiSession& api);
BaseVM postFiltersCustomFiltersDelete(WebMailApiSession& api);
BaseVM postFiltersBlockListAddress(WebMailApiSession& api);
BaseVM postFiltersBlockListAddressesDelete(WebMailApiSession& api);

// --- retrievals_page.cpp: indexes are those of the list that was shown
BaseVM getPop3Retrievals(WebMailApiSession& api);
BaseVM postPop3RetrievalsDelete(WebMailApiSession& api);
BaseVM getPop3Retrieval(WebMailApiSession& api);
BaseVM postPop3Retrieval(WebMailApiSession& api);
BaseVM postPop3RetrievalTrigger(WebMailApiSession& api);

// --- file_store_page.cpp
BaseVM getFileStore(WebMailApiSession& api);
BaseVM postFileStoreUpload(WebMailApiSession& api);
BaseVM postFileStoreDelete(WebMailApiSession& api);
FileAnswer sendFileStoreFile(WebMailApiSession& api);

// --- domain_admin_page.cpp
BaseVM getDomainAdmin(WebMailApiSession& api);
BaseVM getDomainAdminPeople(WebMailApiSession& api);  // what the users are called, a part at a time
BaseVM postDomainAdminDelete(WebMailApiSession& api);

// --- user_page.cpp: a user as the administrator of his domain edits him
BaseVM getUser(WebMailApiSession& api);
BaseVM postUser(WebMailApiSession& api);
BaseVM postUserAlias(WebMailApiSession& api);  // these two change only what the page shows
BaseVM postUserAliasesDelete(WebMailApiSession& api);

}  // namespace ovx
