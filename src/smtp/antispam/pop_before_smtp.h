#pragma once
#include <chrono>
#include <cstddef>
#include <optional>
#include <unordered_map>

#include "core/ip_address.h"
#include "core/settings/settings_store.h"
#include "platform/mutex.h"
#include "records/smtp/smtp_settings.h"
#include "service/sasl.h"
namespace ovx {

// Who has just logged in to read mail may send some from the same address for a while. Any thread may call it.
class POPBeforeSMTP {
public:
    static constexpr std::size_t mostEntries = 10000;  // above it new addresses are not remembered

    explicit POPBeforeSMTP(const SettingsStoreIni<SMTPSettings>& settings) : settings_(settings) {}

    void add(const IPAddress& client, const SaslLogin& login);
    std::optional<SaslLogin> lookup(const IPAddress& client);  // who logged in last from there

private:
    struct Entry {
        SaslLogin login;
        std::chrono::milliseconds time;  // steady, of the login
    };

    const SettingsStoreIni<SMTPSettings>& settings_;
    platform::Mutex lock_;
    std::unordered_map<IPAddress, Entry, IPAddress::Hash> entries_ GUARDED_BY(lock_);
};

}  // namespace ovx
