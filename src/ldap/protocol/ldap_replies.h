#pragma once
#include <functional>
#include <span>
#include <string_view>

#include "ldap/protocol/ber.h"
#include "ldap/protocol/ldap_attributes.h"
namespace ovx {

enum class LDAPResult : char {
    success = 0,
    operationsError = 1,
    protocolError = 2,
    authMethodNotSupported = 7,
    invalidCredentials = 49,
    unwillingToPerform = 53,
};

// An attribute that a client asks for, under the name as the client writes it.
struct RequestedAttribute {
    std::string_view name;
    const LDAPAttribute* attribute;
};

// What the server says to one client. Entries gather into blocks; everything else leaves at once. `id` is the content
// of the request's message id.
class LDAPReplies {
public:
    using Send = std::function<bool(std::string_view bytes)>;  // false when the client is gone
    explicit LDAPReplies(Send send) : send_(std::move(send)) {}

    void sendResult(std::string_view id, int responseTag, LDAPResult result);
    void sendEntry(std::string_view id, LDAPEntry& entry, std::span<const RequestedAttribute> wanted, bool typesOnly);
    void sendNoticeOfDisconnection(LDAPResult result);
    bool isHeard() const { return isHeard_; }  // all so far

private:
    void beginMessage(std::string_view id, int responseTag, std::size_t length);
    void beginResult(std::string_view id, int responseTag, LDAPResult result, std::size_t lengthBehind);
    void flush();

    const Send send_;
    BerWriter out_;
    bool isHeard_ = true;
};

}  // namespace ovx
