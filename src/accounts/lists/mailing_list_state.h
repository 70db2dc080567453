#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/ip_address.h"
#include "records/store/redirection.h"
namespace ovx {

void readValue(const SettingsFileIni& file, std::string_view key, IPAddress& value);
void writeValue(SettingsFileIni& file, std::string_view key, const IPAddress& value, const WriteOptions&);

// Who gets what is sent to a list. Each stands once, whatever its letter case, as it was spelled last.
struct MailingListMembers {
    AddressesInOrder addresses;
    SortedNames groups, domains;  // all their users are members

    bool operator==(const MailingListMembers&) const = default;
    // These members, with what happened to others on the way from `was` to `now`.
    MailingListMembers withChanges(const MailingListMembers& was, const MailingListMembers& now) const;
};

// What a list's mail commands did today.
struct MailingListDay {
    struct EntryIp {
        IPAddress ip;
        unsigned count = 0;  // addresses that joined from there
        bool operator==(const EntryIp&) const = default;

        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("ip", r.ip);
            field("count", r.count);
        }
    };
    std::string date;  // as 8 digits
    unsigned addedCount = 0;
    unsigned removedCount = 0;
    unsigned triggerCount = 0;
    unsigned strangersTriggerCount = 0;  // those among them whose senders had not logged in
    std::vector<EntryIp> entryIps;

    bool operator==(const MailingListDay&) const = default;
    void rollDay();  // begins anew when the date is another; call it before anything is counted or compared
    void recordAdd(const IPAddress& ip);
    // Strangers have a day's limit of their own, so that they use up nobody else's.
    bool hasReached(unsigned most, bool byStranger) const {
        return (byStranger ? strangersTriggerCount : triggerCount - strangersTriggerCount) >= most;
    }
    void countTrigger(bool byStranger);

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("lastmodtime", r.date);
        field("todaysaddedcount", r.addedCount);
        field("todaysremovedcount", r.removedCount);
        field("todaystriggercount", r.triggerCount);
        field("todaysstrangerstriggercount", r.strangersTriggerCount);
        field("todayentryips", r.entryIps);
    }
    void readValues(const SettingsFileIni&);  // leaves out what is no address
};

// The file that a list has of its own.
struct MailingListState {
    MailingListMembers members;
    MailingListDay today;

    bool operator==(const MailingListState&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("addresses", r.members.addresses);
        field("groups", r.members.groups);
        field("domains", r.members.domains);
        field("todayrecord", r.today);
    }
};

}  // namespace ovx
