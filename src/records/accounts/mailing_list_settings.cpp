#include "records/accounts/mailing_list_settings.h"

#include "address/address_rules.h"
#include "core/text/strings.h"

namespace ovx {

constexpr std::string_view MailingListSettings::defaultRemovedBody =
    "We have received and processed your request to be removed from this mailing list.\r\n"
    "\r\n"
    "Mailing List: ####MAILINGLISTADDRESS####\r\n"
    "From: ####FROMADDRESS####\r\n"
    "Date: ####CURRENTTIME####";
constexpr std::string_view MailingListSettings::defaultAddedBody =
    "We have received and processed your request to be added to this mailing list.\r\n"
    "\r\n"
    "Mailing List: ####MAILINGLISTADDRESS####\r\n"
    "From: ####FROMADDRESS####\r\n"
    "Date: ####CURRENTTIME####";
constexpr std::string_view MailingListSettings::defaultNotifyBody =
    "The following mailing list action has occurred...\r\n"
    "\r\n"
    "Mailing List: ####MAILINGLISTADDRESS####\r\n"
    "Action:       ####ACTION####\r\n"
    "Details:      ####DETAILS####\r\n"
    "\r\n"
    "Triggered By:-\r\n"
    "Address: ####FROMADDRESS####\r\n"
    "IP:      ####FROMIP####\r\n"
    "\r\n"
    "List Status:-\r\n"
    "Address Count:           ####ADDRESSCOUNT####\r\n"
    "Addresses Added Today:   ####ADDRESSESADDEDTODAYCOUNT####\r\n"
    "Addresses Removed Today: ####ADDRESSESREMOVEDTODAYCOUNT####\r\n"
    "Triggered Today:         ####TRIGGEREDTODAYCOUNT####\r\n";

void MailingListSettings::readValues(const SettingsFileIni&) {
    std::string local = name;
    if (replaceChar(local, '@', '-') > 0) name = local;
}

void MailingListSettings::check(Checks& checks) {
    checks.orLeftOut(name, isValidLocalPart(name.str()) && !containsText(name.str(), ".."),
                     MessageId::invalidMailingListUserName);
    checks.orAsItIs(file, !file.empty(), MessageId::noMailingListFile);  // its mail waits
    if (!enabled) return;
    checks.orOff(allowAutoAdd, triggerText, !triggerText.empty(), MessageId::noTriggerText);
    checks.orUsual(maxTriggersPerDay, maxTriggersPerDay > 0, MessageId::maxTriggersPerDayIsZero);
    checks.orOff(useTriggeredReplyTo, triggeredReplyTo, triggeredReplyTo.isValid(), MessageId::invalidTriggerReplyTo);
    checks.orOff(useTriggeredFrom, triggeredFrom, triggeredFrom.isValid(), MessageId::invalidTriggerFrom);
    checks.orOff(allowAutoRemove, autoRemoveSubject, !autoRemoveSubject.empty(), MessageId::noAutoRemoveSubject);
    checks.orOff(useNotifyAddress, notifyAddresses, notifyAddresses.isValid(), MessageId::invalidAutoNotifyAddress);
}

}  // namespace ovx
