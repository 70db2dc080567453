#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "message/compose/mail_creator.h"
#include "webmail/compose/compose_fields.h"
#include "webmail/compose/unsent_files.h"
#include "webmail/session/temporary_file.h"
#include "webmail/session/web_mail_api_session.h"
namespace ovx {

struct ComposeAttachmentFile {
    MailCreator::Attachment kind;
    std::string name;
    TemporaryFile file;
    UnsentFiles::OfMail::Held place = {};  // see `WebMailCompose::takeRoom`
    std::uint64_t sizeKB = roundedKB(file.size());

    const std::string& fingerprint() const;  // of its content
    mutable std::string knownFingerprint = {};
};

std::string linkTo(const ComposeAttachmentFile& picture, const WebMailApiSession& api);  // for the text

ComposeFields newComposeFields(WebMailApiSession& api);  // empty, as the account's options begin a mail

ComposeFields readComposeForm(const WebMailApiSession& api);  // as it was posted

// What a session keeps of a mail that it is writing: the files that are attached so far, and what it answers or
// replaces. The text is the browser's, which posts it with each request.
class WebMailCompose {
public:
    WebMailCompose(const WebMailApiSession& api, std::uint64_t number);
    void keepFilesFor(WebMailApiSession& api) const;  // until that request is answered

    const std::uint64_t number;
    std::string inReplyTo;
    struct StoredDraft {
        std::string folder;
        std::uint32_t uid;
        std::string suffix;  // of its file's name, which stays when it is moved
    };
    std::optional<StoredDraft> draft;  // that it was opened from, and replaces

    void noteText(const ComposeFields& fields);  // which counts for the size

    std::uint64_t estimateSizeKB(std::uint64_t extraKB = 0) const;  // of the message, with a further file
    bool hasRoomFor(std::uint64_t extraKB, const AccountControl& account) const {
        return estimateSizeKB(extraKB) <= account.getMaxMailSizeKb();
    }
    // Room on the disk for a further file. Null when there is none.
    UnsentFiles::OfMail::Held takeRoom(const TemporaryFile& file, std::uint64_t sizeKB) const {
        return files_->add(file.path(), sizeKB * 1024);
    }
    // Another mail needed the room of some: they are to be attached again, and nobody is to send this without them.
    bool hasLostFiles() const;

    // A name that is taken, in any letter case, gets a number in front. Whoever adds has asked both of the above.
    const ComposeAttachmentFile& addAttachment(ComposeAttachmentFile attachment);
    const ComposeAttachmentFile* findAttachment(std::string_view name) const;
    // Adds it if the mail has room for it, and the disk; null if not.
    const ComposeAttachmentFile* attach(const AccountControl& account, MailCreator::Attachment kind,
                                        const std::string& name, TemporaryFile file);
    // There was no room for one of these: nobody is to go on without it.
    bool lacksRoom() const { return lacksRoom_; }
    void removeAttachment(std::string_view name);
    void keepOnly(const std::vector<std::string>& names);
    const std::vector<ComposeAttachmentFile>& attachments() const { return attachments_; }
    // Which of them a picture in the text shows; null when it is none.
    const ComposeAttachmentFile* findPicture(std::string_view address) const;

private:
    const std::shared_ptr<UnsentFiles::OfMail> files_;
    std::uint64_t textBytes_ = 0;
    bool lacksRoom_ = false;
    std::vector<ComposeAttachmentFile> attachments_;
    std::unordered_set<std::string, HashNoCase, EqualNoCase> names_;  // of the attachments
};

}  // namespace ovx
