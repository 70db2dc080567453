#include "smtp/antispam/pop_before_smtp.h"

#include "platform/clock.h"
namespace ovx {
namespace {

bool isUsed(const SMTPSettings& settings) { return settings.useSmtpAuth && settings.useSmtpAuthPopBefore; }
std::chrono::milliseconds lifetime(const SMTPSettings& settings) {
    return std::chrono::minutes(settings.smtpAuthPopBeforeTimeMins);
}

}  // namespace

void POPBeforeSMTP::add(const IPAddress& client, const SaslLogin& login) {
    const auto settings = settings_.get();
    const auto now = platform::steadyNow();
    std::scoped_lock hold(lock_);
    if (!isUsed(*settings)) return entries_.clear();
    if (entries_.size() >= mostEntries && !entries_.contains(client)) {
        std::erase_if(entries_, [&](const auto& e) { return now - e.second.time > lifetime(*settings); });
        if (entries_.size() >= mostEntries) return;
    }
    entries_.insert_or_assign(client, Entry{login, now});
}

std::optional<SaslLogin> POPBeforeSMTP::lookup(const IPAddress& client) {
    const auto settings = settings_.get();
    std::scoped_lock hold(lock_);
    if (!isUsed(*settings)) entries_.clear();
    const auto found = entries_.find(client);
    if (found == entries_.end() || platform::steadyNow() - found->second.time > lifetime(*settings)) return {};
    return found->second.login;
}

}  // namespace ovx
