#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/logs/logging.h"
#include "core/settings/settings_store.h"
#include "delivery/outgoing/queued_mail.h"
#include "net/outgoing_transfer.h"
#include "records/delivery/out_mail_settings.h"
#include "service/gen_systems.h"
namespace ovx {

// What the queue gives to the delivery of one message.
struct OutMailOrder {
    GenSystems& systems;
    const SettingsStoreIni<OutMailSettings>& settings;
    std::string heloName;
    Logging log, failureLog;
    QueuedMailPtr mail;           // in which it notes what each recipient got
    std::function<void()> ended;  // the last thing that a transfer does, whatever came of it
};

// One attempt to bring a queued message to its recipients.
class OutMailTransfer : public ServiceTCPTransfer {
public:
    explicit OutMailTransfer(OutMailOrder order, std::chrono::milliseconds timeout = defaultTimeout);

protected:
    virtual void deliver() = 0;

    GenSystems& systems() const { return order_.systems; }
    std::shared_ptr<const OutMailSettings> settings() const { return order_.settings.get(); }
    const std::string& heloName() const { return order_.heloName; }
    const Logging& failureLog() const { return order_.failureLog; }
    QueuedMail& mail() const { return *order_.mail; }
    void noteServed(const std::vector<EmailAddress>& recipients) const;  // after every completed transaction

private:
    void transfer() final;
    OutMailOrder order_;
};
using MakeOutMailTransfer = std::function<std::shared_ptr<OutMailTransfer>(OutMailOrder order)>;

}  // namespace ovx
