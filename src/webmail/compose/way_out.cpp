#include "webmail/compose/way_out.h"

#include <algorithm>

#include "core/catalogue/message_store.h"
#include "message/service_neighbours.h"
#include "service/mail_send_usage.h"
#include "webmail/compose/finished_mails.h"
namespace ovx {

WayOut::WayOut(WebMailApiSession& api) : api_(api), turn_(api.context().finishedMails.turnAt(api.userName(), {})) {}

std::optional<WayOut::Refusal> WayOut::findRefusal(const Email& mail) const {
    AccountControl& account = api_.account();
    if (const auto reached =
            api_.systems().sendUsage.check(api_.clientIp(), account.getEmailAddress().getAddress(),
                                           account.getGroup().getSendLimits(), mail.getRecipientCount()))
        return Refusal{"errorSendFailed", std::string(MailSendUsage::reasonText(*reached))};
    if (std::ranges::any_of(mail.getRecipients(),
                            [&](const EmailAddress& to) { return api_.context().sorter.isTooBusyFor(mail, to); }))
        return Refusal{"errorSendFailedTooBusy", api_.systems().messages.getText(MessageId::tooBusy)};
    return {};
}

bool WayOut::send(EmailPtr mail) const {
    const std::uint64_t bytes = mail->getSizeBytes();
    const std::size_t recipients = mail->getRecipientCount();
    if (!api_.context().sorter.addEmail(webMailClient, true, std::move(mail))) return false;
    api_.systems().sendUsage.record(api_.clientIp(), api_.account().getEmailAddress().getAddress(), bytes, recipients);
    return true;
}

}  // namespace ovx
