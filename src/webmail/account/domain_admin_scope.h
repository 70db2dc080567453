#pragma once
#include <algorithm>
#include <string_view>

#include "accounts/accounts.h"
#include "webmail/session/web_mail_api_session.h"
namespace ovx {

// What the administrator of a domain may manage at this moment: his domain and those linked to it. For everybody else
// it is empty.
struct DomainAdminScope : Accounts::AdminScope {
    explicit DomainAdminScope(WebMailApiSession& api)
        : Accounts::AdminScope(api.account().isDomainAdmin()
                                   ? api.accounts().getDomainAdminScope(api.account().getDomainName())
                                   : Accounts::AdminScope()),
          self(api.account().getEmailAddress()) {}

    bool hasDomain(std::string_view name) const { return listContainsNoCase(domains, name); }
    bool isAdmin(const EmailAddress& user) const {
        return std::ranges::any_of(admins, [&](const EmailAddress& admin) { return admin.isSameAddress(user); });
    }
    bool isSelf(const EmailAddress& user) const { return self.isSameAddress(user); }

    EmailAddress self;
};

}  // namespace ovx
