#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "message/compose/mail_creator.h"
#include "webmail/compose/compose_fields.h"
#include "webmail/session/temporary_file.h"
#include "webmail/session/web_mail_api_session.h"
namespace ovx {

struct ComposeAttachmentFile {
    MailCreator::Attachment kind;
    std::string name;
    TemporaryFile file;
    std::uint64_t sizeKB = roundedKB(file.size());
};

// The mail that a session is writing, with the files that are attached to it so far.
class WebMailCompose {
public:
    static WebMailCompose& of(WebMailApiSession& api) { return api.session().workingCopy<WebMailCompose>(); }

    ComposeFields fields;
    struct StoredDraft {
        std::string folder;
        std::uint32_t uid;
    };
    std::optional<StoredDraft> draft;  // that it was opened from, and replaces

    void reset(WebMailApiSession& api);           // empty, as the account's options begin a mail
    void readFormFields(WebMailApiSession& api);  // what it answers and what is attached stay
    // The browser has the text and posts it again, so only its size stays from one request to the next.
    std::string releaseBody();

    // A name that is taken, in any letter case, gets a number in front. Whoever adds has asked `hasRoomFor`.
    const ComposeAttachmentFile& addAttachment(ComposeAttachmentFile attachment);
    const ComposeAttachmentFile* findAttachment(std::string_view name) const;
    void removeAttachment(std::string_view name);
    const std::vector<ComposeAttachmentFile>& attachments() const { return attachments_; }

    std::uint64_t estimateSizeKB(std::uint64_t extraKB = 0) const;  // of the message, with a further file
    bool hasRoomFor(std::uint64_t extraKB, const AccountControl& account) const {
        return estimateSizeKB(extraKB) <= account.getMaxMailSizeKb();
    }

private:
    std::size_t releasedBodySize_ = 0;
    std::vector<ComposeAttachmentFile> attachments_;
    std::unordered_set<std::string, HashNoCase, EqualNoCase> names_;  // of the attachments
};

}  // namespace ovx
