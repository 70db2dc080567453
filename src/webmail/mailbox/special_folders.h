#pragma once
#include <string>

#include "webmail/session/web_mail_api_session.h"
namespace ovx {

// The names of the folders that have a purpose. One whose option is off has none.
struct SpecialFolders {
    explicit SpecialFolders(WebMailApiSession& api) {
        const AccountOptions& options = api.session().accountOptions();
        const WebMailSettings& settings = api.settings();
        if (options.useSaveDraftsIntoDir) drafts = options.saveDraftsIntoDir;
        if (options.useSaveCopiesOfSentToDir) sent = options.saveCopiesOfSentToDir;
        if (options.usePutDeletedIntoDir) deleted = options.putDeletedIntoDir;
        if (settings.useArchiveButton) archive = settings.archiveButtonToDir;
        if (settings.useJunkButton) junk = settings.junkButtonToDir;
    }

    std::string inbox{inboxName}, drafts, sent, deleted, archive, junk;
};

// Who fetches a picture from the web tells its sender that he has read the mail. In the folder for junk nobody does
// unless he asks, whether or not there is a button that moves mail there.
inline bool showsWebPictures(WebMailApiSession& api) {
    return !equalsNoCase(api.folder().getName(), api.settings().junkButtonToDir) || api.query("webPictures") == "true";
}

}  // namespace ovx
