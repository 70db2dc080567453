#include "accounts/state/open_accounts.h"

#include <algorithm>
#include <list>
#include <map>

#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/mutex.h"

namespace ovx {
namespace {
constexpr std::chrono::minutes idleLimit{5};
constexpr std::size_t mostIdle = 500;  // each may hold its log open
}  // namespace

struct OpenAccounts::Entry {
    // By domain and user in lower case. An account that is opened while its user gets another name may stand here twice
    // for a while: both hear of every change.
    using All = std::multimap<std::pair<std::string, std::string>, std::shared_ptr<Entry>>;

    std::shared_ptr<AccountControl> account;
    All::iterator place;       // until it is removed
    std::uint64_t number = 0;  // in the order of opening
    unsigned holders = 0;
    bool staysOpen = false;
    bool removed = false;
    std::chrono::milliseconds idleSince{};
    std::list<std::shared_ptr<Entry>>::iterator idlePlace;  // while nobody holds it

    // What the account was given last.
    User user;
    std::shared_ptr<const Domain> domain;
    Group group;
};

struct OpenAccounts::State {
    State(CurrentRegistry registry, AccountControl::Surroundings others)
        : current(std::move(registry)), surroundings(std::move(others)) {}

    const CurrentRegistry current;
    const AccountControl::Surroundings surroundings;
    platform::Mutex lock;  // guards the entries themselves as well
    Entry::All entries GUARDED_BY(lock);
    std::list<std::shared_ptr<Entry>> idle GUARDED_BY(lock);  // the longest idle first
    std::uint64_t lastNumber GUARDED_BY(lock) = 0;
    AccountControl::AccessLogSettings log GUARDED_BY(lock);

    static Entry::All::key_type keyOf(std::string_view user, std::string_view domain) {
        return {toLowerCase(domain), toLowerCase(user)};
    }
    void drop(const std::shared_ptr<Entry>& entry) NEEDS_LOCK(lock) {
        entry->removed = true;
        entries.erase(entry->place);
    }
    // Accounts close outside the lock, when `closed` goes.
    void closeIdle(std::vector<std::shared_ptr<Entry>>& closed) NEEDS_LOCK(lock) {
        const auto now = platform::steadyNow();
        while (!idle.empty() && (idle.size() > mostIdle || now - idle.front()->idleSince >= idleLimit)) {
            closed.push_back(std::move(idle.front()));
            idle.pop_front();
            drop(closed.back());
        }
    }
    void release(const std::shared_ptr<Entry>& entry) {
        std::vector<std::shared_ptr<Entry>> closed;
        std::scoped_lock hold(lock);
        if (--entry->holders > 0 || entry->removed) return;
        if (entry->staysOpen) {
            entry->idleSince = platform::steadyNow();
            entry->idlePlace = idle.insert(idle.end(), entry);
        } else {
            closed.push_back(entry);
            drop(entry);
        }
        closeIdle(closed);
    }
    // Gives an account its records as they are now; without them it is marked removed.
    void refresh(const std::shared_ptr<Entry>& entry, const Registry& registry, std::string_view userName,
                 std::string_view domainName) NEEDS_LOCK(lock) {
        const RegistryDomain* domain = registry.findDomain(domainName);
        const User* user = domain ? domain->users.find(userName) : nullptr;
        if (!user) {
            if (entry->holders == 0) idle.erase(entry->idlePlace);
            drop(entry);
            entry->account->markRemoved();
            return;
        }
        const Group& group = registry.groupOf(*user);
        if (*user == entry->user && *domain->settings == *entry->domain && group == entry->group) return;
        entry->account->parkRecords(*domain->settings, *user, group);
        entry->user = *user;
        entry->domain = domain->settings;
        entry->group = group;
        auto node = entries.extract(entry->place);
        node.key() = keyOf(user->name.str(), (*domain)->name.str());
        entry->place = entries.insert(std::move(node));
    }
    std::vector<std::shared_ptr<Entry>> all() const NEEDS_LOCK(lock) {
        std::vector<std::shared_ptr<Entry>> list;
        for (const auto& [key, entry] : entries) list.push_back(entry);
        return list;
    }
};

OpenAccounts::OpenAccounts(CurrentRegistry current, AccountControl::Surroundings surroundings)
    : state_(std::make_shared<State>(std::move(current), std::move(surroundings))) {}

OpenAccounts::OpenAccount OpenAccounts::open(std::string_view userName, std::string_view domainName, Purpose purpose) {
    std::vector<std::shared_ptr<Entry>> closed;
    std::shared_ptr<Entry> entry;
    {
        std::scoped_lock hold(state_->lock);
        // Looked up under the lock: a change of the registry finds the new entry, or is seen here.
        const auto registry = state_->current();
        const RegistryDomain* domain = registry->findDomain(domainName);
        const User* user = domain ? domain->users.find(userName) : nullptr;
        if (!user) return nullptr;
        auto key = State::keyOf(userName, domainName);
        if (const auto place = state_->entries.find(key); place != state_->entries.end()) {
            entry = place->second;
            if (entry->holders == 0) state_->idle.erase(entry->idlePlace);
        } else {
            entry = std::make_shared<Entry>();
            entry->user = *user;
            entry->domain = domain->settings;
            entry->group = registry->groupOf(*user);
            entry->number = ++state_->lastNumber;
            entry->account = std::make_shared<AccountControl>(*entry->domain, *user, entry->group, state_->log,
                                                              state_->surroundings);
            entry->place = state_->entries.emplace(std::move(key), entry);
        }
        ++entry->holders;
        if (purpose == Purpose::mail) entry->staysOpen = true;
        state_->closeIdle(closed);
    }
    return OpenAccount(entry->account.get(), [state = state_, entry](AccountControl*) { state->release(entry); });
}

std::vector<OpenAccountEntry> OpenAccounts::getEntries() const {
    std::vector<std::shared_ptr<Entry>> held;
    std::vector<OpenAccountEntry> list;
    std::scoped_lock hold(state_->lock);
    for (const auto& [key, entry] : state_->entries)
        if (entry->holders > 0) held.push_back(entry);
    std::sort(held.begin(), held.end(), [](const auto& a, const auto& b) { return a->number < b->number; });
    for (const auto& entry : held)
        list.push_back({entry->holders, entry->user.name, entry->domain->name, entry->group.name});
    return list;
}

void OpenAccounts::closeIdle() {
    std::vector<std::shared_ptr<Entry>> closed;
    std::scoped_lock hold(state_->lock);
    state_->closeIdle(closed);
}

void OpenAccounts::setLogSettings(const AccountControl::AccessLogSettings& settings, bool applyToOpen) {
    std::scoped_lock hold(state_->lock);
    state_->log = settings;
    if (!applyToOpen) return;
    for (const auto& [key, entry] : state_->entries) entry->account->setAccessLogSettings(settings);
}

void OpenAccounts::refreshAll() {
    std::vector<std::shared_ptr<Entry>> entries;  // goes after the lock, and closes what nobody holds anymore
    std::scoped_lock hold(state_->lock);
    const auto registry = state_->current();
    entries = state_->all();
    for (const auto& entry : entries)
        state_->refresh(entry, *registry, entry->user.name.str(), entry->domain->name.str());
}
void OpenAccounts::refreshAccount(std::string_view oldUser, std::string_view oldDomain, std::string_view newUser,
                                  std::string_view newDomain) {
    std::shared_ptr<Entry> entry;
    std::scoped_lock hold(state_->lock);
    const auto found = state_->entries.find(State::keyOf(oldUser, oldDomain));
    if (found == state_->entries.end()) return;
    entry = found->second;
    state_->refresh(entry, *state_->current(), newUser, newDomain);
}
void OpenAccounts::renameDomain(std::string_view oldDomain, std::string_view newDomain) {
    std::vector<std::shared_ptr<Entry>> entries;
    std::scoped_lock hold(state_->lock);
    const auto registry = state_->current();
    entries = state_->all();
    for (const auto& entry : entries)
        if (entry->domain->hasName(oldDomain)) state_->refresh(entry, *registry, entry->user.name.str(), newDomain);
}

}  // namespace ovx
