#pragma once
#include <mutex>
#include <string_view>

#include "http/session_links.h"
#include "webmail/session/session_data.h"
#include "webmail/session/temporary_file.h"
#include "webmail/session/web_mail_api.h"
namespace ovx {
class MailReader;

// A request of somebody who has logged in. An endpoint sees it only once the session has passed its check.
class WebMailApiSession : public WebMailApi {
public:
    WebMailApiSession(const WebMailContext& context, HTTPCall& call, WebMailSessionData& session)
        : WebMailApi(context, call), session_(session), turn_(context.largeTexts, std::defer_lock) {}

    WebMailSessionData& session() const { return session_; }
    AccountControl& account() const { return session_.account(); }
    ShownForms& shown() const { return session_.shown(); }
    const SessionLinks& links() const { return *call().links; }
    // The folder that the request's messages lie in. A page names it with "folder" in the address, since another tab
    // may have turned the session to another one; else it is the one that the session looked at last. One that is
    // missing has no name and no messages.
    const FolderView& folder();
    const std::string& userName() const { return call().user.who; }  // the account's address in small letters
    bool mayWriteTo(const EmailAddress& address) const;
    Result<std::string> nameInFrom() const;            // none where nobody has checked what its users call themselves
    Result<AddressBook> loadWholeAddressBook() const;  // with what the account's group shares, so never to be saved

    // --- Large texts take many times their size while somebody works on one, and what is made of them fills memory or
    // the disk until a browser has read it, which nothing makes it do.

    // Before the work: until the reply is made, nobody else works on a large text. True when it may have had to wait.
    bool beginText(std::uint64_t size);
    // While a page is written that is to be fetched later, with its size so far. False when there is no room for it.
    [[nodiscard]] bool growPage(const std::string& path, std::uint64_t size);
    // The reply, or in its place that it is too much at a time.
    void replyWith(FileAnswer answer);

    // --- Downloads, with an empty envelope for what cannot be read. Whatever the file holds, the browser is told to
    // run none of it and to keep no copy.
    FileAnswer sendFile(std::string_view path, std::string_view extension) const;
    FileAnswer sendPart(const MailReader& message, int part) const;
    FileAnswer sendHandedFile(std::string_view path) const;  // one of `WebMailSessionData::createHandedFile`

private:
    void holdUntilSent(const std::shared_ptr<LargeReplies::Reply>& room) const;

    WebMailSessionData& session_;
    std::optional<FolderView> otherFolder_;  // than the session's
    std::unique_lock<std::mutex> turn_;      // at a large text
    std::uint64_t pageRoom_ = 131'072;       // a small page needs none
};

}  // namespace ovx
