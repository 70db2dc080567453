#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "core/logs/logging.h"
#include "delivery/outgoing/queued_mail.h"
#include "net/outgoing_transfer.h"
#include "records/delivery/out_mail_settings.h"
#include "service/gen_systems.h"
namespace ovx {

// What the queue gives to the delivery of a message to those who share a way out.
struct OutMailOrder {
    GenSystems& systems;
    std::shared_ptr<const OutMailSettings> settings;  // by which they do, for the whole delivery
    std::string heloName;
    Logging log, failureLog;
    QueuedMailPtr mail;  // in which it notes what each recipient got
    std::vector<EmailAddress> recipients;
    bool isRepeated = false;                                // each of them was asked for before
    unsigned mostTogether = asManyAsUsual;                  // in one transaction
    std::function<void()> ended;                            // the last thing that a transfer does, whatever came of it
    std::function<bool(const IPAddress&)> mayConnect = {};  // false: it has to end, and comes again
};

// One attempt to bring a queued message to them.
class OutMailTransfer : public ServiceTCPTransfer {
public:
    explicit OutMailTransfer(OutMailOrder order, std::chrono::milliseconds timeout = defaultTimeout);

protected:
    virtual void deliver() = 0;

    GenSystems& systems() const { return order_.systems; }
    const OutMailSettings& settings() const { return *order_.settings; }
    const std::string& heloName() const { return order_.heloName; }
    const Logging& failureLog() const { return order_.failureLog; }
    QueuedMail& mail() const { return *order_.mail; }
    const std::vector<EmailAddress>& recipients() const { return order_.recipients; }
    bool isRepeated() const { return order_.isRepeated; }
    unsigned mostTogether() const { return order_.mostTogether; }
    bool mayConnect(const IPAddress& host) const { return !order_.mayConnect || order_.mayConnect(host); }
    void noteServed(const std::vector<EmailAddress>& recipients) const;  // after every completed transaction

private:
    void transfer() final;
    void keepThoseFromHere();
    OutMailOrder order_;
};
using MakeOutMailTransfer = std::function<std::shared_ptr<OutMailTransfer>(OutMailOrder order)>;

}  // namespace ovx
