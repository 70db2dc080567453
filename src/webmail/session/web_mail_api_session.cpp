#include "webmail/session/web_mail_api_session.h"

#include "accounts/accounts.h"
#include "core/files/paths.h"
#include "records/store/address_book.h"
namespace ovx {
namespace {

// Strangers write these files.
constexpr std::string_view runNothing =
    "sandbox allow-popups allow-popups-to-escape-sandbox allow-top-navigation-by-user-activation";

void send(HTTPResp& reply, std::string_view path, std::string_view extension, bool isTemporary) {
    if (extension.empty()) extension = "dat";
    // Even without scripts a page can give its address away, through a link with "ping". So it is saved, not shown.
    const std::string_view type = getMimeTypeForExtension(extension);
    const bool isPage = type.ends_with("html") || type.ends_with("xml");
    reply.setFile(path, {.deleteAfterSend = isTemporary,
                         .extension = extension,
                         .headers = isPage ? "Content-Disposition: attachment\r\n" : "",
                         .policy = runNothing});
}

}  // namespace

Result<AddressBook> WebMailApiSession::loadWholeAddressBook() const {
    const auto own = account().loadAddressBook();
    if (!own) return own.status();
    AddressBook whole(AddressBook::noLimit);  // his own limit is none for what others share
    whole.mergeFrom(*own);
    (void)accounts().mergeGroupSharedAddressBooks(account().getGroupName(), whole);
    return whole;
}

BaseVM WebMailApiSession::sendFile(std::string_view path, std::string_view extension) const {
    send(call().reply, path, extension, false);
    return {};
}

BaseVM WebMailApiSession::sendFile(TemporaryFile file, std::string_view extension) const {
    send(call().reply, file.path(), extension, true);
    if (call().reply.isSuccess()) file.release();  // it is the reply's now
    return {};
}

BaseVM WebMailApiSession::sendHandedFile(std::string_view path) const {
    const std::string_view type = getFileExtension(path) == "html" ? "text/html; charset=utf-8" : "";
    session_.handedFiles().send(WebMailSessionData::handedFilesApi, path, call().reply,
                                {.contentType = type, .policy = runNothing});
    return {};
}

}  // namespace ovx
