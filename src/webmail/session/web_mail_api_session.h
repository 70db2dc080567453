#pragma once
#include <string_view>

#include "webmail/session/session_data.h"
#include "webmail/session/temporary_file.h"
#include "webmail/session/web_mail_api.h"
namespace ovx {

// A request of somebody who has logged in. An endpoint sees it only once the session has passed its check.
class WebMailApiSession : public WebMailApi {
public:
    WebMailApiSession(const WebMailContext& context, HTTPCall& call, WebMailSessionData& session)
        : WebMailApi(context, call), session_(session) {}

    WebMailSessionData& session() const { return session_; }
    AccountControl& account() const { return session_.account(); }
    Result<AddressBook> loadWholeAddressBook() const;  // with what the account's group shares, so never to be saved

    // --- Downloads: the file goes out in place of the envelope that these answer, unless it cannot be read. Whatever
    // it holds, the browser is told to run none of it and to keep no copy.
    BaseVM sendFile(std::string_view path, std::string_view extension) const;
    BaseVM sendFile(TemporaryFile file, std::string_view extension) const;
    BaseVM sendHandedFile(std::string_view path) const;  // one of `WebMailSessionData::createHandedFile`

private:
    WebMailSessionData& session_;
};

}  // namespace ovx
