#include "accounts/odbc/odbc_statement.h"

#include <array>

#include "core/text/strings.h"

namespace ovx {
namespace {
constexpr std::string_view notRead = "Unable to read from table.";
}

std::string odbcDiagnosticText(SQLSMALLINT handleType, SQLHANDLE handle, std::string_view otherwise) {
    std::string text;
    std::array<SQLCHAR, 512> message;
    std::array<SQLCHAR, 6> state;
    SQLINTEGER native = 0;
    SQLSMALLINT length = 0;
    for (SQLSMALLINT i = 1; odbcSucceeded(SQLGetDiagRec(handleType, handle, i, state.data(), &native, message.data(),
                                                        SQLSMALLINT(message.size()), &length));
         ++i) {
        if (!text.empty()) text += ' ';
        text += reinterpret_cast<const char*>(message.data());
    }
    replaceAll(text, "\r\n", " ");
    text = controlCharactersToBlanks(text);
    return text.empty() ? std::string(otherwise) : text;
}

ODBCStatement::ODBCStatement(SQLHDBC connection) : connection_(connection) {
    if (!odbcSucceeded(SQLAllocHandle(SQL_HANDLE_STMT, connection, &handle_))) handle_ = nullptr;
    if (handle_) SQLSetStmtAttr(handle_, SQL_ATTR_QUERY_TIMEOUT, reinterpret_cast<SQLPOINTER>(odbcStatementSeconds), 0);
}
ODBCStatement::~ODBCStatement() {
    if (handle_) SQLFreeHandle(SQL_HANDLE_STMT, handle_);
}

std::string ODBCStatement::run(const std::string& sql, const Values& values, std::string_view otherwise) {
    if (!handle_) return odbcDiagnosticText(SQL_HANDLE_DBC, connection_, otherwise);
    // The driver reads these while the statement runs.
    std::vector<SQLLEN> lengths(values.size());
    std::vector<SQLINTEGER> numbers(values.size());
    for (std::size_t i = 0; i < values.size(); ++i) {
        SQLRETURN bound;
        if (const auto* text = std::get_if<std::string_view>(&values[i])) {
            lengths[i] = SQLLEN(text->size());
            bound = SQLBindParameter(handle_, SQLUSMALLINT(i + 1), SQL_PARAM_INPUT, SQL_C_CHAR, SQL_VARCHAR,
                                     std::max<SQLULEN>(text->size(), 255), 0,
                                     const_cast<char*>(text->empty() ? "" : text->data()), SQLLEN(text->size()),
                                     &lengths[i]);
        } else {
            numbers[i] = std::get<bool>(values[i]);
            bound = SQLBindParameter(handle_, SQLUSMALLINT(i + 1), SQL_PARAM_INPUT, SQL_C_LONG, SQL_BIT, 0, 0,
                                     &numbers[i], 0, &lengths[i]);
        }
        if (!odbcSucceeded(bound)) return odbcDiagnosticText(SQL_HANDLE_STMT, handle_, otherwise);
    }
    const SQLRETURN result =
        SQLExecDirect(handle_, reinterpret_cast<SQLCHAR*>(const_cast<char*>(sql.c_str())), SQL_NTS);
    // (A change that finds no row has no data.)
    if (odbcSucceeded(result) || result == SQL_NO_DATA) return {};
    return odbcDiagnosticText(SQL_HANDLE_STMT, handle_, otherwise);
}

std::string ODBCStatement::fetch(bool& atEnd) {
    const SQLRETURN result = SQLFetch(handle_);
    atEnd = result == SQL_NO_DATA;
    if (atEnd || odbcSucceeded(result)) return {};
    return odbcDiagnosticText(SQL_HANDLE_STMT, handle_, notRead);
}

std::string ODBCStatement::read(SQLUSMALLINT column, std::string& text) {
    text.clear();
    std::array<char, 1024> piece;
    for (;;) {
        SQLLEN length = 0;
        const SQLRETURN result = SQLGetData(handle_, column, SQL_C_CHAR, piece.data(), SQLLEN(piece.size()), &length);
        if (result == SQL_NO_DATA) return {};
        if (!odbcSucceeded(result)) return odbcDiagnosticText(SQL_HANDLE_STMT, handle_, notRead);
        if (length == SQL_NULL_DATA) return {};
        const bool isWhole = length >= 0 && length < SQLLEN(piece.size());
        text.append(piece.data(), isWhole ? std::size_t(length) : piece.size() - 1);
        if (isWhole) return {};
    }
}
std::string ODBCStatement::read(SQLUSMALLINT column, bool& isOne) {
    SQLINTEGER value = 0;
    SQLLEN length = 0;
    if (!odbcSucceeded(SQLGetData(handle_, column, SQL_C_LONG, &value, sizeof value, &length)))
        return odbcDiagnosticText(SQL_HANDLE_STMT, handle_, notRead);
    isOne = length != SQL_NULL_DATA && value == 1;
    return {};
}

}  // namespace ovx
