#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "address/email_address.h"
namespace ovx {

// Whom a notice goes to: addresses, or "####ADMINEMAIL####" for the administrator of the day. Kept in one setting,
// joined with ";".
struct NoticeAddresses {
    static constexpr std::string_view admin = "####ADMINEMAIL####";
    static constexpr std::size_t most = 5000;

    std::vector<EmailAddress> items{EmailAddress(admin)};
    bool operator==(const NoticeAddresses&) const = default;

    bool add(std::string_view address);                   // false when it is neither, or the list is full
    void set(const std::vector<std::string>& addresses);  // to all that `add` takes
    bool isValid() const;                                 // every entry is one of the two
    // The addresses to send to, in their order. Invalid ones are left out, so it may be empty.
    std::vector<EmailAddress> resolve(const EmailAddress& administrator) const;
};
inline const std::vector<EmailAddress>& itemsOf(const NoticeAddresses& list) { return list.items; }
inline void setItems(NoticeAddresses& list, std::vector<EmailAddress> items) { list.items = std::move(items); }
// Reading leaves out what is invalid.
void readValue(const SettingsFileIni& file, std::string_view key, NoticeAddresses& value);
void writeValue(SettingsFileIni& file, std::string_view key, const NoticeAddresses& value, const WriteOptions&);

}  // namespace ovx
