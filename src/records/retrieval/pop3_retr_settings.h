#pragma once
#include <string>
#include <vector>

#include "records/retrieval/pop3_retr_auto.h"
#include "records/service/service_settings.h"
namespace ovx {

// The settings of the service that collects mail from remote mailboxes; the file "pop3retr.ini" of the server.
// clang-format off
struct POP3RetrSettings : ServiceSettings {
    static constexpr unsigned fewestMailsPerConnection = 5;

    unsigned maxConnections         = 20;  // an emptied field is stored as 0 and counts as 1
    unsigned maxQueueSize           = 500;  // waiting and running together
    unsigned pollFrequencyMins      = 60;   // of the domain-wide retrievals
    unsigned maxTriggersPerDay      = 2000;  // by logins, all users together
    unsigned maxTriggersPerDayPerIP = 50;

    bool     useMaxMailsPerConnection     = true;
    unsigned maxMailsPerConnection        = 25;
    bool     ifMaxMailsReachedReconnect   = true;
    bool     insertReceivedLine           = true;
    bool     insertForFieldInReceivedLine = false;
    bool     useConvertBareLFs            = false;  // a bare LF ends a line of a message
    unsigned maxHopCount                  = 50;
    bool     sendHopCountFailure          = true;

    // Which of the SMTP service's anti-spam checks hold for domain-wide retrievals ("autos") and for those of users.
    // (The notices that these settings name go to nobody: the sender of a collected message may be anybody.)
    bool useSpamWhiteListForAutos    = false;
    bool useSpamWhiteListForUsers    = false;
    bool useSpamBlackListForAutos    = false;
    bool useSpamBlackListForUsers    = false;
    bool useSendSpamBlackListFailure = false;
    bool useDkimForAutos             = false;
    bool useDkimForUsers             = false;
    bool useSendDkimFailure          = false;
    bool useBayesForAutos            = false;
    bool useBayesForUsers            = false;
    bool useSendBayesFailure         = false;

    std::vector<POP3RetrAuto> retrievals;

    bool operator==(const POP3RetrSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettings::eachField(r, field);
        field("maxconnections",               r.maxConnections);
        field("maxqueuesize",                 r.maxQueueSize);
        field("pollfrequencymins",            r.pollFrequencyMins);
        field("maxtriggersperday",            r.maxTriggersPerDay);
        field("maxtriggersperdayperip",       r.maxTriggersPerDayPerIP);
        field("usemaxmailsperconnection",     r.useMaxMailsPerConnection);
        field("maxmailsperconnection",        r.maxMailsPerConnection);
        field("ifmaxmailsreachedreconnect",   r.ifMaxMailsReachedReconnect);
        field("insertreceivedline",           r.insertReceivedLine);
        field("insertforfieldinreceivedline", r.insertForFieldInReceivedLine);
        field("useconvertbarelfs",            r.useConvertBareLFs);
        field("maxhopcount",                  r.maxHopCount);
        field("sendhopcountfailure",          r.sendHopCountFailure);
        field("usespamwhitelistforautos",     r.useSpamWhiteListForAutos);
        field("usespamwhitelistforusers",     r.useSpamWhiteListForUsers);
        field("usespamblacklistforautos",     r.useSpamBlackListForAutos);
        field("usespamblacklistforusers",     r.useSpamBlackListForUsers);
        field("usesendspamblacklistfailure",  r.useSendSpamBlackListFailure);
        field("usedkimforautos",              r.useDkimForAutos);
        field("usedkimforusers",              r.useDkimForUsers);
        field("usesenddkimfailure",           r.useSendDkimFailure);
        field("usebayesforautos",             r.useBayesForAutos);
        field("usebayesforusers",             r.useBayesForUsers);
        field("usesendbayesfailure",          r.useSendBayesFailure);
        field("retrievals",                   r.retrievals);
    }

    void check(Checks& checks);  // of a disabled service only the retrievals
    Status validate() const { return firstFault(*this); }
    std::vector<std::string> describe() const;

    // Whoever edits the retrievals hands in a log, with which the download histories then follow. What is refused
    // changes nothing.
    Status addRetrieval(const POP3RetrAuto& retrieval);
    Status updateRetrieval(std::size_t index, const POP3RetrAuto& retrieval);
    bool removeRetrieval(std::size_t index);  // false when there is none
    std::string retrievalListText(std::size_t index, bool withState) const;  // with its number, for lists
};
// clang-format on

}  // namespace ovx
