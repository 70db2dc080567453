#include "accounts/odbc_access.h"

namespace ovx {
namespace {
// Until databases are supported, users cannot be read from one: the registry then keeps what it has.
constexpr std::string_view notOpened = "Unable to open database.", notModifying = "Not currently modifying users.";
}  // namespace

struct ODBCAccess::State {};

ODBCAccess::ODBCAccess(const MailServerSettings&) {}
ODBCAccess::~ODBCAccess() = default;
std::string ODBCAccess::open() { return std::string(notOpened); }
std::string ODBCAccess::openTable(bool) { return std::string(notOpened); }
void ODBCAccess::close() {}
bool ODBCAccess::isEndOfUsers() const { return true; }
std::string ODBCAccess::readNextUser(ODBCUserRow&) { return std::string(notOpened); }
std::string ODBCAccess::updatePassword(std::string_view, std::string_view, std::string_view) {
    return std::string(notModifying);
}

}  // namespace ovx
