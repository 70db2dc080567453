#pragma once
#include <string_view>

#include "address/email_address.h"
#include "core/not_compared.h"
#include "core/text/sorted_by_name.h"
#include "records/accounts/group.h"
namespace ovx {

using AddressesInOrder = SortedByName<EmailAddress, &EmailAddress::getAddress>;
// Their texts alone; the file's invalid ones are left out.
void readValue(const SettingsFileIni& file, std::string_view key, AddressesInOrder& list);
void writeValue(SettingsFileIni& file, std::string_view key, const AddressesInOrder& list, const WriteOptions&);

// Where an account's mail goes on to; part of "delivery.ini".
// clang-format off
struct Redirection {
    bool enabled      = false;
    bool stillDeliver = false;  // the account keeps a copy
    bool cycleMode    = false;  // each message goes to the next address only
    AddressesInOrder addresses;

    NotCompared<unsigned> maxAddresses = 64;  // counts only when one is added
    void applyGroupLimit(const Group& group) { maxAddresses = group.maxRedirectionEntries; }

    bool operator==(const Redirection&) const = default;
    bool shouldDeliverLocally() const { return !enabled || stillDeliver; }
    Status canAddAddress() const;
    Status addAddress(const EmailAddress& address);  // replaces the same one, whose name or letter case may differ
    void removeAddress(const EmailAddress& address) { addresses.remove(address.getAddress()); }
    Status validate() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",      r.enabled);
        field("stilldeliver", r.stillDeliver);
        field("cyclemode",    r.cycleMode);
        field("redirections", r.addresses);
    }
};
// clang-format on

}  // namespace ovx
