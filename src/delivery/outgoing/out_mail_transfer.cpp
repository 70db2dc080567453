#include "delivery/outgoing/out_mail_transfer.h"

#include "net/dns/dns_resolver.h"
namespace ovx {

OutMailTransfer::OutMailTransfer(OutMailOrder order, std::chrono::milliseconds timeout)
    : ServiceTCPTransfer(order.systems.pool, order.systems.dns.getLookupMode(), order.log, timeout),
      order_(std::move(order)) {}

// The queue does the same in the end, and looks whether it worked.
void OutMailTransfer::saveProgress() const {
    const OutMailStatus& status = order_.status;
    const bool isOver = status.isServed() && !settings()->useSendTransmissionConfirmation;
    (void)(isOver ? status.removeFiles() : status.save());
}

void OutMailTransfer::transfer() {
    struct End {
        std::function<void()>& ended;
        ~End() { ended(); }
    } end{order_.ended};
    deliver();
}

}  // namespace ovx
