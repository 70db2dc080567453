#include "accounts/odbc/user_table.h"
namespace ovx {

UserTable::UserTable(const MailServerSettings& settings, const Logging& log, std::string_view action)
    : log_(log),
      action_(action),
      scramble_(settings.encryptPasswords),
      database_(settings),
      note_(settings.accountPath.str()) {
    if (std::string error = database_.open(ODBCAccess::Ask::unlessSilent); !error.empty()) {
        fail(MessageId::odbcConnectFailed, "Open ODBC connection", std::move(error));
        return;
    }
    isConnected_ = true;
    log_.logResult(action_, "Open ODBC connection.", true);
    if (std::string error = database_.openTable(false); !error.empty())
        fail(MessageId::odbcTableNotOpened, "Open user table", std::move(error));
    else
        log_.logResult(action_, "Open user table.", true);
    if (!error_ && hasWaiting()) bringWaiting();
}
UserTable::~UserTable() {
    if (!isConnected_) return;
    database_.close();
    log_.logResult(action_, "ODBC connection closed.", true);
}

void UserTable::bringWaiting() {
    const std::string error = note_.bringTo(database_, scramble_);
    log_.logResult(action_, withCause("Update records that waited for the database.", error), error.empty());
}
bool UserTable::keepForLater(const User& before, const User& user, std::string_view domain) {
    if (error_ != MessageId::odbcConnectFailed && !database_.wasSilent()) return false;
    const platform::Done isKept = note_.keep(domain, before, user);
    log_.logResult(action_,
                   joinAddress(user.name.str(), domain) + ": In force here, and written once the database answers.",
                   isKept);
    return isKept;
}

void UserTable::fail(MessageId error, std::string_view what, std::string said) {
    log_.logResult(action_, std::string(what) + " (" + said + ").", false);
    error_ = error;
    detail_ = std::move(said);
}

bool UserTable::run(std::string_view what, const Work& work, std::string_view whenDone) {
    if (error_) return false;
    if (std::string error = work(database_); !error.empty()) {
        fail(MessageId::odbcRecordNotUpdated, what, std::move(error));
        return false;
    }
    log_.logResult(action_, whenDone.empty() ? std::string(what) + "." : std::string(whenDone), true);
    return true;
}

std::string UserTable::write(ODBCAccess& table, const User& user, std::string_view domain) {
    ODBCUserRow row;
    user.toOdbcRow(row, scramble_);
    row.domain = domain;
    std::string error = table.writeUser(row);
    if (error.empty()) note_.forget(domain, row.user);
    return error;
}

void UserTable::follow(const Registry& before, const Registry& after) {
    const bool isDone = run("Update records", [&](ODBCAccess& table) {
        std::string error = table.beginTransaction();
        eachChangedUser(before, after, [&](const std::string& domain, const User* was, const User* is) {
            if (error.empty()) error = is ? write(table, *is, domain) : table.deleteUser(was->name.str(), domain);
        });
        return error.empty() ? table.commit() : error;
    });
    if (isDone || !hasWaiting()) return;
    eachChangedUser(before, after, [&](const std::string& domain, const User* was, const User* is) {
        if (was && is) keepForLater(*was, *is, domain);
    });
}

void UserTable::warn(AccountChange& change) const {
    if (!error_ || change.warning) return;
    change.warning = error_;
    change.detail = detail_;
}

}  // namespace ovx
