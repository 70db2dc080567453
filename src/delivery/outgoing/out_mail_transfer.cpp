#include "delivery/outgoing/out_mail_transfer.h"

#include "accounts/accounts.h"
#include "net/dns/dns_resolver.h"
namespace ovx {

OutMailTransfer::OutMailTransfer(OutMailOrder order, std::chrono::milliseconds timeout)
    : ServiceTCPTransfer(order.systems.pool, order.systems.dns.getLookupMode(), order.log, timeout),
      order_(std::move(order)) {}

void OutMailTransfer::noteServed(const std::vector<EmailAddress>& recipients) const {
    mail().noteServed(recipients, settings().useSendTransmissionConfirmation);
}

void OutMailTransfer::transfer() {
    struct End {
        std::function<void()>& ended;
        ~End() { ended(); }
    } end{order_.ended};
    keepThoseFromHere();
    if (!order_.recipients.empty()) deliver();
}
// Their domain may have moved here while the mail waited. The queue then gives it to their mailboxes.
void OutMailTransfer::keepThoseFromHere() {
    const Accounts* const accounts = systems().accounts;
    std::erase_if(order_.recipients, [&](const EmailAddress& one) {
        const bool isHere = accounts && accounts->belongsHere(one);
        if (isHere) mail().note(one, {RecipientOutcome::Verdict::refused, "The mailbox is on this server."});
        return isHere;
    });
}

}  // namespace ovx
