#pragma once
#include <sql.h>
#include <sqlext.h>

#include <string>
#include <string_view>
#include <variant>
#include <vector>
namespace ovx {

// One statement on an open connection. Whatever fails answers what the driver says about it, or `otherwise`; an empty
// text means that it worked.
class ODBCStatement {
public:
    using Value = std::variant<std::string_view, bool>;  // for a "?" of the statement
    using Values = std::vector<Value>;

    explicit ODBCStatement(SQLHDBC connection);
    ~ODBCStatement();
    ODBCStatement(const ODBCStatement&) = delete;
    ODBCStatement& operator=(const ODBCStatement&) = delete;

    [[nodiscard]] std::string run(const std::string& sql, const Values& values, std::string_view otherwise);

    // Goes to the next row; `atEnd` when there is none.
    [[nodiscard]] std::string fetch(bool& atEnd);
    // The columns of the row count from 1; read them in their order. A missing value reads as empty.
    [[nodiscard]] std::string read(SQLUSMALLINT column, std::string& text);
    [[nodiscard]] std::string read(SQLUSMALLINT column, bool& isOne);

private:
    SQLHDBC connection_;
    SQLHSTMT handle_ = nullptr;
};

inline bool odbcSucceeded(SQLRETURN result) { return result == SQL_SUCCESS || result == SQL_SUCCESS_WITH_INFO; }
// A database that does not answer holds up whoever loads or edits users. Most drivers keep these limits.
constexpr SQLULEN odbcLoginSeconds = 5, odbcStatementSeconds = 15;
// One line with all that the driver says about a handle's last failure.
std::string odbcDiagnosticText(SQLSMALLINT handleType, SQLHANDLE handle, std::string_view otherwise);

}  // namespace ovx
