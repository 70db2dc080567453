#include "webmail/session/web_mail_api_session.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "core/files/paths.h"
#include "message/mail_reader.h"
#include "message/part_content.h"
#include "records/store/address_book.h"
#include "records/store/personal_data.h"
namespace ovx {
namespace {

// Strangers write these files.
constexpr std::string_view runNothing =
    "sandbox allow-popups allow-popups-to-escape-sandbox allow-top-navigation-by-user-activation";

FileAnswer answerOf(const HTTPResp& reply) { return reply.isSuccess() ? FileSent() : FileAnswer(); }

HTTPResp::FileOptions optionsFor(std::string_view extension) {
    if (extension.empty()) extension = "dat";
    // Even without scripts a page can give its address away, through a link with "ping". So it is saved, not shown.
    const std::string_view type = getMimeTypeForExtension(extension);
    const bool isPage = type.ends_with("html") || type.ends_with("xml");
    return {
        .extension = extension, .headers = isPage ? "Content-Disposition: attachment\r\n" : "", .policy = runNothing};
}

}  // namespace

const FolderView& WebMailApiSession::folder() {
    if (otherFolder_) return *otherFolder_;
    const FolderView& last = session_.folderView();
    const auto name = findQuery("folder");
    if (!name || equalsNoCase(*name, last.getName())) return last;
    auto listing = account().viewDirectory(webMailClient, *name);
    otherFolder_.emplace().show(listing ? std::move(*listing) : AccountSubDirState());
    return *otherFolder_;
}

bool WebMailApiSession::mayWriteTo(const EmailAddress& address) const {
    return account().canSendWebMailToExternal() || accounts().isLocalAddress(address);
}

Result<std::string> WebMailApiSession::nameInFrom() const {
    if (!account().canChooseName()) return std::string();
    const auto personal = account().load<PersonalData>();
    if (!personal) return personal.status();
    return personal->card.getFullName();
}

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
    if (size <= large || turn_.owns_lock()) return false;
    turn_.lock();
    return true;
}

bool WebMailApiSession::growPage(const std::string& path, std::uint64_t size) {
    constexpr std::uint64_t step = 1'048'576;
    if (size <= pageRoom_) return true;
    HandedFiles& files = session_.handedFiles();
    auto room = files.roomOf(path);
    if (!room)
        files.hold(path, room = std::make_shared<LargeReplies::Reply>(context().largeReplies, call().user, path));
    return room->grow(pageRoom_ = size + step);
}

void WebMailApiSession::replyWith(FileAnswer answer) {
    constexpr std::uint64_t large = 262'144;
    shown().putTokenInto(answer);
    sendAnswer(std::move(answer), call().reply);
    const std::uint64_t size = call().reply.getBytesInMemory();
    if (size <= large) return;
    const auto room = std::make_shared<LargeReplies::Reply>(context().largeReplies, call().user);
    holdUntilSent(room);
    if (!room->grow(size)) call().reply.setJsonError("errorTooLarge");
}

void WebMailApiSession::holdUntilSent(const std::shared_ptr<LargeReplies::Reply>& room) const {
    room->sendBy(call().connection);
    call().heldUntilSent.push_back(room);
}

FileAnswer WebMailApiSession::sendFile(std::string_view path, std::string_view extension) const {
    call().reply.setFile(path, optionsFor(extension));
    return answerOf(call().reply);
}

// Decoded on its way: browsers may take their time, and many at once.
FileAnswer WebMailApiSession::sendPart(const MailReader& message, int part) const {
    const auto content = std::make_shared<PartContent>();
    if (!message.openPartContent(part, *content)) return {};
    const std::string name = message.getPartFileName(part, PartNames::all).value_or("");
    call().reply.setContent(
        message.getPartDecodedSize(part), [content] { return content->next(); }, optionsFor(getFileExtension(name)));
    return FileSent();
}

FileAnswer WebMailApiSession::sendHandedFile(std::string_view path) const {
    const std::string_view type = getFileExtension(path) == "html" ? "text/html; charset=utf-8" : "";
    HandedFiles& files = session_.handedFiles();
    const auto room = files.roomOf(path);
    files.send(WebMailSessionData::handedFilesApi, path, call().reply, {.contentType = type, .policy = runNothing});
    if (room && call().reply.isSuccess()) holdUntilSent(room);
    return answerOf(call().reply);
}

}  // namespace ovx
