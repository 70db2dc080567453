#include "delivery/outgoing/out_mail_transfer.h"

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
    deliver();
}

}  // namespace ovx
