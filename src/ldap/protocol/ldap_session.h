#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/logs/logging.h"
#include "ldap/protocol/ldap_replies.h"
#include "ldap/protocol/ldap_search_request.h"
#include "records/ldap/ldap_settings.h"
namespace ovx {

// What a session needs of its connection.
class LDAPConnection {
public:
    virtual std::shared_ptr<const LDAPSettings> ldapSettings() const = 0;  // those of now
    [[nodiscard]] virtual bool send(std::string_view bytes) = 0;
    // A wrong one costs its time, and too many are not looked at.
    virtual bool isRightPassword(const LDAPDatabaseSettings& database, std::string_view given) = 0;
    virtual bool isEnding() const = 0;  // it was closed, or the service stops
    virtual void close() = 0;

protected:
    ~LDAPConnection() = default;
};

// One client of the directory: it binds to a database by its name, not as an entry, and searches it. Unlike in RFC 4511
// 4.2 nobody searches without a bind, since that chooses the database. Nothing can be changed.
class LDAPSession {
public:
    LDAPSession(LDAPConnection& connection, Logging log);

    void handleBytes(std::string_view bytes);  // answers every request that they complete
    void refuseClient();                       // the server is not available to it

private:
    struct Request {
        std::string_view id;
        const BerElement& operation;
        int responseTag;
        std::string_view action;  // in the log
    };
    struct Operation;
    static const Operation operations[];

    void dispatchRequest(const BerElement& message);
    void handleBind(const Request& request);
    void handleUnbind(const Request& request);
    void handleSearch(const Request& request);
    void handleExtended(const Request& request);
    void sendRefusal(const Request& request);
    void ignore(const Request&) {}

    LDAPResult checkPassword(const BerElement& authentication, const LDAPDatabaseSettings& database);
    void searchDirectory(const Request& request, const LDAPSearchRequest& search);
    void answer(const Request& request, LDAPResult result, std::string_view details);
    void disconnect(LDAPResult result, std::string_view action, std::string_view details);

    LDAPConnection& connection_;
    const Logging log_;
    LDAPReplies replies_;
    std::string received_;  // the beginning of the next request
    std::optional<LDAPDatabaseSettings> bound_;
};

}  // namespace ovx
