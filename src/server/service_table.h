#pragma once
#include <memory>
#include <utility>
#include <vector>

#include "access/imap4.h"
#include "access/pop3.h"
#include "delivery/out_mail.h"
#include "delivery/out_mail_returns.h"
#include "delivery/outgoing/out_mail_send.h"
#include "delivery/sorter.h"
#include "filtering/antivirus_filtering.h"
#include "filtering/content_filtering.h"
#include "ldap/ldap.h"
#include "message/service_neighbours.h"
#include "retrieval/pop3_retr.h"
#include "service/service.h"
#include "service/service_listening.h"
#include "smtp/smtp.h"
#include "webmail/web_mail.h"
namespace ovx {

// Services in the order in which they were added. They go in the reverse order.
class ServiceList {
public:
    explicit ServiceList(GenSystems& systems) : systems_(systems) {}
    ~ServiceList() {
        while (!all_.empty()) all_.pop_back();
    }
    ServiceList(const ServiceList&) = delete;
    ServiceList& operator=(const ServiceList&) = delete;

    Service& adopt(std::unique_ptr<Service> service) { return *all_.emplace_back(std::move(service)); }
    const std::vector<std::unique_ptr<Service>>& all() const { return all_; }
    void eachListening(void (ServiceListening::*work)()) const {
        for (const auto& service : all_)
            if (auto* listening = dynamic_cast<ServiceListening*>(service.get())) (listening->*work)();
    }

protected:
    template <class Kind, class... Peers>
    Kind& add(Peers&&... peers) {
        auto service = std::make_unique<Kind>(systems_, std::forward<Peers>(peers)...);
        Kind& added = *service;
        all_.push_back(std::move(service));
        return added;
    }

private:
    GenSystems& systems_;
    std::vector<std::unique_ptr<Service>> all_;
};

// The mail services, in the order in which they start. Each is a line, below those that it needs.
// clang-format off
struct ServiceTable : ServiceList {
    using ServiceList::ServiceList;

    ContentFiltering&   contentFiltering   = add<ContentFiltering>();
    AntivirusFiltering& antivirusFiltering = add<AntivirusFiltering>();
    OutMail&            outMail            = add<OutMail>(makeOutMailSend);
    Sorter&             sorter             = add<Sorter>(outMail, antivirusFiltering, contentFiltering);
    OutMailReturns&     outMailReturns     = add<OutMailReturns>(sorter, outMail);
    SMTP&               smtp               = add<SMTP>(sorter, outMail.inquiry());
    POP3Retr&           pop3Retr           = add<POP3Retr>(sorter, smtp, smtp);
    POP3&               pop3               = add<POP3>(smtp, pop3Retr);
    IMAP4&              imap4              = add<IMAP4>(pop3Retr);
    WebMail&            webMail            = add<WebMail>(sorter, pop3Retr);
    LDAP&               ldap               = add<LDAP>();
};
// clang-format on

}  // namespace ovx
