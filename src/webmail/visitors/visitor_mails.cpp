#include "webmail/visitors/visitor_mails.h"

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

void send(const WebMailApi& api, std::string_view subject, std::string_view body,
          const std::vector<EmailAddress>& recipients) {
    const ServerNames server(api.systems());
    MailCreator creator;
    creator.setFrom(server.administrator, false);
    for (const EmailAddress& recipient : recipients) creator.addTo(recipient);
    creator.setSubject(subject);
    creator.setBodyText(body);
    creator.setReceivedFromHost(server.host, server.receivedComment);
    if (auto mail = creator.createEmail(true, api.clientIp()))
        (void)api.context().sorter.addEmail(webMailClient, false, std::move(*mail));  // all else stands without it
}

void sendText(const WebMailApi& api, MessageId subjectText, MessageId bodyText,
              const std::vector<EmailAddress>& recipients, const std::optional<std::string>& postList) {
    std::string subject = api.systems().messages.getText(subjectText), body = api.systems().messages.getText(bodyText);
    FailureTagProcessor tags;
    tags.setContext(api.clientIp(), ServerNames(api.systems()).administrator);
    tags.replaceTags(subject);
    if (postList) tags.addTag("####POSTLIST####", *postList);
    tags.replaceTags(body);
    send(api, subject, body, recipients);
}

}  // namespace

void sendSignUpMails(const WebMailApi& api, const EmailAddress& account) {
    const WebMailSettings& settings = api.settings();
    if (settings.useSendNoticeMail)
        sendText(api, MessageId::webmailAdminEmailSubject, MessageId::webmailAdminEmailBody,
                 settings.signupNoticeAddresses.resolve(api.systems().general.get()->adminEmail),
                 formatPostList(api.posted()));
    if (settings.useSendWelcomeMail)
        sendText(api, MessageId::webmailWelcomeSubject, MessageId::webmailWelcomeBody, {account}, {});
}

void sendResetWarning(const WebMailApi& api, const EmailAddress& account) {
    const std::string& address = account.getAddress();
    send(api, "Wrong answers to your security question",
         "Somebody has tried to set a new password for " + address +
             ", and gave too many wrong answers to your security question. The last came from " +
             api.clientIp().toString() +
             ".\r\n\r\nYour password is still the same, and you can log in as always. Until tomorrow nobody can set a "
             "new one with the security question.\r\n\r\nIf that was not you, choose a question in the settings of "
             "WebMail whose answer nobody can guess, or switch it off there.\r\n",
         {account});
}

}  // namespace ovx
