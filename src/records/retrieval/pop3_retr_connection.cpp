#include "records/retrieval/pop3_retr_connection.h"
namespace ovx {

void readValue(const SettingsFileIni& file, std::string_view key, RemoteText& value) {
    if (const auto text = file.getValue(key)) value = *text;
}
void readValue(const SettingsFileIni& file, std::string_view key, RemotePassword& value) {
    Password stored;
    readValue(file, key, stored);
    value = stored.text;
}
void writeValue(SettingsFileIni& file, std::string_view key, const RemotePassword& value, const WriteOptions& options) {
    writeValue(file, key, Password{value.str()}, options);
}

void POP3RetrConnection::readValues(const SettingsFileIni& file) {
    if (const auto version = file.getUInt("sslversion"); version && *version <= 5) useSSL = *version > 0;
    if (const auto mode = file.getUInt("sslmode"); mode && *mode <= 6) {
        useSSL = *mode > 0;
        requireSSL = *mode >= 1 && *mode <= 3;
    }
    readValue(file, "usessl", useSSL);
    readValue(file, "requiressl", requireSSL);
}

bool POP3RetrConnection::isSameRemoteAccount(const POP3RetrConnection& other) const {
    return equalsNoCase(host.str(), other.host.str()) && equalsNoCase(user.str(), other.user.str()) &&
           password == other.password;
}
Status POP3RetrConnection::validate() const {
    if (host.empty()) return MessageId::noHostAddress;
    if (!enabled) return {};
    if (port < 1 || port > 65535) return MessageId::invalidPort;
    if (!useLeaveCopyOnServer) return {};
    if (useDeleteAfterDays && deleteAfterDays == 0) return MessageId::deleteAfterDaysIsZero;
    if (useDeleteAfterCount && deleteAfterCount == 0) return MessageId::deleteIfExceedsCountIsZero;
    return {};
}
std::string POP3RetrConnection::describe(bool withState) const {
    const std::string account = user.str() + "@" + host.str();
    return withState ? (enabled ? "Enabled: " : "Disabled: ") + account : account;
}

}  // namespace ovx
