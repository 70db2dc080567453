#include "records/store/redirection.h"
namespace ovx {

void readValue(const SettingsFileIni& file, std::string_view key, AddressesInOrder& list) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    list.clear();
    for (std::size_t i = 0; i < section->getValueCount(); ++i) {
        EmailAddress address;
        address.loadAddressAt(*section, i);
        if (address.isValid()) list.put(address);
    }
}
void writeValue(SettingsFileIni& file, std::string_view key, const AddressesInOrder& list, const WriteOptions&) {
    if (SettingsFileIni* section = file.addSection(key))
        for (const EmailAddress& address : list) address.saveAddress(*section, "-");
}

Status Redirection::canAddAddress() const {
    return addresses.size() < maxAddresses ? Status() : Status(MessageId::maxRedirectionsReached);
}
Status Redirection::addAddress(const EmailAddress& address) {
    if (!address.isValid()) return MessageId::invalidEmailAddressFormat;
    if (const Status room = canAddAddress(); !room) return room;
    addresses.put(address);
    return {};
}
Status Redirection::validate() const {
    if (!enabled) return {};
    if (addresses.empty()) return MessageId::noRedirectionAddress;
    for (const EmailAddress& address : addresses)
        if (!address.isValid()) return MessageId::invalidEmailAddressFormat;
    return {};
}

}  // namespace ovx
