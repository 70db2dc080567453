#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "delivery/out_mail_transfer.h"
namespace ovx {

// Delivers a queued message over SMTP: finds the servers of each recipient domain, or the relay, and talks to them
// until everybody has the message or nobody is left to ask.
class OutMailSend : public OutMailTransfer {
public:
    using OutMailTransfer::OutMailTransfer;

protected:
    void deliver() override;
};
std::shared_ptr<OutMailTransfer> makeOutMailSend(OutMailOrder order);

}  // namespace ovx
