#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "http/url_text.h"
#include "message/mail_reader.h"
#include "webmail/session/web_mail_api_session.h"
namespace ovx {

// A message of the folder that a request is about, read for that request.
class OpenMessage {
public:
    // Nothing when the folder has no such number. A file that cannot be read holds a notice that says so.
    static std::optional<OpenMessage> find(WebMailApiSession& api, std::string_view uid);
    // The one that the parameters of an address name: "folder", "uid" and, within attached messages, "attachmentIndex".
    static std::optional<OpenMessage> find(WebMailApiSession& api, const QueryParams& params);

    const MailState& state() const { return state_; }  // as it was when it was found
    const MailReader& reader() const { return *reader_; }

    // Goes on to the message that is attached as part "2", or to part 1 of that: "2,1". False when the path does not
    // lead to one; the reader is then the deepest that it led to.
    bool openAttachedMessage(std::string_view path);
    // See `WebMailApiSession::beginText`. Who had his turn before may have read the same message, which gives its file
    // another name.
    void beginText(WebMailApiSession& api, std::uint64_t size);
    const std::string& attachedPath() const { return attachedPath_; }  // as far as it led

    // Its file gets another name by that, so it comes last.
    MailChange changeFlags(WebMailApiSession& api, FlagChange change) const;

private:
    OpenMessage(const MailState& state, std::string folder) : state_(state), folder_(std::move(folder)) {}
    static std::optional<OpenMessage> findIn(WebMailApiSession& api, const AccountSubDirState& listing,
                                             std::string_view uid);

    MailState state_;
    std::string folder_, attachedPath_;
    std::unique_ptr<MailReader> whole_ = std::make_unique<MailReader>();
    const MailReader* reader_ = whole_.get();
};

// The part that the parameters of an address name with "index" or "cid"; `MailReader::none` when there is none.
int findPart(const MailReader& message, const QueryParams& params);

// Calls `use` once for each picture of received mail that the HTML links in this session, by its address, until that
// answers false. A mail is read once for all its pictures, however many links to them somebody writes.
void readLinkedPictures(
    WebMailApiSession& api, std::string_view html,
    const std::function<bool(const std::string& address, const MailReader& message, int part)>& use);

// The details of a log line about messages.
std::string describeMessages(std::string_view folder, std::string_view uids);

}  // namespace ovx
