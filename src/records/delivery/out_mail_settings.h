#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "records/delivery/domain_entries.h"
#include "records/delivery/outgoing_route.h"
#include "records/service/service_settings.h"
namespace ovx {

// How mail for other servers is queued and delivered; the file "outmail.ini".
// clang-format off
struct OutMailSettings : ServiceSettings {
    OutgoingRoute route;

    unsigned    queueLifeMins          = 180;
    unsigned    resendDelayMins        = 10;
    unsigned    maxQueueSize           = 5000;
    unsigned    maxOutboundConnections = 20;
    unsigned    maxRcptPerTransaction  = 64;

    bool        useSendWarningMails              = false;
    bool        attachOriginalMailToWarningMail  = false;
    unsigned    sendWarningMailsAfterMins        = 60;
    bool        useSendFailureMails              = true;
    bool        attachOriginalMailToFailureMail  = false;
    bool        useSendTransmissionConfirmation  = false;

    // Started for each recipient that is given up; "%s" in the parameters is the address.
    bool        useRecipientFailApplication        = false;
    std::string recipientFailApplicationPath;
    std::string recipientFailApplicationParameters = "%s";
    bool        recipientFailApplicationHideWindow = true;

    bool        useDefaultLocalIp = false;
    std::string defaultLocalIp;
    DomainEntries<DomainLocalIp, MessageId::localIPDomainAlreadyExists> localIps;

    bool        useStaticRoutes = true;
    DomainEntries<StaticRoute, MessageId::staticRouteAlreadyExists> staticRoutes;

    bool        useDkim = true;
    DomainEntries<OutMailDKIM, MessageId::dkimDomainAlreadyExists> dkim;
    std::string dkimDefaultDomain;  // signs for the domains without an entry of their own

    bool operator==(const OutMailSettings&) const = default;

    unsigned mostConnections() const { return maxOutboundConnections > 0 ? maxOutboundConnections : 1; }

    // Null when there is none.
    const DomainLocalIp* findLocalIp(std::string_view senderDomain) const { return localIps.find(senderDomain); }
    const OutgoingRoute* findStaticRoute(std::string_view domain) const;   // one that is in use
    const OutMailDKIM*   findDkim(std::string_view senderDomain) const;    // may be disabled

    void check(Checks& checks);  // a disabled record is valid
    Status validate() const { return firstFault(*this); }
    std::vector<std::string> describe() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettings::eachField(r, field);
        field("route",                              r.route);
        field("queuelifemins",                      r.queueLifeMins);
        field("resenddelaymins",                    r.resendDelayMins);
        field("maxqueuesize",                       r.maxQueueSize);
        field("maxoutboundconnections",             r.maxOutboundConnections);
        field("maxrcptpertransaction",              r.maxRcptPerTransaction);
        field("usesendwarningmails",                r.useSendWarningMails);
        field("attachoriginalmailtowarningmail",    r.attachOriginalMailToWarningMail);
        field("sendwarningmailsaftermins",          r.sendWarningMailsAfterMins);
        field("usesendfailuremails",                r.useSendFailureMails);
        field("usesendtransmissionconfirmation",    r.useSendTransmissionConfirmation);
        field("userecipientfailapplication",        r.useRecipientFailApplication);
        field("recipientfailapplicationpath",       r.recipientFailApplicationPath);
        field("recipientfailapplicationparameters", r.recipientFailApplicationParameters);
        field("recipientfailapplicationhidewindow", r.recipientFailApplicationHideWindow);
        field("attachoriginalmailtofailuremail",    r.attachOriginalMailToFailureMail);
        field("usedefaultlocalip",                  r.useDefaultLocalIp);
        field("defaultlocalip",                     r.defaultLocalIp);
        field("localips",                           r.localIps);
        field("usestaticroutes",                    r.useStaticRoutes);
        field("staticroutes",                       r.staticRoutes);
        field("usedkim",                            r.useDkim);
        field("dkim",                               r.dkim);
        field("dkimdefaultdomain",                  r.dkimDefaultDomain);
    }
};
// clang-format on

}  // namespace ovx
