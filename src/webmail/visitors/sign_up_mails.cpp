#include "webmail/visitors/sign_up_mails.h"

#include <algorithm>

#include "core/catalogue/message_store.h"
#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_creator.h"
#include "message/service_neighbours.h"
#include "webmail/session/server_names.h"
namespace ovx {
namespace {

// A field a line, the names ending in one column; without what opens the account or was only asked to keep robots out.
std::string formatPostList(const POSTReader& posted) {
    static const std::vector<std::string> leftOut{"password", "confirmPassword", "passwordResetAnswer", "code",
                                                  "securityCode"};
    std::vector<std::size_t> listed;
    std::size_t width = 0;
    for (std::size_t i = 0; i < posted.getFieldCount(); ++i) {
        if (listContainsNoCase(leftOut, posted.getFieldName(i))) continue;
        listed.push_back(i);
        width = std::max(width, posted.getFieldName(i).size());
    }
    std::string list;
    for (const std::size_t i : listed) {
        const std::string& name = posted.getFieldName(i);
        list.append(width - name.size(), ' ') += name + ": " + posted.getFieldAt(i) + "\r\n";
    }
    return list;
}

void send(const WebMailApi& api, MessageId subjectText, MessageId bodyText, const std::vector<EmailAddress>& recipients,
          const std::optional<std::string>& postList) {
    const ServerNames server(api.systems());
    std::string subject = api.systems().messages.getText(subjectText), body = api.systems().messages.getText(bodyText);
    FailureTagProcessor tags;
    tags.setContext(api.clientIp(), server.administrator);
    tags.replaceTags(subject);
    tags.replaceTags(body);
    if (postList) replaceAll(body, "####POSTLIST####", *postList);

    MailCreator creator;
    creator.setFrom(server.administrator, false);
    for (const EmailAddress& recipient : recipients) creator.addTo(recipient);
    creator.setSubject(subject);
    creator.setBodyText(body);
    creator.setReceivedFromHost(server.host, server.receivedComment);
    if (auto mail = creator.createEmail(true, api.clientIp()))
        (void)api.context().sorter.addEmail(webMailClient, false, std::move(*mail));  // the account stands without it
}

}  // namespace

void sendSignUpMails(const WebMailApi& api, const EmailAddress& account) {
    const WebMailSettings& settings = api.settings();
    if (settings.useSendNoticeMail)
        send(api, MessageId::webmailAdminEmailSubject, MessageId::webmailAdminEmailBody,
             settings.signupNoticeAddresses.resolve(api.systems().general.get()->adminEmail),
             formatPostList(api.posted()));
    if (settings.useSendWelcomeMail)
        send(api, MessageId::webmailWelcomeSubject, MessageId::webmailWelcomeBody, {account}, {});
}

}  // namespace ovx
