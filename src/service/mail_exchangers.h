#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/ip_address.h"
#include "net/dns/dns_message.h"
#include "platform/wake_up.h"
#include "service/gen_systems.h"
namespace ovx {

// The servers that the MX records of a domain name, as this one sees them: it may be one of them, and those that are no
// better than itself would only bring a mail back. Whoever wants to know who else serves a domain asks here.
class MailExchangers {
public:
    static constexpr std::uint16_t smtpPort = 25;
    struct Circumstances {
        bool isBackedUp = false;        // in this domain others come first, even where this server does not find itself
        IPAddress broughtBy = {};       // a host that does not get the mail back
        std::uint16_t port = smtpPort;  // tests have another one
        // A client waits for the answer: names are looked up until this is set, and for five seconds at the most.
        const platform::WakeUp* stop = nullptr;
    };
    // The records as a name server gave them, the best first.
    MailExchangers(const GenSystems& systems, std::vector<DNSAnswer::Record> records, const Circumstances& around);
    MailExchangers(const GenSystems& systems, std::vector<DNSAnswer::Record> records)
        : MailExchangers(systems, std::move(records), Circumstances()) {}

    struct Host {
        std::string name;
        std::vector<IPAddress> addresses;  // empty when they cannot be found
    };
    // Whom to bring a mail to next; nothing when everybody else would bring it back. Looks up names: hold no lock.
    std::optional<Host> next();
    void wasThisServer();  // the last one, by a way that only a router knows

    // Whether another one of them has this address.
    bool include(const IPAddress& address) const { return findOther(address) != nullptr; }
    // And no other comes before it, nor is it known to come before this one: neither has anybody to bring mail to whom
    // the other does not have, and more than two of them would pass it round.
    bool standBeside(const IPAddress& address) const;

private:
    using Record = DNSAnswer::Record;
    Host lookUp(const Record& record) const;
    bool isHere(const Host& host) const;
    bool isThisServer(const Record& record, const Host& host) const;
    bool standsWithin(int first, int last) const;  // these preferences
    bool isBetter(int preference);                 // than this server
    const Record* findOther(const IPAddress& address) const;

    const GenSystems& systems_;
    const Circumstances around_;
    const std::chrono::milliseconds end_;  // of the look-ups, while a client waits
    std::vector<Record> records_;
    std::size_t next_ = 0;
    bool standsFirst_ = false, hasOffered_ = false;
};

}  // namespace ovx
