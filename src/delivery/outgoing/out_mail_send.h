#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "delivery/outgoing/out_mail_transfer.h"
#include "net/dns/dns_message.h"
#include "service/mail_exchangers.h"
namespace ovx {

// Delivers a queued message over SMTP: finds the servers of the recipients' domain, or their relay, and talks to them
// until everybody has the message or nobody is left to ask.
class OutMailSend : public OutMailTransfer {
public:
    // `mxPort` is where the servers of domains listen; `timeout` is for each whole reply.
    explicit OutMailSend(OutMailOrder order, std::uint16_t mxPort = MailExchangers::smtpPort,
                         std::chrono::milliseconds timeout = defaultTimeout);

protected:
    void deliver() override;
    virtual bool bringsMail() const { return true; }  // else it only asks who would be taken

private:
    // Whoever has been served leaves the list.
    struct Errand {
        std::string domain;  // "<any>" for those of all domains that go to one relay
        std::vector<EmailAddress> recipients;
        std::vector<EmailAddress> refusedHere = {};  // the text, each alone: they come back for the next host
        OutgoingRoute route;
        std::string localIp;  // to come from; empty: one of the server's own
        unsigned silentHosts = 0;
        bool leadsHere = false;                 // the last host was this server, by a way that only a router knows
        bool isContinued = false;               // it may take more of the mail, but only with another connection
        bool wasInVain = false;                 // the last one
        unsigned mostTogether = asManyAsUsual;  // in one transaction
        std::string_view whyNever = {};         // nobody will ever take it; empty while somebody may
    };
    struct MXHosts {
        std::vector<DNSAnswer::Record> records;
        bool isKnown = false;      // a name server has answered, be it that there is nothing
        bool isMissing = false;    // there is no such domain
        std::string_view failure;  // what to tell of recipients when nobody else is asked
    };
    class Session;  // one conversation with one server
    static constexpr std::string_view leadsBack = "The email would only come back to this server.";

    // --- Who is asked, and in which order.
    void deliverToRelay(Errand& errand);
    void deliverToDomainServers(Errand& errand);
    void deliverToExchangers(Errand& errand, MailExchangers exchangers);
    MXHosts findMXHosts(const Errand& errand);
    MailExchangers::Circumstances circumstancesOf(const Errand& errand) const;
    DNSAnswer lookUpMX(const OutgoingRoute& route, std::string domain, std::string_view server);
    void refuseToReturn(const Errand& errand);
    // Whether the host accepted a connection. The first address that does is the last one tried, unless all shall be.
    bool tryHost(Errand& errand, std::string host, int port, bool everyAddress = false);
    bool tryAddresses(Errand& errand, const std::string& host, const std::vector<IPAddress>& addresses, int port,
                      bool everyAddress = false);

    // --- What the log and the queue hear. A failure that is not temporary also goes to the failures log.
    void logTransfer(const Errand& errand, std::string_view host, int port, std::string_view ip, std::string_view text,
                     bool success) const;
    void logFailure(const Errand& errand, std::string_view text) const;
    void logOutcomes(const Errand& errand);  // which host's word holds for whom
    // For the recipients from `start` on.
    void note(const Errand& errand, const std::vector<EmailAddress>& recipients, std::size_t start,
              const RecipientOutcome& word);
    void fail(const Errand& errand, std::string_view text);  // nobody could be asked

    const std::uint16_t mxPort_;
};
std::shared_ptr<OutMailTransfer> makeOutMailSend(OutMailOrder order);

}  // namespace ovx
