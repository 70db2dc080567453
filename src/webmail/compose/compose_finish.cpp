#include <algorithm>
#include <unordered_map>

#include "core/catalogue/message_store.h"
#include "core/crypto/hash.h"
#include "message/service_neighbours.h"
#include "service/mail_send_usage.h"
#include "webmail/compose/compose_endpoints.h"
#include "webmail/compose/draft_file.h"
#include "webmail/compose/finished_mails.h"
#include "webmail/compose/mails_being_written.h"
#include "webmail/compose/message_builder.h"
#include "webmail/compose/way_out.h"
#include "webmail/session/message_parts.h"
#include "webmail/session/open_message.h"
#include "webmail/session/picture_links.h"
#include "webmail/session/posted_names.h"
namespace ovx {
namespace {

std::string sizeOf(const Email& mail) { return uintToString(mail.getSizeKB()) + " KB"; }

// The folder is made when it is missing.
Result<std::uint32_t> store(AccountControl& account, const Email& mail, std::string_view folder, MailFlags flags) {
    if (const auto known = account.directoryExists(folder); known && *known == 0)
        if (const DirChange made = account.createDirectory(webMailClient, folder); !made && !made.partial)
            return made.status;
    return account.insertEmail(webMailClient, mail, folder, flags);
}

void logDeletion(const WebMailApiSession& api, const WebMailCompose::StoredDraft& draft, const Status& gone) {
    if (gone) api.log().logResult("Delete Emails", describeMessages(draft.folder, uintToString(draft.uid)), true);
}

// Wherever it lies then, it is no draft any more, and nobody needs to read it.
void endSentDraft(WebMailApiSession& api, const WebMailCompose::StoredDraft& draft) {
    if (!api.settings().useDeleteDraftsAfterSend) return;  // it may be sent again
    AccountControl& account = api.account();
    const auto end = [&](const std::string& folder, std::uint32_t uid) {
        return account.changeFlags(webMailClient, folder, {uid}, {.set = MailFlags::seen, .clear = MailFlags::draft});
    };
    if (end(draft.folder, draft.uid)) {
        logDeletion(api, draft, account.deleteEmailsByUid(webMailClient, {draft.uid}, draft.folder, false).status);
        return;
    }
    // Another tab or mail program may have moved it since.
    for (const DirListExEntry& folder : api.session().folderList())
        if (const auto listing = account.viewDirectory(webMailClient, folder.name))
            listing->mails().each([&](const MailState& mail) {
                if (mail.flags.has(MailFlags::draft) && mail.getSuffix() == draft.suffix)
                    (void)end(folder.name, mail.uid);
            });
}

void markOriginalMessage(WebMailApiSession& api) {
    const std::string mode = api.field("mode");
    const bool isReply = mode == "reply" || mode == "replyAll";
    if (!isReply && mode != "forward" && mode != "forwardAsAttachment") return;
    const AccountSubDirState& listing = api.folder().listing();
    if (const auto original = listing.findByUid(textToULong(api.field("uid"))))
        (void)api.account().changeFlags(webMailClient, listing.getName(), {original->uid},
                                        {.set = isReply ? MailFlags::answered : MailFlags::forwarded});
}

struct Sent {
    bool isSent = false;  // else nothing is left of it: the sorter has not taken it
    Status copyKept;      // a failure only where one was wanted
};
Sent send(WebMailApiSession& api, const WayOut& wayOut, const std::optional<std::string>& copyTo, EmailPtr mail) {
    AccountControl& account = api.account();
    const std::string size = sizeOf(*mail);
    std::optional<std::uint32_t> copy;
    Status kept;
    if (copyTo) {
        const auto stored = store(account, *mail, *copyTo, {MailFlags::seen});
        kept = stored.status();
        if (api.logOutcome("Save Composed Mail", size, kept)) copy = *stored;
    }

    const bool isSent = wayOut.send(std::move(mail));
    api.log().logResult("Send Composed Mail", size, isSent);
    if (!isSent && copy) (void)account.undoCopies(webMailClient, {*copy}, *copyTo);
    return {isSent, std::move(kept)};
}

// The message carries the form as one attachment more.
Result<EmailPtr> buildDraft(WebMailApiSession& api, WebMailCompose& compose, ComposeFields fields) {
    const std::string state = saveDraftState(fields);
    auto file = TemporaryFile::create([&](const TemporaryFile::Sink& sink) { return sink(state); });
    if (!file) return Status(MessageId::fileAccessError, file.cause());

    compose.removeAttachment(draftFileName);
    compose.addAttachment({MailCreator::Attachment::file, std::string(draftFileName), std::move(*file)});
    BuiltMessage built = buildMessage(api, compose, std::move(fields), BuildFor::draft);
    compose.removeAttachment(draftFileName);
    return std::move(built.mail);
}

// Pictures that were copied out of received mail become parts of this one, and what cannot be had any more is taken
// out.
enum class Pictures { complete, someGone, tooLarge };
Pictures takePictures(WebMailApiSession& api, WebMailCompose& compose, ComposeFields& fields) {
    if (!fields.html) return Pictures::complete;
    bool hasRoom = true, isComplete = true;
    std::unordered_map<std::string, std::string> links;  // to what was made of them
    readLinkedPictures(api, fields.body, [&](const std::string& address, const MailReader& message, int part) {
        // A second try finds what the first has taken.
        const std::string name =
            "picture_" + uintToString(hashText(address)) + "." + getPictureExtension(getPictureType(message, part));
        const ComposeAttachmentFile* picture = compose.findAttachment(name);
        if (!picture) {
            auto file = extractPart(message, part);
            if (!file) return true;
            picture = compose.attach(api.account(), MailCreator::Attachment::file, name, std::move(*file));
        }
        hasRoom = picture != nullptr;
        if (picture) links[address] = linkTo(*picture, api);
        return hasRoom;
    });
    fields.body = replacePictures(fields.body, [&](const std::string& address) -> std::optional<std::string> {
        if (startsWithNoCase(address, "cid:")) return std::string();
        if (!isSessionPicture(address) || compose.findPicture(address)) return {};
        const auto found = links.find(address);
        if (found != links.end()) return found->second;
        isComplete = false;
        return std::string();
    });
    return !hasRoom ? Pictures::tooLarge : isComplete ? Pictures::complete : Pictures::someGone;
}

// Whoever writes it sees what is missing before anybody else does.
std::optional<BaseVM> refuseIncomplete(const WebMailApiSession& api, const WebMailCompose& compose, Pictures pictures,
                                       const ComposeFields& fields) {
    BaseVM refusal;
    if (pictures == Pictures::someGone) {
        refusal = errorResponse("errorPictureGone");
        refusal.data["body"] = fields.body;  // without it
        return refusal;
    }
    auto missing = MailsBeingWritten::shownFiles(api).value_or(std::vector<std::string>());
    std::erase_if(missing, [&](const std::string& name) { return compose.findAttachment(name); });
    if (missing.empty()) return {};
    refusal = errorResponse("errorAttachmentGone");
    refusal.data["names"] = describeNames(missing);
    return refusal;
}

BaseVM sendComposed(WebMailApiSession& api, WebMailCompose& compose, ComposeFields fields, bool isTooLarge) {
    constexpr std::string_view action = "Send Composed Mail";
    AccountControl& account = api.account();
    if (isTooLarge || compose.estimateSizeKB() >= account.getMaxMailSizeKb()) {
        api.log().logResult(action, "The mail exceeds the maximum mail size.", false);
        return errorResponse("errorSendFailedEmailTooLarge");
    }
    const auto copyTo = fields.useCopyTo ? std::optional(fields.copyToFolder) : std::nullopt;
    BuiltMessage built = buildMessage(api, compose, std::move(fields), BuildFor::sending);
    if (built.refusal == BuiltMessage::Refusal::sender) {
        api.log().logResult(action, "The sender's address belongs to another domain here.", false);
        return errorResponse("errorSendFailedSender");
    }
    if (built.refusal == BuiltMessage::Refusal::externalRecipient) {
        api.log().logResult(action, "Some of the destination addresses were external.", false);
        return errorResponse("errorSendFailedExternalRelaying");
    }
    if (!built.mail) {
        api.log().logError(action, {}, built.mail.status());
        return errorResponse("errorSendFailed");
    }
    const WayOut wayOut(api);
    if (const auto refusal = wayOut.findRefusal(**built.mail)) {
        api.log().logResult("Send Composed Email", refusal->reason, false);
        return errorResponse(refusal->error);
    }
    const Sent sent = send(api, wayOut, copyTo, std::move(*built.mail));
    if (!sent.isSent) return errorResponse("errorSendFailed");

    markOriginalMessage(api);
    if (compose.draft) endSentDraft(api, *compose.draft);
    if (sent.copyKept) return {};
    return dataResponse({{"copyMissing", true}, {"mailboxFull", sent.copyKept.error() == MessageId::accountFull}});
}

// A mail that was put together again has another number by now, and is sent under its first.
std::string sentAs(const WebMailApiSession& api) {
    const std::string first = api.field("sentAs");
    return first.empty() ? api.field("number") : first;
}

BaseVM saveDraft(WebMailApiSession& api, WebMailCompose& compose, ComposeFields fields, bool isTooLarge) {
    constexpr std::string_view action = "Save Draft";
    const AccountOptions& options = api.session().accountOptions();
    if (!options.useSaveDraftsIntoDir) {
        api.log().logResult(action, "Drafts folder not enabled.", false);
        return errorResponse("errorSaveDraft");
    }
    if (isTooLarge || 2 * compose.estimateSizeKB() >= api.account().getMaxMailSizeKb()) {
        api.log().logResult(action, "Email too large.", false);
        return errorResponse("errorSaveDraftEmailTooLarge");
    }
    const std::string folder = options.saveDraftsIntoDir;
    constexpr MailFlags flags{MailFlags::recent | MailFlags::draft | MailFlags::hasAttachments};
    const auto mail = buildDraft(api, compose, std::move(fields));
    const auto stored = mail ? store(api.account(), **mail, folder, flags) : mail.status();
    if (!stored) {
        api.log().logError(action, {}, stored.status());
        return errorResponse("errorSaveDraft");
    }

    if (const std::string first = sentAs(api); !first.empty())
        api.context().finishedMails.noteDraft(api.userName(), *stored, first);
    // For good, or the versions of a draft would fill the mailbox.
    if (const auto& former = compose.draft)
        logDeletion(api, *former, api.account().undoCopies(webMailClient, {former->uid}, former->folder));
    api.log().logResult(action, sizeOf(**mail), true);
    return dataResponse({{"folder", folder}, {"page", 1}, {"uid", *stored}});
}

enum class Finish { send, save };

BaseVM finish(WebMailApiSession& api, Finish how, ComposeFields fields) {
    MailsBeingWritten& mails = MailsBeingWritten::of(api);
    WebMailCompose* const compose = mails.find(api);
    if (!compose || compose->hasLostFiles()) return errorResponse("errorAttachmentsLost");
    fields.inReplyTo = compose->inReplyTo;
    compose->noteText(fields);
    const Pictures pictures = takePictures(api, *compose, fields);
    if (auto refusal = refuseIncomplete(api, *compose, pictures, fields)) return std::move(*refusal);
    const bool isTooLarge = pictures == Pictures::tooLarge;
    BaseVM reply = (how == Finish::send ? sendComposed : saveDraft)(api, *compose, std::move(fields), isTooLarge);
    if (reply.errors.empty()) mails.end(*compose);
    return reply;
}

// Tells a form from what its owner has made of it since, whatever session posts it. "files" is what the page knows of
// the attachments: of those that have gone nothing is left here.
std::uint32_t markOf(const WebMailApiSession& api, ComposeFields fields) {
    return hashText(saveDraftState(std::move(fields)) + api.field("files"));
}

// Of a mail that has gone: who asks may have a draft of his own that holds the same.
void endOtherCopy(WebMailApiSession& api) {
    MailsBeingWritten& mails = MailsBeingWritten::of(api);
    WebMailCompose* const compose = api.field("number").empty() ? nullptr : mails.find(api);
    if (!compose) return;
    if (compose->draft) endSentDraft(api, *compose->draft);
    mails.end(*compose);
}

// Whoever posts a form again gets the first one's answer, and nothing more happens. A draft may be saved again with
// another text; a mail that has gone takes no corrections, and its owner must know.
BaseVM finishOnce(WebMailApiSession& api, Finish how) {
    ComposeFields fields = readComposeForm(api);
    const std::string first = sentAs(api);
    if (first.empty()) return finish(api, how, std::move(fields));

    FinishedMails& finishedMails = api.context().finishedMails;
    const auto turn = finishedMails.turnAt(api.userName(), first);
    const std::string sending = FinishedMails::sendingOf(api.userName(), first);
    const std::string finishing =
        how == Finish::send ? sending : FinishedMails::savingOf(api.userName(), api.field("number"));
    const std::uint32_t form = markOf(api, fields);
    for (const std::string& done : {sending, finishing}) {
        auto last = finishedMails.find(done);
        if (!last || last->form != form) continue;
        if (done == sending) endOtherCopy(api);
        BaseVM reply;
        reply.data = std::move(last->answer);
        return reply;
    }
    if (how == Finish::send && finishedMails.find(sending)) {
        api.log().logResult("Send Composed Mail", "An earlier version has gone already.", false);
        return errorResponse("errorSentBefore");
    }
    // Whoever has got no answer asks this before he puts the mail together once more.
    if (api.field("onlyIfSent") == "true") return dataResponse({{"notSent", true}});
    BaseVM reply = finish(api, how, std::move(fields));
    if (reply.errors.empty()) finishedMails.keep(finishing, {form, reply.data});
    return reply;
}

}  // namespace

BaseVM postComposeSend(WebMailApiSession& api) { return finishOnce(api, Finish::send); }
BaseVM postComposeSaveDraft(WebMailApiSession& api) { return finishOnce(api, Finish::save); }

}  // namespace ovx
