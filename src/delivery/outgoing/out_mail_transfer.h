#pragma once
#include <functional>
#include <memory>
#include <string>

#include "core/logs/logging.h"
#include "core/settings/settings_store.h"
#include "delivery/outgoing/out_mail_status.h"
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
    OutMailStatus status;
    std::function<void()> ended;  // the last thing that a transfer does, whatever came of it
};

// One attempt to bring a queued message to its recipients. What each of them got is in the status, which the queue
// takes back once the transfer has ended.
class OutMailTransfer : public ServiceTCPTransfer {
public:
    explicit OutMailTransfer(OutMailOrder order, std::chrono::milliseconds timeout = defaultTimeout);
    OutMailStatus takeStatus() { return std::move(order_.status); }

protected:
    virtual void deliver() = 0;

    GenSystems& systems() const { return order_.systems; }
    std::shared_ptr<const OutMailSettings> settings() const { return order_.settings.get(); }
    const std::string& heloName() const { return order_.heloName; }
    const Logging& failureLog() const { return order_.failureLog; }
    OutMailStatus& status() { return order_.status; }
    // After every completed transaction, so that nobody gets the mail twice.
    void saveProgress() const;

private:
    void transfer() final;
    OutMailOrder order_;
};
using MakeOutMailTransfer = std::function<std::shared_ptr<OutMailTransfer>(OutMailOrder order)>;

}  // namespace ovx
