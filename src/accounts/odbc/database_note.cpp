#include "accounts/odbc/database_note.h"

#include "platform/files.h"
namespace ovx {
namespace {
std::string fileIn(std::string_view accountRoot) { return std::string(accountRoot) + "usersindatabase.txt"; }
}  // namespace

DatabaseNote::DatabaseNote(std::string_view accountRoot)
    : WaitingUsers(fileIn(accountRoot)), file_(fileIn(accountRoot)) {
    (void)read();
}

bool DatabaseNote::saysUsers() const { return platform::fileExists(file_); }
void DatabaseNote::setUsers(bool hasUsers) const {
    if (saysUsers() == hasUsers) return;
    (void)(hasUsers ? platform::replaceFile(file_, {}).cause() : platform::removeFile(file_).cause());
}

std::string DatabaseNote::bringTo(ODBCAccess& table, bool scramble) {
    std::string failure;
    std::vector<Change> left;
    for (const Change& one : all()) {
        ODBCUserRow before, row;
        one.before.toOdbcRow(before, scramble);
        one.user.toOdbcRow(row, scramble);
        before.domain = row.domain = one.domain;
        if (std::string error = table.updateUser(before, row); !error.empty()) {
            failure = std::move(error);
            left.push_back(one);
        }
    }
    forgetAllBut(std::move(left));
    return failure;
}

}  // namespace ovx
