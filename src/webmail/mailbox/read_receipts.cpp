#include "webmail/mailbox/read_receipts.h"

#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_creator.h"
#include "webmail/compose/way_out.h"
#include "webmail/mailbox/mailbox_endpoints.h"
#include "webmail/mailbox/special_folders.h"
#include "webmail/session/server_names.h"
namespace ovx {
namespace {

enum ReceiptMode : unsigned { ask, never, always };

Result<EmailPtr> composeReceipt(WebMailApiSession& api, const MailReader& shown, bool manual) {
    const ServerNames server(api.systems());
    const EmailAddress& asker = shown.getEnvelope().getReadReceiptAddress();
    EmailAddress reader = api.account().getEmailAddress();

    FailureTagProcessor tags;
    tags.setContextFromReader(api.clientIp(), server.administrator, &shown, {reader}, asker);
    tags.addTag("####USERADDRESS####", reader.getAddress());
    const auto filled = [&](MessageId id) {
        std::string text = api.systems().messages.getText(id);
        tags.replaceTags(text);
        return text;
    };

    MailCreator creator;
    creator.setHostName(server.host);
    creator.setSubject(filled(MessageId::webmailReadReceiptSubject));
    creator.setBodyText(filled(MessageId::webmailReadReceiptBody));
    if (const auto name = api.nameInFrom()) reader.setPersonalName(*name);
    creator.setFrom(reader, false);
    creator.addTo(asker);
    creator.setMailer(server.mailer);
    creator.setInReplyTo(shown.getEnvelope().getMessageId());
    if (api.settings().useXOriginatingIP) creator.setOriginatingIP(api.clientIp());
    creator.setReceiptMode(true, manual);
    creator.setReceivedFromHost(server.host, server.receivedComment);
    auto receipt = creator.createEmail(true, api.clientIp());
    if (receipt) (*receipt)->setLogin(reader);
    return receipt;
}

}  // namespace

ReceiptStep receiptStepFor(WebMailApiSession& api, const OpenMessage& message) {
    const unsigned mode = api.session().accountOptions().sendReadReceiptMode.value;
    const MailFlags flags = message.state().flags;
    const EmailAddress& asker = message.reader().getEnvelope().getReadReceiptAddress();
    const bool isAsked = !message.reader().isNested() && !asker.empty() && api.mayWriteTo(asker);
    if (!isAsked || mode == never || flags.has(MailFlags::seen) || flags.has(MailFlags::mdnSent) ||
        equalsNoCase(api.folder().getName(), SpecialFolders(api).junk))
        return ReceiptStep::none;
    return mode == always ? ReceiptStep::send : ReceiptStep::ask;
}

std::string_view sendReadReceipt(WebMailApiSession& api, const OpenMessage& message, bool manual) {
    constexpr std::string_view action = "Send Read Receipt";
    auto receipt = composeReceipt(api, message.reader(), manual);
    if (!receipt) return "errorSendFailed";
    if (!api.mayWriteTo((*receipt)->getRecipient(0))) return "errorSendFailedExternalRelaying";
    const WayOut wayOut(api);
    if (const auto refusal = wayOut.findRefusal(**receipt)) {
        api.log().logResult(action, refusal->reason, false);
        return refusal->error;
    }
    const MailChange mark = message.changeFlags(api, {.set = MailFlags::mdnSent});
    if (!mark) return "errorUid";
    if (mark.changed == 0) return {};  // it has its receipt
    (*receipt)->addOriginEvent(EmailOrigin::webMail);
    const std::string size = uintToString((*receipt)->getSizeKB()) + " KB";
    const bool isSent = wayOut.send(std::move(*receipt));
    api.log().logResult(action, size, isSent);
    if (isSent) return {};
    (void)message.changeFlags(api, {.clear = MailFlags::mdnSent});
    return "errorSendFailed";
}

BaseVM postEmailReadReceipt(WebMailApiSession& api) {
    const auto message = OpenMessage::find(api, api.field("uid"));
    if (!message) return errorResponse("errorUid");
    const bool send = api.field("sendReceipt") == "true";
    const std::string_view error = send ? sendReadReceipt(api, *message, true) : "";
    if (api.field("dontAskAgain") == "true") {
        (void)api.account().change<AccountOptions>([&](AccountOptions& options) {
            options.setSendReadReceiptMode(send ? always : never);
            return Status();
        });
    }
    return error.empty() ? BaseVM() : errorResponse(error);
}

BaseVM postEmail(WebMailApiSession& api) {
    const bool isShown = api.folder().listing().findByUid(textToULong(api.query("uid"))).has_value();
    return isShown ? postEmailReadReceipt(api) : errorResponse("errorUid");
}

}  // namespace ovx
