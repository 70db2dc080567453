#include "webmail/session/web_mail_api_session.h"

#include "accounts/accounts.h"
#include "core/files/paths.h"
#include "http/user_room.h"
#include "records/store/address_book.h"
namespace ovx {
namespace {

// Strangers write these files.
constexpr std::string_view runNothing =
    "sandbox allow-popups allow-popups-to-escape-sandbox allow-top-navigation-by-user-activation";

FileAnswer answerOf(const HTTPResp& reply) { return reply.isSuccess() ? FileSent() : FileAnswer(); }

FileAnswer send(HTTPResp& reply, std::string_view path, std::string_view extension, bool isTemporary) {
    if (extension.empty()) extension = "dat";
    // Even without scripts a page can give its address away, through a link with "ping". So it is saved, not shown.
    const std::string_view type = getMimeTypeForExtension(extension);
    const bool isPage = type.ends_with("html") || type.ends_with("xml");
    reply.setFile(path, {.deleteAfterSend = isTemporary,
                         .extension = extension,
                         .headers = isPage ? "Content-Disposition: attachment\r\n" : "",
                         .policy = runNothing});
    return answerOf(reply);
}

}  // namespace

std::string WebMailApiSession::userName() const { return toLowerCase(account().getEmailAddress().getAddress()); }

Result<AddressBook> WebMailApiSession::loadWholeAddressBook() const {
    const auto own = account().load<AddressBook>();
    if (!own) return own.status();
    AddressBook whole(AddressBook::noLimit);  // his own limit is none for what others share
    whole.mergeFrom(*own);
    (void)accounts().mergeGroupSharedAddressBooks(account().getGroupName(), whole);
    return whole;
}

bool WebMailApiSession::beginText(std::uint64_t size) {
    constexpr std::uint64_t large = 1'048'576;
    if (size <= large || turn_.owns_lock()) return true;
    if (!makeRoom(size)) return false;
    turn_.lock();
    return true;
}

void WebMailApiSession::replyWith(FileAnswer answer) {
    constexpr std::uint64_t large = 262'144;
    sendAnswer(std::move(answer), call().reply);
    const std::uint64_t size = call().reply.getBytesInMemory();
    if (size > large && !makeRoom(size)) call().reply.setJsonError("errorTooLarge");
}

bool WebMailApiSession::makeRoom(std::uint64_t size) {
    if (size <= room_) return true;
    auto more = context().largeReplies.enter(userName(), size - room_, room_);
    if (!more) return false;
    room_ = size;
    call().heldUntilSent.push_back(std::move(more));
    return true;
}

FileAnswer WebMailApiSession::sendFile(std::string_view path, std::string_view extension) const {
    return send(call().reply, path, extension, false);
}

FileAnswer WebMailApiSession::sendFile(TemporaryFile file, std::string_view extension) const {
    FileAnswer answer = send(call().reply, file.path(), extension, true);
    if (call().reply.isSuccess()) file.release();  // it is the reply's now
    return answer;
}

FileAnswer WebMailApiSession::sendHandedFile(std::string_view path) const {
    const std::string_view type = getFileExtension(path) == "html" ? "text/html; charset=utf-8" : "";
    session_.handedFiles().send(WebMailSessionData::handedFilesApi, path, call().reply,
                                {.contentType = type, .policy = runNothing});
    return answerOf(call().reply);
}

}  // namespace ovx
