#pragma once
#include "webmail/session/web_mail_api_session.h"

// Reading and sorting mail. Messages go by their numbers in the folder that "folder" has last shown.
namespace ovx {

// --- folder_tree.cpp
BaseVM getFolders(WebMailApiSession& api);

// --- folder_changes.cpp
BaseVM postFoldersNew(WebMailApiSession& api);
BaseVM postFoldersRename(WebMailApiSession& api);
BaseVM postFoldersDelete(WebMailApiSession& api);  // with all below it
BaseVM postFoldersEmpty(WebMailApiSession& api);
BaseVM postFoldersRead(WebMailApiSession& api);

// --- message_list.cpp
BaseVM getFolder(WebMailApiSession& api);

// --- message_changes.cpp
BaseVM postFolderRead(WebMailApiSession& api);
BaseVM postFolderUnread(WebMailApiSession& api);
BaseVM postFolderMove(WebMailApiSession& api);
BaseVM postFolderDelete(WebMailApiSession& api);
BaseVM postFolderMoveEmails(WebMailApiSession& api);  // all of any folder

// --- message_view.cpp
BaseVM getEmail(WebMailApiSession& api);
FileAnswer sendEmailAttachment(WebMailApiSession& api);
FileAnswer sendHandedFile(WebMailApiSession& api);  // the text of a message, or an exported address book

// --- read_receipts.cpp: the reader's answer to the question whether to send one
BaseVM postEmailReadReceipt(WebMailApiSession& api);
BaseVM postEmail(WebMailApiSession& api);  // the same, at the address of the view

// --- block_sender.cpp
BaseVM postEmailBlockSender(WebMailApiSession& api);
bool canBlockSender(AccountControl& account, const EmailAddress& sender);

}  // namespace ovx
