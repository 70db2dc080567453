#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "message/dkim/dkim_result.h"
#include "message/learned_mark.h"
#include "message/recipient.h"
namespace ovx {

enum class SPFResult : unsigned { neutral, pass, fail, softFail, none, tempError, permError };
std::string_view spfResultName(SPFResult result);  // "NEUTRAL", "PASS", ...
void readValue(const SettingsFileIni& file, std::string_view key, SPFResult& value);
void writeValue(SettingsFileIni& file, std::string_view key, SPFResult value, const WriteOptions&);

// What travels with a message: from whom, to whom, and what the checks and filters found. The field list is for those
// who keep a message over a restart.
struct EmailEnvelope {
    static constexpr std::size_t mostRecipients = 10240;  // whoever needs more makes further copies

    EmailAddress sender;
    std::vector<Recipient> recipients;
    NameList recipientDomains, recipientGroups;  // every account of them is a recipient
    std::int64_t writtenAt = 0;                  // UTC; whoever was renamed later still gets it
    std::string smtpFromHost;                    // as the client named itself in HELO or EHLO
    std::string deliveryFolder;                  // of each local recipient; empty for the usual one
    bool senderTrusted = false;                  // logged in, or known to be good
    std::string login;                           // the account that handed it in, where one has logged in
    std::string holder;                          // see `Email::setHolder`

    bool spam = false;
    LearnedMark learned;  // one stored copy of the message carries it, since it was learned once
    bool hasBayesianScore = false;
    float bayesianScore = 0;  // 0 to 100
    DKIMResult dkim;
    SPFResult spf = SPFResult::none;
    std::string spfReason;
    NameList customEvents;    // filters test them
    NameList strippedParts;   // what filters took out
    NameList passedAccounts;  // that have sent it on: when it comes back, it stays with them

    // A message and all copies that mailing lists make of it are one original, which nobody is to get twice.
    bool isListCopy = false;
    bool isStrangersText = false;                  // whoever wrote it does not speak for the sender that it names
    bool isServersText = false;                    // an answer or a notice
    NameList passedLists;                          // the addresses of the lists that have handed the original on
    std::vector<EmailAddress> originalRecipients;  // whom it was for itself; known once a list has it

    bool operator==(const EmailEnvelope&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("sender", r.sender);
        field("recipients", r.recipients);
        field("recipientdomains", r.recipientDomains);
        field("recipientgroups", r.recipientGroups);
        field("writtenat", r.writtenAt);
        field("smtpfromhost", r.smtpFromHost);
        field("deliveryfolder", r.deliveryFolder);
        field("sendertrusted", r.senderTrusted);
        field("login", r.login);
        field("holder", r.holder);
        field("spam", r.spam);
        field("learnedasspam", r.learned.asSpam);
        field("learnedasnonspam", r.learned.asNonSpam);
        field("learnedinchapter", r.learned.chapter);
        field("hasbayesianscore", r.hasBayesianScore);
        field("bayesianscore", r.bayesianScore);
        field("dkim", r.dkim);
        field("spf", r.spf);
        field("spfreason", r.spfReason);
        field("customevents", r.customEvents);
        field("strippedparts", r.strippedParts);
        field("passedaccounts", r.passedAccounts);
        field("islistcopy", r.isListCopy);
        field("isstrangerstext", r.isStrangersText);
        field("isserverstext", r.isServersText);
        field("passedlists", r.passedLists);
        field("originalrecipients", r.originalRecipients);
    }
    void readValues(const SettingsFileIni& file);  // older files name the accounts for all recipients together
};
void readValue(const SettingsFileIni& file, std::string_view key, float& value);
void writeValue(SettingsFileIni& file, std::string_view key, float value, const WriteOptions&);

// The sender's own card, when the sender has an account here. Texts of generated mails quote it.
struct SenderPersonalData {
    std::string displayName, emailAddress, firstName, surname, organisation, department, street, city, state, postcode,
        country, telephone, description;
    bool operator==(const SenderPersonalData&) const = default;
};

}  // namespace ovx
