#pragma once
#include <string>
#include <string_view>

#include "address/notice_addresses.h"
#include "core/settings/checks.h"
namespace ovx {

// How a mailing list works; a section of "mailinglists.ini", where "domain" stands in front. Its members live in a file
// of the list's own.
// clang-format off
struct MailingListSettings {
    bool            enabled = false;
    CutText<100>    name;  // the part of the list's address before the "@"
    CutText<255>    file;  // holds the members and the counters of the day
    CutText<512>    triggerText = "TRIGGER";
    bool            useTriggeredReplyTo = false;
    EmailAddress    triggeredReplyTo;
    bool            useTriggeredFrom = false;
    EmailAddress    triggeredFrom;
    unsigned        maxTriggersPerDay         = 100;
    bool            useOnlyMembersCanTrigger  = false;
    bool            useSMTPSender             = false;  // generated mails carry an envelope sender
    bool            allowAutoRemove           = false;
    CutText<1024>   autoRemoveSubject         = "REMOVE ME";
    bool            sendRemovedMessage        = false;
    CutText<1024>   removedMessageSubject     = "Auto-Response: Removed From Mailing List";
    bool            removedMessageBodyIsFilePath = false;
    CutLines<102400> removedMessageBody       = defaultRemovedBody;
    CutText<102400> removedMessageBodyFilePath;
    bool            allowAutoAdd              = false;
    bool            useAutoAddSubject         = false;
    std::string     autoAddSubject            = "ADD ME";
    bool            sendAddedMessage          = false;
    CutText<1024>   addedMessageSubject       = "Auto-Response: Added To Mailing List";
    bool            addedMessageBodyIsFilePath = false;
    CutLines<102400> addedMessageBody         = defaultAddedBody;
    CutText<102400> addedMessageBodyFilePath;
    bool            useNotifyAddress          = false;
    NoticeAddresses notifyAddresses;
    unsigned        maxAddresses              = 5000;
    unsigned        maxAddressesPerIPPerDay   = 10;
    unsigned        maxAddressesPerDay        = 500;
    bool            notifyOnAdd               = true;
    bool            notifyOnAddFail           = true;
    bool            notifyOnRemove            = true;
    bool            notifyOnTrigger           = true;
    bool            notifyOnTriggerFail       = false;
    CutText<1024>   notifySubject             = "Mailing List Notification - ####ACTION####";
    bool            notifyBodyIsFilePath      = false;
    CutLines<102400> notifyBody               = defaultNotifyBody;
    CutText<102400> notifyBodyFilePath;

    bool operator==(const MailingListSettings&) const = default;
    bool hasName(std::string_view text) const { return equalsNoCase(name.str(), text); }
    void check(Checks& checks);
    Status validate() const { return firstFault(*this); }

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",                      r.enabled);
        field("user",                         r.name);
        field("file",                         r.file);
        field("triggertext",                  r.triggerText);
        field("usetriggeredreplyto",          r.useTriggeredReplyTo);
        field("triggeredreplyto",             r.triggeredReplyTo);
        field("usetriggeredfrom",             r.useTriggeredFrom);
        field("triggeredfrom",                r.triggeredFrom);
        field("maxtriggersperday",            r.maxTriggersPerDay);
        field("useonlymemberscantrigger",     r.useOnlyMembersCanTrigger);
        field("usesmtpsender",                r.useSMTPSender);
        field("allowautoremove",              r.allowAutoRemove);
        field("autoremovesubject",            r.autoRemoveSubject);
        field("sendremovedmessage",           r.sendRemovedMessage);
        field("removedmessagesubject",        r.removedMessageSubject);
        field("removedmessagebodyisfilepath", r.removedMessageBodyIsFilePath);
        field("removedmessagebody",           r.removedMessageBody);
        field("removedmessagebodyfilepath",   r.removedMessageBodyFilePath);
        field("allowautoadd",                 r.allowAutoAdd);
        field("useautoaddsubject",            r.useAutoAddSubject);
        field("autoaddsubject",               r.autoAddSubject);
        field("sendaddedmessage",             r.sendAddedMessage);
        field("addedmessagesubject",          r.addedMessageSubject);
        field("addedmessagebodyisfilepath",   r.addedMessageBodyIsFilePath);
        field("addedmessagebody",             r.addedMessageBody);
        field("addedmessagebodyfilepath",     r.addedMessageBodyFilePath);
        field("usenotifyaddress",             r.useNotifyAddress);
        field("notifyaddress",                r.notifyAddresses);
        field("maxaddresses",                 r.maxAddresses);
        field("maxaddressesperipperday",      r.maxAddressesPerIPPerDay);
        field("maxaddressesperday",           r.maxAddressesPerDay);
        field("notifyonadd",                  r.notifyOnAdd);
        field("notifyonaddfail",              r.notifyOnAddFail);
        field("notifyonremove",               r.notifyOnRemove);
        field("notifyontrigger",              r.notifyOnTrigger);
        field("notifyontriggerfail",          r.notifyOnTriggerFail);
        field("notifysubject",                r.notifySubject);
        field("notifybodyisfilepath",         r.notifyBodyIsFilePath);
        field("notifybody",                   r.notifyBody);
        field("notifybodyfilepath",           r.notifyBodyFilePath);
    }
    void readValues(const SettingsFileIni&);  // "@" in the name becomes "-"

    static const std::string_view defaultRemovedBody, defaultAddedBody, defaultNotifyBody;
};
// clang-format on

}  // namespace ovx
