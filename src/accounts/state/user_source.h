#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string_view>

#include "accounts/odbc/user_table.h"
#include "accounts/state/registry_in_force.h"
#include "core/settings/settings_store.h"
namespace ovx {

// Where the users are kept, "users.ini" or the database. Changes reach that and the registry in one order, since
// whoever changes users, or reads them from there, has the turn. Look-ups never wait for it.
class UserSource {
public:
    UserSource(const RegistryInForce& registry, const SettingsStoreIni<MailServerSettings>& general, const Logging& log)
        : registry_(registry), general_(general), log_(log) {}

    class Turn {
    public:
        explicit Turn(UserSource& source) : source_(source), hold_(source.lock_) {}

        // The database's table, opened for one change that is named so in the log; null while users live in the file.
        std::unique_ptr<UserTable> openTable(std::string_view action) const {
            if (!source_.registry_.get()->useODBC) return nullptr;
            return std::make_unique<UserTable>(*source_.general_.get(), source_.log_, action);
        }
        // One step there that follows a change which was made; its failure is a warning of that change.
        void follow(AccountChange& change, std::string_view action, std::string_view what,
                    const UserTable::Work& work) const {
            const auto table = change ? openTable(action) : nullptr;
            if (!table) return;
            table->run(what, work);
            table->warn(change);
        }

        // After a failure of the database: see `UserTable::keepForLater`.
        bool keepForLater(UserTable& table, const User& before, const User& user, std::string_view domain) const {
            const bool isKept = table.keepForLater(before, user, domain);
            if (isKept) source_.hasWaiting_ = true;
            return isKept;
        }
        Status bringWaiting() const {
            const auto table = openTable("Save Waiting Users");
            source_.hasWaiting_ = table && table->hasWaiting();
            return table ? table->status() : Status();
        }

    private:
        UserSource& source_;
        const std::scoped_lock<std::mutex> hold_;
    };

    bool hasWaiting() const { return hasWaiting_; }  // the database lacks what is in force here; it never waits

private:
    const RegistryInForce& registry_;
    const SettingsStoreIni<MailServerSettings>& general_;
    const Logging& log_;
    std::mutex lock_;
    std::atomic<bool> hasWaiting_ = false;
};

}  // namespace ovx
