#include "accounts/odbc/odbc_access.h"

#include <array>
#include <optional>
#include <set>

#include "accounts/odbc/odbc_statement.h"
#include "core/text/strings.h"

namespace ovx {
namespace {
constexpr std::string_view databaseNotOpened = "Unable to open database.", tableNotOpened = "Unable to open table.",
                           notDeleted = "Unable to delete record.", notUpdated = "Unable to update record.",
                           notModifying = "Not currently modifying users.",
                           badSettings = "Please check mail server settings.";

SQLCHAR* sqlText(const std::string& text) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str())); }
}  // namespace

struct ODBCAccess::State {
    explicit State(const MailServerSettings& settings)
        : connectString(settings.odbcConnectString),
          tableName(settings.odbcTable),
          columnNames{settings.odbcDomainField,  settings.odbcUserField, settings.odbcPassField,
                      settings.odbcInGroupField, settings.odbcDirField,  settings.odbcEnabledField} {}
    ~State() { disconnect(); }

    enum Column { domain, user, password, group, directory, enabled, columnCount };
    const std::string connectString, tableName;
    const std::array<std::string, columnCount> columnNames;

    SQLHENV environment = nullptr;
    SQLHDBC connection = nullptr;
    std::string quote;  // around names, as this source wants it
    bool inTransaction = false;
    enum { closed, reading, modifying } table = closed;

    // The next user to be read, one ahead of the caller.
    std::unique_ptr<ODBCStatement> allUsers;
    std::optional<ODBCUserRow> next;
    std::string readError;

    void closeTable() {
        allUsers.reset();
        next.reset();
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
        next.reset();
        bool atEnd = false;
        readError = allUsers->fetch(atEnd);
        if (atEnd || !readError.empty()) return;
        ODBCUserRow row;
        const auto read = [&](Column column, auto& value) {
            if (readError.empty()) readError = allUsers->read(SQLUSMALLINT(column + 1), value);
        };
        read(domain, row.domain);
        read(user, row.user);
        read(password, row.password);
        read(group, row.group);
        read(directory, row.directory);
        read(enabled, row.enabled);
        if (readError.empty()) next = std::move(row);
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
            if (std::string error = ODBCStatement(connection).run(sql, all, otherwise); !error.empty()) return error;
        }
        return {};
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
};

ODBCAccess::ODBCAccess(const MailServerSettings& settings) : state_(std::make_unique<State>(settings)) {}
ODBCAccess::~ODBCAccess() = default;
void ODBCAccess::close() { state_->disconnect(); }

std::string ODBCAccess::open() {
    State& s = *state_;
    s.disconnect();
    if (!odbcSucceeded(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &s.environment))) {
        s.environment = nullptr;
        return std::string(databaseNotOpened);
    }
    SQLSetEnvAttr(s.environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLHDBC connection = nullptr;
    std::string error(databaseNotOpened);
    if (odbcSucceeded(SQLAllocHandle(SQL_HANDLE_DBC, s.environment, &connection))) {
        SQLSetConnectAttr(connection, SQL_ATTR_LOGIN_TIMEOUT, reinterpret_cast<SQLPOINTER>(odbcLoginSeconds), 0);
        if (odbcSucceeded(SQLDriverConnect(connection, nullptr, sqlText(s.connectString), SQL_NTS, nullptr, 0, nullptr,
                                           SQL_DRIVER_NOPROMPT))) {
            s.connection = connection;
            SQLSetConnectAttr(connection, SQL_ATTR_CONNECTION_TIMEOUT,
                              reinterpret_cast<SQLPOINTER>(odbcStatementSeconds), 0);
            std::array<char, 8> quote{};
            if (odbcSucceeded(SQLGetInfo(connection, SQL_IDENTIFIER_QUOTE_CHAR, quote.data(), quote.size(), nullptr)))
                s.quote = trim(quote.data());
            return {};
        }
        error = odbcDiagnosticText(SQL_HANDLE_DBC, connection, databaseNotOpened);
        SQLFreeHandle(SQL_HANDLE_DBC, connection);
    }
    s.disconnect();
    return error;
}

std::string ODBCAccess::openTable(bool forReading) {
    State& s = *state_;
    if (!s.connection) return "Database is not open.";
    s.closeTable();
    if (s.tableName.empty()) return "Invalid table/column name.";
    for (const std::string& name : s.columnNames)
        if (name.empty()) return "Invalid table/column name.";
    if (!forReading) {
        s.table = State::modifying;
        return {};
    }
    s.allUsers = std::make_unique<ODBCStatement>(s.connection);
    std::string error = s.allUsers->run(
        s.selectText({State::domain, State::user, State::password, State::group, State::directory, State::enabled}), {},
        tableNotOpened);
    if (error.empty()) {
        s.table = State::reading;
        s.readAhead();
        error = s.readError;
    }
    if (!error.empty()) s.closeTable();
    return error;
}

bool ODBCAccess::isEndOfUsers() const { return !state_->next && state_->readError.empty(); }

std::string ODBCAccess::readNextUser(ODBCUserRow& row) {
    row = {};
    if (!state_->readError.empty()) return std::exchange(state_->readError, {});
    if (!state_->next) return "End of users reached.";
    row = std::move(*state_->next);
    state_->readAhead();
    return {};
}

bool ODBCAccess::isModifying() const { return state_->table == State::modifying; }

std::string ODBCAccess::beginTransaction() {
    State& s = *state_;
    if (!isModifying()) return std::string(notModifying);
    // A source without transactions refuses, and each statement takes effect on its own.
    s.inTransaction = odbcSucceeded(
        SQLSetConnectAttr(s.connection, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(SQL_AUTOCOMMIT_OFF), 0));
    return {};
}
std::string ODBCAccess::commit() {
    State& s = *state_;
    if (!s.inTransaction) return {};
    if (!odbcSucceeded(SQLEndTran(SQL_HANDLE_DBC, s.connection, SQL_COMMIT)))
        return odbcDiagnosticText(SQL_HANDLE_DBC, s.connection, notUpdated);
    s.inTransaction = false;
    SQLSetConnectAttr(s.connection, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(SQL_AUTOCOMMIT_ON), 0);
    return {};
}

std::string ODBCAccess::writeUser(const ODBCUserRow& row) {
    State& s = *state_;
    if (!isModifying()) return std::string(notModifying);
    const ODBCStatement::Values values{row.domain, row.user, row.password, row.group, row.directory, row.enabled};
    std::string columns, changes, marks;
    for (int i = 0; i < State::columnCount; ++i) {
        const std::string name = s.nameOf(State::Column(i));
        columns += (i == 0 ? "" : ",") + name;
        changes += (i == 0 ? "" : ",") + name + "=?";
        marks += i == 0 ? "?" : ",?";
    }
    std::size_t found = 0;
    if (std::string error = s.changeRows({{State::domain, row.domain}, {State::user, row.user}},
                                         "UPDATE " + s.tableText() + " SET " + changes, values, notUpdated, &found);
        !error.empty() || found > 0)
        return error;
    return ODBCStatement(s.connection)
        .run("INSERT INTO " + s.tableText() + " (" + columns + ") VALUES (" + marks + ")", values, notUpdated);
}

std::string ODBCAccess::updatePassword(std::string_view user, std::string_view domain, std::string_view stored) {
    State& s = *state_;
    if (!isModifying()) return std::string(notModifying);
    return s.changeRows({{State::domain, domain}, {State::user, user}},
                        "UPDATE " + s.tableText() + " SET " + s.nameOf(State::password) + "=?", {stored}, notUpdated);
}
std::string ODBCAccess::renameDomain(std::string_view oldDomain, std::string_view newDomain) {
    State& s = *state_;
    if (!isModifying()) return std::string(notModifying);
    return s.changeRows({{State::domain, oldDomain}},
                        "UPDATE " + s.tableText() + " SET " + s.nameOf(State::domain) + "=?", {newDomain}, notUpdated);
}
std::string ODBCAccess::moveGroupUsers(std::string_view fromGroup, std::string_view toGroup) {
    State& s = *state_;
    if (!isModifying()) return std::string(notModifying);
    return s.changeRows({{State::group, fromGroup}},
                        "UPDATE " + s.tableText() + " SET " + s.nameOf(State::group) + "=?", {toGroup}, notUpdated);
}
std::string ODBCAccess::deleteUser(std::string_view user, std::string_view domain) {
    State& s = *state_;
    if (!isModifying()) return std::string(notModifying);
    return s.changeRows({{State::domain, domain}, {State::user, user}}, "DELETE FROM " + s.tableText(), {}, notDeleted);
}
std::string ODBCAccess::deleteDomainUsers(std::string_view domain) {
    State& s = *state_;
    if (!isModifying()) return std::string(notModifying);
    return s.changeRows({{State::domain, domain}}, "DELETE FROM " + s.tableText(), {}, notDeleted);
}

std::string ODBCAccess::createTable() {
    State& s = *state_;
    if (std::string error = open(); !error.empty()) return error;
    const auto text = [&](State::Column column, std::string_view type) { return s.nameOf(column) + std::string(type); };
    return ODBCStatement(s.connection)
        .run("CREATE TABLE " + s.tableText() + " (" + text(State::domain, " VARCHAR(100) NOT NULL, ") +
                 text(State::user, " VARCHAR(100) NOT NULL, ") + text(State::password, " VARCHAR(100) NULL, ") +
                 text(State::group, " VARCHAR(100) NULL, ") + text(State::directory, " VARCHAR(255) NOT NULL, ") +
                 text(State::enabled, " BIT NULL)"),
             {}, tableNotOpened);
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
