#include "service/known_logins.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <iterator>
#include <optional>

#include "core/crypto/digests.h"
#include "core/crypto/random_text.h"
#include "core/settings/settings_file.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {
namespace {
constexpr std::int64_t month = 31;
std::int64_t today() { return platform::now() / 1'000'000'000 / 86400; }

std::string toText(std::uint64_t number, int base) {
    char digits[24];
    return {digits, std::to_chars(digits, std::end(digits), number, base).ptr};
}
std::optional<std::uint64_t> toNumber(std::string_view text, int base) {
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    if (error != std::errc() || end != text.data() + text.size()) return {};
    return number;
}
}  // namespace

KnownLogins::KnownLogins() : key_(randomAlnum(32)) {}

KnownLogins::Hash KnownLogins::hashOf(const IPAddress& client, std::string_view account) const {
    Hash hash;
    const std::string text = client.clientNetwork().toString() + "\n" + toLowerCase(account);
    std::memcpy(&hash, hmac(DigestType::sha256, key_, text).data(), sizeof(hash));
    return hash;
}

bool KnownLogins::has(const IPAddress& client, std::string_view account) const {
    std::scoped_lock hold(lock_);
    const auto found = logins_.find(hashOf(client, account));
    return found != logins_.end() && found->second >= today() - month;
}

void KnownLogins::add(const IPAddress& client, std::string_view account) {
    std::scoped_lock hold(lock_);
    if (logins_.size() >= most)
        for (Day oldest = today() - month; logins_.size() > most / 2; oldest += 5) dropOlderThan(oldest);
    Day& latest = logins_[hashOf(client, account)];
    changed_ |= latest != today();
    latest = today();
}

void KnownLogins::dropOlderThan(Day day) {
    std::erase_if(logins_, [&](const auto& login) { return login.second < day; });
}

platform::Done KnownLogins::load(std::string_view path) {
    std::scoped_lock holdFile(fileLock_);
    path_ = path;
    isRead_ = false;
    return read();
}

// A line for each login and its day: "-=HASH:DAY". Older files have those into an account in one line.
platform::Done KnownLogins::read() {
    SettingsFileIni file;
    const platform::Done loaded = file.load(path_);
    isRead_ = loaded || loaded.cause().isAbsent();
    const std::string_view key = file.getValue("key").value_or("");
    if (!loaded || file.getUInt("version") != 1u || key.empty()) return isRead_ ? platform::Done() : loaded;
    std::scoped_lock hold(lock_);
    key_ = key;
    logins_.clear();
    for (std::size_t i = 0; i < file.getValueCount(); ++i)
        for (const std::string& text : splitString(file.getValueAt(i), ' ')) {
            const std::size_t colon = text.find(':');
            if (colon == text.npos) continue;
            const auto hash = toNumber(text.substr(0, colon), 16), day = toNumber(text.substr(colon + 1), 10);
            if (hash && day) logins_[*hash] = std::min(Day(*day), today());
        }
    return {};
}

std::string KnownLogins::asText() const {
    SettingsFileIni top;
    top.setUInt("version", 1);
    top.setValue("key", key_);
    std::string text = top.text();
    for (const auto& [login, day] : logins_) text += "-=" + toText(login, 16) + ":" + toText(day, 10) + "\r\n";
    return text;
}

platform::Done KnownLogins::saveIfChanged() {
    std::scoped_lock holdFile(fileLock_);
    std::string text;
    {
        std::scoped_lock hold(lock_);
        if (!changed_ || path_.empty()) return {};
    }
    if (!isRead_)
        if (const platform::Done done = read(); !done) return done;
    {
        std::scoped_lock hold(lock_);
        dropOlderThan(today() - month);
        text = asText();
        changed_ = false;
    }
    const auto written = platform::replaceFile(path_, text);
    std::scoped_lock hold(lock_);
    changed_ |= !written;
    return written.cause();
}

}  // namespace ovx
