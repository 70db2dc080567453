#pragma once
#include <chrono>
#include <cstdint>
#include <deque>
#include <list>
#include <memory>
#include <optional>
#include <string>

#include "core/jobs/thread_pool.h"
#include "delivery/outgoing/out_mail_send.h"
#include "message/service_neighbours.h"
#include "net/dns/expiring_map.h"
#include "platform/ascii.h"
#include "platform/mutex.h"
namespace ovx {

// Asks where mail for somebody would go, on the same way, up to the point at which his server says whether it takes
// him. Strangers cause these questions, as many as they like: few are asked at a time, and what was said holds for a
// while, silence too. Any thread may ask.
class RecipientInquiries : public RecipientInquiry {
public:
    RecipientInquiries(GenSystems& systems, const SettingsStoreIni<OutMailSettings>& settings,
                       std::uint16_t mxPort = MailExchangers::smtpPort);

    std::optional<std::string> findRefusal(const EmailAddress& sender, const EmailAddress& recipient,
                                           const Logging& log, const platform::WakeUp& stop) override;

private:
    using Lock = std::unique_lock<platform::Mutex>;
    struct Question {
        EmailAddress sender, recipient;
        std::string key() const { return sender.getAddress() + " " + recipient.getAddress(); }
    };
    std::optional<std::string> findAnswer(const Question& question);
    void remember(const Question& question, const RecipientOutcome& outcome);
    bool enter(const platform::WakeUp& stop);  // when there is room for one more
    void leave();
    std::string ask(const Question& question, const Logging& log, const platform::WakeUp& stop);

    GenSystems& systems_;
    const SettingsStoreIni<OutMailSettings>& settings_;
    const std::uint16_t mxPort_;
    LogFile noFailures_;  // nobody's mail has failed

    platform::Mutex lock_;
    // Of a question: the refusal, or nothing when he is welcome. Of a domain: nobody there answers.
    ExpiringMap<std::string, std::string, HashNoCase, EqualNoCase> answers_ GUARDED_BY(lock_);
    std::deque<platform::WakeUp*> waiting_ GUARDED_BY(lock_);
    unsigned underWay_ GUARDED_BY(lock_) = 0;
    std::list<PoolJob<OutMailSend>> questions_ GUARDED_BY(lock_);  // also some that have ended
};

}  // namespace ovx
