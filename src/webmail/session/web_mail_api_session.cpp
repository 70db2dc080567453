#include "webmail/session/web_mail_api_session.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "core/files/paths.h"
#include "http/user_room.h"
#include "message/mail_reader.h"
#include "message/part_content.h"
#include "records/store/address_book.h"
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

bool WebMailApiSession::growPage(std::string_view path, std::uint64_t size) {
    constexpr std::uint64_t small = 131'072, step = 1'048'576;
    while (size > small + pageRoom_) {
        auto place = context().largeReplies.enter(userName(), step, room_ + pageRoom_);
        if (!place && !session_.handedFiles().dropOldestBefore(path)) return false;
        if (!place) continue;
        session_.handedFiles().hold(path, std::move(place));
        pageRoom_ += step;
    }
    return true;
}

void WebMailApiSession::replyWith(FileAnswer answer) {
    constexpr std::uint64_t large = 262'144;
    shown().putTokenInto(answer);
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
    auto places = files.placesOf(path);
    if (files.send(WebMailSessionData::handedFilesApi, path, call().reply, {.contentType = type, .policy = runNothing}))
        std::ranges::move(places, std::back_inserter(call().heldUntilSent));
    return answerOf(call().reply);
}

}  // namespace ovx
