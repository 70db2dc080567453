#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "records/accounts/odbc_user_row.h"
#include "records/server/mail_server_settings.h"
namespace ovx {

// The table of users in a database, as the general settings name it. Either all users are read, or single ones are
// changed. Each operation answers an error text, empty when it worked. Belongs to one thread.
//
// No operation takes longer than `deadline`, whatever the driver does: a connection that has fallen silent is left to
// itself, and this one is closed then and can be opened anew.
class ODBCAccess {
public:
    static constexpr std::chrono::milliseconds usualDeadline = std::chrono::seconds(20);
    explicit ODBCAccess(const MailServerSettings& settings, std::chrono::milliseconds deadline = usualDeadline);
    ~ODBCAccess();  // closes
    ODBCAccess(const ODBCAccess&) = delete;
    ODBCAccess& operator=(const ODBCAccess&) = delete;

    // Whoever was kept waiting by a silent database spares the next the same: `unlessSilent` asks it again only half a
    // minute later.
    enum class Ask { always, unlessSilent };
    [[nodiscard]] std::string open(Ask ask = Ask::always);
    [[nodiscard]] std::string openTable(bool forReading);
    void close();

    // For reading.
    bool isEndOfUsers() const;
    [[nodiscard]] std::string readNextUser(ODBCUserRow& row);

    // For changes. Names are compared without regard to letter case. Each takes effect at once, or all together with
    // `commit` after `beginTransaction`; closing drops what was not committed.
    bool isModifying() const;
    [[nodiscard]] std::string beginTransaction();
    [[nodiscard]] std::string commit();
    [[nodiscard]] std::string writeUser(const ODBCUserRow& row);  // updates or inserts it
    // Writes only what differs from `before`, if the user is there.
    [[nodiscard]] std::string updateUser(const ODBCUserRow& before, const ODBCUserRow& row);
    [[nodiscard]] std::string updatePassword(std::string_view user, std::string_view domain, std::string_view stored);
    [[nodiscard]] std::string deleteUser(std::string_view user, std::string_view domain);
    [[nodiscard]] std::string deleteDomainUsers(std::string_view domain);
    [[nodiscard]] std::string renameDomain(std::string_view oldDomain, std::string_view newDomain);
    [[nodiscard]] std::string moveGroupUsers(std::string_view fromGroup, std::string_view toGroup);

    [[nodiscard]] std::string createTable();  // connects for it

    bool wasSilent() const { return wasSilent_; }  // the last operation was given up

private:
    struct State;
    using Work = std::function<std::string(State&)>;  // owns what it needs: it may outlive its caller
    std::string inTime(Work work) { return inTime(std::move(work), deadline_); }
    std::string inTime(Work work, std::chrono::milliseconds limit);
    std::string change(Work work);  // refused unless users are being changed

    const std::chrono::milliseconds deadline_;
    std::shared_ptr<State> state_;
    bool wasSilent_ = false;
};

// For the settings pages; both check the settings first.
[[nodiscard]] std::string createODBCUserTable(const MailServerSettings& settings);
[[nodiscard]] std::string testODBCDatabase(const MailServerSettings& settings);

}  // namespace ovx
