#pragma once
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "webmail/compose/web_mail_compose.h"
namespace ovx {

// The mails that a session is writing: all tabs of a browser share it, and each may write one. The form tells its page
// the number of its mail, and every request about that mail names it, or files would go out with another one.
class MailsBeingWritten {
public:
    static MailsBeingWritten& of(WebMailApiSession& api) { return api.session().workingCopy<MailsBeingWritten>(); }

    // Whoever puts his mail together again names the former number, which ends. Of too many, the one that was left
    // alone longest is dropped.
    WebMailCompose& begin(WebMailApiSession& api);
    // The one that the request is about; null when it is not at hand any more, and its page must put it together again.
    // Files that the page does not show any more are dropped.
    // A request without a number, as scripts may send it, is about the one that was begun last.
    WebMailCompose* find(WebMailApiSession& api);
    // The names of all files that the page shows beside the text or in it; nothing when the request does not say.
    static std::optional<std::vector<std::string>> shownFiles(const WebMailApiSession& api);
    void end(const WebMailCompose& mail);

    // Whichever has the picture that this link shows.
    const ComposeAttachmentFile* findLinked(WebMailApiSession& api, const std::string& name,
                                            const std::string& fingerprint);

private:
    std::list<WebMailCompose>::iterator find(std::string_view number);

    std::list<WebMailCompose> mails_;  // the one that was used last stands last
    std::string last_;                 // the number of the one that was begun last
};

}  // namespace ovx
