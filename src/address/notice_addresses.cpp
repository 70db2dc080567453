#include "address/notice_addresses.h"

#include <algorithm>

#include "core/text/strings.h"

namespace ovx {

bool NoticeAddresses::add(std::string_view address) {
    if (items.size() >= most) return false;
    const EmailAddress entry(equalsNoCase(address, admin) ? admin : address);
    if (entry.getAddress() != admin && !entry.isValid()) return false;
    items.push_back(entry);
    return true;
}

void NoticeAddresses::set(const std::vector<std::string>& addresses) {
    items.clear();
    for (const std::string& address : addresses) add(address);
}

bool NoticeAddresses::isValid() const {
    return std::all_of(items.begin(), items.end(),
                       [](const EmailAddress& a) { return a.getAddress() == admin || a.isValid(); });
}

std::vector<EmailAddress> NoticeAddresses::resolve(const EmailAddress& administrator) const {
    std::vector<EmailAddress> out;
    for (const EmailAddress& entry : items) {
        const EmailAddress& address = entry.getAddress() == admin ? administrator : entry;
        if (address.isValid()) out.push_back(address);
    }
    return out;
}

void readValue(const SettingsFileIni& file, std::string_view key, NoticeAddresses& value) {
    if (const auto text = file.getValue(key)) value.set(splitString(*text, ';'));
}
void writeValue(SettingsFileIni& file, std::string_view key, const NoticeAddresses& value, const WriteOptions&) {
    std::string out;
    for (const EmailAddress& address : value.items) {
        if (!out.empty()) out += ';';
        out += address.getAddress();
    }
    file.setValue(key, out);
}

}  // namespace ovx
