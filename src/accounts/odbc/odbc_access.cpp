#include "accounts/odbc/odbc_access.h"

#include <array>
#include <atomic>
#include <deque>
#include <future>
#include <map>
#include <set>
#include <system_error>
#include <thread>

#include "accounts/odbc/odbc_statement.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/mutex.h"

namespace ovx {
namespace {
constexpr std::string_view databaseNotOpened = "Unable to open database.", tableNotOpened = "Unable to open table.",
                           notDeleted = "Unable to delete record.", notUpdated = "Unable to update record.",
                           notModifying = "Not currently modifying users.",
                           badSettings = "Please check mail server settings.",
                           tooLate = "The database did not answer in time.";

constexpr std::chrono::milliseconds longestOpening = std::chrono::seconds(odbcLoginSeconds + 1);

// The databases that have kept somebody waiting in vain.
class SilentDatabases {
public:
    bool has(const std::string& connectString) const {
        const std::scoped_lock hold(lock_);
        const auto known = until_.find(connectString);
        return known != until_.end() && platform::steadyNow() < known->second;
    }
    void note(const std::string& connectString, bool isSilent) {
        const std::scoped_lock hold(lock_);
        if (isSilent)
            until_[connectString] = platform::steadyNow() + std::chrono::seconds(30);
        else
            until_.erase(connectString);
    }

private:
    mutable platform::Mutex lock_;
    std::map<std::string, std::chrono::milliseconds> until_ GUARDED_BY(lock_);
};
SilentDatabases silentDatabases;

SQLCHAR* sqlText(const std::string& text) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str())); }
}  // namespace

struct ODBCAccess::State {
    explicit State(const MailServerSettings& settings)
        : connectString(settings.odbcConnectString),
          tableName(settings.odbcTable),
          columnNames{settings.odbcDomainField,  settings.odbcUserField, settings.odbcPassField,
                      settings.odbcInGroupField, settings.odbcDirField,  settings.odbcEnabledField} {}
    // The same database, not connected.
    State(const State& other)
        : connectString(other.connectString), tableName(other.tableName), columnNames(other.columnNames) {}
    ~State() { disconnect(); }

    enum Column { domain, user, password, group, directory, enabled, columnCount };
    const std::string connectString, tableName;
    const std::array<std::string, columnCount> columnNames;

    SQLHENV environment = nullptr;
    SQLHDBC connection = nullptr;
    std::string quote;  // around names, as this source wants it
    bool inTransaction = false;
    std::atomic<bool> isGivenUp = false;  // nothing changes any more: newer changes may have been made
    enum { closed, reading, modifying } table = closed;

    // The next users to be read, ahead of the caller, and what went wrong behind them.
    std::unique_ptr<ODBCStatement> allUsers;  // none when all were fetched
    std::deque<ODBCUserRow> next;
    std::string readError;

    void closeTable() {
        allUsers.reset();
        next.clear();
        readError.clear();
        table = closed;
    }
    void disconnect() {
        closeTable();
        if (connection) {
            if (inTransaction) SQLEndTran(SQL_HANDLE_DBC, connection, SQL_ROLLBACK);
            SQLDisconnect(connection);
            SQLFreeHandle(SQL_HANDLE_DBC, connection);
        }
        if (environment) SQLFreeHandle(SQL_HANDLE_ENV, environment);
        connection = nullptr;
        environment = nullptr;
        inTransaction = false;
    }

    std::string quoted(std::string name) const {
        if (!quote.empty()) replaceAll(name, quote, quote + quote);
        return quote + name + quote;
    }
    std::string tableText() const { return quoted(tableName); }
    std::string nameOf(Column column) const { return quoted(columnNames[column]); }
    // With the table's name in front: a source may take a quoted name that it does not know for a text.
    std::string fullNameOf(Column column) const { return tableText() + "." + nameOf(column); }
    std::string selectText(std::initializer_list<Column> columns) const {
        std::string text;
        for (const Column column : columns) text += (text.empty() ? "SELECT " : ",") + fullNameOf(column);
        return text + " FROM " + tableText();
    }

    void readAhead() {
        constexpr std::size_t rowsAtOnce = 500;
        while (allUsers && next.size() < rowsAtOnce) {
            bool atEnd = false;
            readError = allUsers->fetch(atEnd);
            ODBCUserRow row;
            const auto read = [&](Column column, auto& value) {
                if (!atEnd && readError.empty()) readError = allUsers->read(SQLUSMALLINT(column + 1), value);
            };
            read(domain, row.domain);
            read(user, row.user);
            read(password, row.password);
            read(group, row.group);
            read(directory, row.directory);
            read(enabled, row.enabled);
            if (atEnd || !readError.empty())
                allUsers.reset();
            else
                next.push_back(std::move(row));
        }
    }

    // A column with the value that its rows shall have, in any letter case.
    struct Wanted {
        Column column;
        std::string_view value;
    };
    using Wishes = std::vector<Wanted>;

    // Runs "`start` WHERE ..." for all rows that have the values. Sources differ in what they take for equal, so the
    // spellings that occur are looked up and compared here.
    std::string changeRows(const Wishes& wanted, const std::string& start, const ODBCStatement::Values& values,
                           std::string_view otherwise, std::size_t* found = nullptr) {
        std::set<std::vector<std::string>> spellings;
        if (std::string error = findSpellings(wanted, spellings); !error.empty()) return error;
        if (found) *found = spellings.size();
        std::string sql = start;
        for (std::size_t i = 0; i < wanted.size(); ++i)
            sql += (i == 0 ? " WHERE " : " AND ") + fullNameOf(wanted[i].column) + "=?";
        for (const std::vector<std::string>& spelling : spellings) {
            ODBCStatement::Values all = values;
            all.insert(all.end(), spelling.begin(), spelling.end());
            if (std::string error = runChange(sql, all, otherwise); !error.empty()) return error;
        }
        return {};
    }
    std::string runChange(const std::string& sql, const ODBCStatement::Values& values, std::string_view otherwise) {
        return isGivenUp ? std::string(tooLate) : ODBCStatement(connection).run(sql, values, otherwise);
    }
    std::string findSpellings(const Wishes& wanted, std::set<std::vector<std::string>>& spellings) {
        std::string columns, conditions;
        ODBCStatement::Values values;
        for (const auto& [column, value] : wanted) {
            columns += (columns.empty() ? "SELECT DISTINCT " : ",") + fullNameOf(column);
            conditions += (conditions.empty() ? " WHERE LOWER(" : " AND LOWER(") + fullNameOf(column) + ")=LOWER(?)";
            values.emplace_back(value);
        }
        ODBCStatement statement(connection);
        std::string error = statement.run(columns + " FROM " + tableText() + conditions, values, tableNotOpened);
        for (bool atEnd = false; error.empty();) {
            error = statement.fetch(atEnd);
            if (atEnd || !error.empty()) break;
            std::vector<std::string> spelling(wanted.size());
            bool isWanted = true;
            for (std::size_t i = 0; i < wanted.size() && error.empty(); ++i) {
                error = statement.read(SQLUSMALLINT(i + 1), spelling[i]);
                isWanted &= equalsNoCase(spelling[i], wanted[i].value);
            }
            if (isWanted && error.empty()) spellings.insert(std::move(spelling));
        }
        return error;
    }

    std::string connect() {
        disconnect();
        if (!odbcSucceeded(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment))) {
            environment = nullptr;
            return std::string(databaseNotOpened);
        }
        SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
        SQLHDBC opened = nullptr;
        std::string error(databaseNotOpened);
        if (odbcSucceeded(SQLAllocHandle(SQL_HANDLE_DBC, environment, &opened))) {
            SQLSetConnectAttr(opened, SQL_ATTR_LOGIN_TIMEOUT, reinterpret_cast<SQLPOINTER>(odbcLoginSeconds), 0);
            if (odbcSucceeded(SQLDriverConnect(opened, nullptr, sqlText(connectString), SQL_NTS, nullptr, 0, nullptr,
                                               SQL_DRIVER_NOPROMPT))) {
                connection = opened;
                SQLSetConnectAttr(connection, SQL_ATTR_CONNECTION_TIMEOUT,
                                  reinterpret_cast<SQLPOINTER>(odbcStatementSeconds), 0);
                std::array<char, 8> mark{};
                if (odbcSucceeded(SQLGetInfo(connection, SQL_IDENTIFIER_QUOTE_CHAR, mark.data(), mark.size(), nullptr)))
                    quote = trim(mark.data());
                return {};
            }
            error = odbcDiagnosticText(SQL_HANDLE_DBC, opened, databaseNotOpened);
            SQLFreeHandle(SQL_HANDLE_DBC, opened);
        }
        disconnect();
        return error;
    }

    std::string openTable(bool forReading) {
        if (!connection) return "Database is not open.";
        closeTable();
        if (tableName.empty()) return "Invalid table/column name.";
        for (const std::string& name : columnNames)
            if (name.empty()) return "Invalid table/column name.";
        if (!forReading) {
            table = modifying;
            return {};
        }
        allUsers = std::make_unique<ODBCStatement>(connection);
        std::string error =
            allUsers->run(selectText({domain, user, password, group, directory, enabled}), {}, tableNotOpened);
        if (error.empty()) {
            table = reading;
            readAhead();
            if (next.empty()) error = readError;
        }
        if (!error.empty()) closeTable();
        return error;
    }

    static ODBCStatement::Values valuesOf(const ODBCUserRow& row) {  // in the order of the columns
        return {row.domain, row.user, row.password, row.group, row.directory, row.enabled};
    }
    std::string updateUser(const ODBCUserRow& before, const ODBCUserRow& row) {
        const ODBCStatement::Values former = valuesOf(before), all = valuesOf(row);
        ODBCStatement::Values values;
        std::string changes;
        for (std::size_t i = 0; i < all.size(); ++i) {
            if (all[i] == former[i]) continue;
            changes += (values.empty() ? "" : ",") + nameOf(Column(i)) + "=?";
            values.push_back(all[i]);
        }
        if (values.empty()) return {};
        return changeRows({{domain, row.domain}, {user, row.user}}, "UPDATE " + tableText() + " SET " + changes, values,
                          notUpdated);
    }
    std::string writeUser(const ODBCUserRow& row) {
        const ODBCStatement::Values values = valuesOf(row);
        std::string columns, changes, marks;
        for (int i = 0; i < columnCount; ++i) {
            const std::string name = nameOf(Column(i));
            columns += (i == 0 ? "" : ",") + name;
            changes += (i == 0 ? "" : ",") + name + "=?";
            marks += i == 0 ? "?" : ",?";
        }
        std::size_t found = 0;
        if (std::string error = changeRows({{domain, row.domain}, {user, row.user}},
                                           "UPDATE " + tableText() + " SET " + changes, values, notUpdated, &found);
            !error.empty() || found > 0)
            return error;
        return runChange("INSERT INTO " + tableText() + " (" + columns + ") VALUES (" + marks + ")", values,
                         notUpdated);
    }

    std::string createTable() {
        const auto text = [&](Column column, std::string_view type) { return nameOf(column) + std::string(type); };
        return ODBCStatement(connection)
            .run("CREATE TABLE " + tableText() + " (" + text(domain, " VARCHAR(100) NOT NULL, ") +
                     text(user, " VARCHAR(100) NOT NULL, ") + text(password, " VARCHAR(100) NULL, ") +
                     text(group, " VARCHAR(100) NULL, ") + text(directory, " VARCHAR(255) NOT NULL, ") +
                     text(enabled, " BIT NULL)"),
                 {}, tableNotOpened);
    }
};

ODBCAccess::ODBCAccess(const MailServerSettings& settings, std::chrono::milliseconds deadline)
    : deadline_(deadline), state_(std::make_shared<State>(settings)) {}
ODBCAccess::~ODBCAccess() { close(); }
void ODBCAccess::close() {
    if (!state_->environment) return;
    (void)inTime([](State& s) {
        s.disconnect();
        return std::string();
    });
}

// Many drivers wait for a silent connection as long as the network does, and nothing can wake them.
std::string ODBCAccess::inTime(Work work, std::chrono::milliseconds limit) {
    wasSilent_ = false;
    std::packaged_task<std::string()> task([state = state_, work = std::move(work)] { return work(*state); });
    std::future<std::string> answer = task.get_future();
    try {
        std::thread(std::move(task)).detach();
    } catch (const std::system_error& error) {
        return error.what();
    }
    if (answer.wait_for(limit) == std::future_status::ready) return answer.get();
    wasSilent_ = true;
    state_->isGivenUp = true;
    state_ = std::make_shared<State>(*state_);
    return std::string(tooLate);
}
std::string ODBCAccess::change(Work work) {
    return isModifying() ? inTime(std::move(work)) : std::string(notModifying);
}

std::string ODBCAccess::open(Ask ask) {
    const std::string database = state_->connectString;
    if (ask == Ask::unlessSilent && silentDatabases.has(database)) {
        wasSilent_ = true;
        return std::string(tooLate);
    }
    const std::chrono::milliseconds begin = platform::steadyNow();
    std::string error = inTime([](State& s) { return s.connect(); }, std::min(deadline_, longestOpening));
    const bool hasWaited = platform::steadyNow() - begin >= std::chrono::seconds(odbcLoginSeconds - 1);
    silentDatabases.note(database, !error.empty() && hasWaited);
    return error;
}
std::string ODBCAccess::openTable(bool forReading) {
    return inTime([=](State& s) { return s.openTable(forReading); });
}

bool ODBCAccess::isEndOfUsers() const { return state_->next.empty() && state_->readError.empty(); }

std::string ODBCAccess::readNextUser(ODBCUserRow& row) {
    row = {};
    if (isEndOfUsers()) return "End of users reached.";
    if (state_->next.empty()) return std::exchange(state_->readError, {});
    row = std::move(state_->next.front());
    state_->next.pop_front();
    if (state_->next.empty() && state_->allUsers) {
        std::string late = inTime([](State& s) {
            s.readAhead();
            return std::string();
        });
        if (!late.empty()) state_->readError = std::move(late);
    }
    return {};
}

bool ODBCAccess::isModifying() const { return state_->table == State::modifying; }

std::string ODBCAccess::beginTransaction() {
    return change([](State& s) {
        // A source without transactions refuses, and each statement takes effect on its own.
        s.inTransaction = odbcSucceeded(
            SQLSetConnectAttr(s.connection, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(SQL_AUTOCOMMIT_OFF), 0));
        return std::string();
    });
}
std::string ODBCAccess::commit() {
    return change([](State& s) {
        if (!s.inTransaction) return std::string();
        if (!odbcSucceeded(SQLEndTran(SQL_HANDLE_DBC, s.connection, SQL_COMMIT)))
            return odbcDiagnosticText(SQL_HANDLE_DBC, s.connection, notUpdated);
        s.inTransaction = false;
        SQLSetConnectAttr(s.connection, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(SQL_AUTOCOMMIT_ON), 0);
        return std::string();
    });
}

std::string ODBCAccess::writeUser(const ODBCUserRow& row) {
    return change([row](State& s) { return s.writeUser(row); });
}
std::string ODBCAccess::updateUser(const ODBCUserRow& before, const ODBCUserRow& row) {
    return change([before, row](State& s) { return s.updateUser(before, row); });
}
std::string ODBCAccess::updatePassword(std::string_view user, std::string_view domain, std::string_view stored) {
    return change([user = std::string(user), domain = std::string(domain), stored = std::string(stored)](State& s) {
        return s.changeRows({{State::domain, domain}, {State::user, user}},
                            "UPDATE " + s.tableText() + " SET " + s.nameOf(State::password) + "=?", {stored},
                            notUpdated);
    });
}
std::string ODBCAccess::renameDomain(std::string_view oldDomain, std::string_view newDomain) {
    return change([from = std::string(oldDomain), to = std::string(newDomain)](State& s) {
        return s.changeRows({{State::domain, from}},
                            "UPDATE " + s.tableText() + " SET " + s.nameOf(State::domain) + "=?", {to}, notUpdated);
    });
}
std::string ODBCAccess::moveGroupUsers(std::string_view fromGroup, std::string_view toGroup) {
    return change([from = std::string(fromGroup), to = std::string(toGroup)](State& s) {
        return s.changeRows({{State::group, from}}, "UPDATE " + s.tableText() + " SET " + s.nameOf(State::group) + "=?",
                            {to}, notUpdated);
    });
}
std::string ODBCAccess::deleteUser(std::string_view user, std::string_view domain) {
    return change([user = std::string(user), domain = std::string(domain)](State& s) {
        return s.changeRows({{State::domain, domain}, {State::user, user}}, "DELETE FROM " + s.tableText(), {},
                            notDeleted);
    });
}
std::string ODBCAccess::deleteDomainUsers(std::string_view domain) {
    return change([domain = std::string(domain)](State& s) {
        return s.changeRows({{State::domain, domain}}, "DELETE FROM " + s.tableText(), {}, notDeleted);
    });
}

std::string ODBCAccess::createTable() {
    std::string error = open();
    return error.empty() ? inTime([](State& s) { return s.createTable(); }) : error;
}

std::string createODBCUserTable(const MailServerSettings& settings) {
    return settings.validateOdbc() ? ODBCAccess(settings).createTable() : std::string(badSettings);
}
std::string testODBCDatabase(const MailServerSettings& settings) {
    if (!settings.validateOdbc()) return std::string(badSettings);
    ODBCAccess database(settings);
    std::string error = database.open();
    if (error.empty()) error = database.openTable(true);
    return error;
}

}  // namespace ovx
