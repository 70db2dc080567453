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

KnownLogins::Hash KnownLogins::hashOf(std::string_view text) const {
    Hash hash;
    std::memcpy(&hash, hmac(DigestType::sha256, key_, text).data(), sizeof(hash));
    return hash;
}
KnownLogins::Hash KnownLogins::hashOf(const IPAddress& client, std::string_view account) const {
    return hashOf(client.clientNetwork().toString() + "\n" + toLowerCase(account));
}

bool KnownLogins::has(const IPAddress& client, std::string_view account) const {
    std::scoped_lock hold(lock_);
    const auto found = accounts_.find(hashOf(toLowerCase(account)));
    return found != accounts_.end() &&
           std::ranges::any_of(found->second, [from = hashOf(client, account), oldest = today() - month](
                                                  const Login& one) { return one.from == from && one.day >= oldest; });
}

void KnownLogins::add(const IPAddress& client, std::string_view account) {
    std::scoped_lock hold(lock_);
    const Login login{hashOf(client, account), today()};
    const Hash who = hashOf(toLowerCase(account));
    const auto isNoted = [&](const Login& one) { return one.from == login.from && one.day >= login.day; };
    if (const auto found = accounts_.find(who); found != accounts_.end() && std::ranges::any_of(found->second, isNoted))
        return;
    makeRoom(login.day);
    if (size_ >= mostOfAll) return;
    enter(who, login);
    changed_ = true;
}

void KnownLogins::enter(Hash account, Login login) {
    std::vector<Login>& logins = accounts_[account];
    size_ -= std::erase_if(logins, [&](const Login& one) { return one.from == login.from; });
    if (logins.size() >= mostOfAccount) {
        logins.erase(logins.begin());
        --size_;
    }
    logins.push_back(login);
    ++size_;
}

void KnownLogins::makeRoom(Day today) {
    if (size_ < mostOfAll || triedToMakeRoom_ == today) return;
    triedToMakeRoom_ = today;
    for (Day oldest = today - month; size_ > mostOfAll / 2 && oldest <= today; oldest += 5) dropOlderThan(oldest);
}
void KnownLogins::dropOlderThan(Day day) {
    for (auto& [account, logins] : accounts_)
        size_ -= std::erase_if(logins, [&](const Login& one) { return one.day < day; });
    std::erase_if(accounts_, [](const auto& account) { return account.second.empty(); });
}

platform::Done KnownLogins::load(std::string_view path) {
    std::scoped_lock holdFile(fileLock_);
    path_ = path;
    isRead_ = false;
    return read();
}

// One line for each account: the logins into it with their days.
platform::Done KnownLogins::read() {
    SettingsFileIni file;
    const platform::Done loaded = file.load(path_);
    isRead_ = loaded || loaded.cause().isAbsent();
    const std::string_view key = file.getValue("key").value_or("");
    if (!loaded || file.getUInt("version") != 1u || key.empty()) return isRead_ ? platform::Done() : loaded;
    std::scoped_lock hold(lock_);
    key_ = key;
    accounts_.clear();
    size_ = 0;
    for (std::size_t i = 0; i < file.getValueCount(); ++i) {
        const auto account = toNumber(file.getKeyAt(i), 16);
        if (!account || file.getKeyAt(i).size() != 16) continue;
        for (const std::string& text : splitString(file.getValueAt(i), ' ')) {
            const std::size_t colon = std::min(text.find(':'), text.size());
            const auto hash = toNumber(std::string_view(text).substr(0, colon), 16);
            const auto day = toNumber(std::string_view(text).substr(std::min(colon + 1, text.size())), 10);
            if (hash && day && size_ < mostOfAll) enter(*account, {*hash, Day(std::min<Hash>(*day, today()))});
        }
    }
    return {};
}

std::string KnownLogins::asText() const {
    SettingsFileIni top;
    top.setUInt("version", 1);
    top.setValue("key", key_);
    std::string text = top.text();
    for (const auto& [account, logins] : accounts_) {
        const std::string name = toText(account, 16);
        text.append(16 - name.size(), '0').append(name) += '=';
        for (const Login& one : logins)
            text.append(&one == &logins.front() ? "" : " ").append(toText(one.from, 16) + ":" + toText(one.day, 10));
        text += "\r\n";
    }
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
