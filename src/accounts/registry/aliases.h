#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/account_change.h"
#include "accounts/name_changes.h"
#include "accounts/registry/named_list.h"
#include "address/email_address.h"
namespace ovx {

// An additional address of an account. Its domain need not be one of the registry.
struct Alias {
    std::string localPart, domain;
    std::string user, userDomain;  // the account that it leads to

    bool operator==(const Alias&) const = default;
    RecordKey key() const { return {domain, localPart}; }
    bool leadsTo(std::string_view toUser, std::string_view toDomain) const {
        return equalsNoCase(user, toUser) && equalsNoCase(userDomain, toDomain);
    }
};

// All aliases of the server, in the order of their domains and then of their local parts. Whether their accounts exist
// is the registry's matter. A copy shares what neither changes.
class Aliases {
public:
    // Null when there is none.
    const Alias* lookup(std::string_view localPart, std::string_view domain) const {
        return byAddress_.find({domain, localPart});
    }
    std::vector<EmailAddress> getAliasesOf(std::string_view user, std::string_view domain) const;
    const NamedList<Alias>& all() const { return byAddress_; }

    // Whoever had the address loses it. False for an alias that leads to itself.
    bool add(Alias alias);
    void remove(std::string_view localPart, std::string_view domain);
    // They go on leading to a user or domain under its new name, or go with it. A domain takes the addresses in it
    // along, wherever they lead: under its new name whoever had one there loses it, and whoever gets a deleted domain
    // next has it to himself. Answers which ones are gone.
    std::vector<EmailAddress> follow(const NameChange& change);
    // Refused when one belongs to somebody else.
    AccountChange canHave(std::string_view user, std::string_view domain,
                          const std::vector<EmailAddress>& aliases) const;
    // Replaces the account's aliases with such that it can have.
    void setUserAliases(std::string_view user, std::string_view domain, const std::vector<EmailAddress>& aliases);
    void clear() { *this = {}; }

private:
    struct Owner {
        std::string user, domain;
        NamedList<Alias> aliases;
        RecordKey key() const { return {domain, user}; }
    };
    void enter(std::shared_ptr<const Alias> alias);
    void remove(const std::shared_ptr<const Alias>& alias);
    std::vector<std::shared_ptr<const Alias>> concernedBy(const NameChange& change) const;

    NamedList<Alias> byAddress_;
    NamedList<Owner> byAccount_;
};

}  // namespace ovx
