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
          self(api.account().getEmailAddress()) {
        // Whoever may manage a domain beyond these would open it to this administrator.
        std::erase_if(admins, [&](const EmailAddress& admin) {
            const Accounts::AdminScope theirs = api.accounts().getDomainAdminScope(admin.getDomain());
            const bool isWithin = std::ranges::all_of(theirs.domains, [&](const auto& one) { return hasDomain(one); });
            if (!isWithin) beyond.push_back(admin);
            return !isWithin;
        });
    }

    bool hasDomain(std::string_view name) const { return listContainsNoCase(domains, name); }
    bool isAdmin(const EmailAddress& user) const {
        return std::ranges::any_of(admins, [&](const EmailAddress& admin) { return admin.isSameAddress(user); });
    }
    bool isSelf(const EmailAddress& user) const { return self.isSameAddress(user); }
    bool hasUser(const EmailAddress& user) const {
        return hasDomain(user.getDomain()) &&
               std::ranges::none_of(beyond, [&](const EmailAddress& admin) { return admin.isSameAddress(user); });
    }

    EmailAddress self;
    std::vector<EmailAddress> beyond;  // administrators of these domains who are not in reach
};

}  // namespace ovx
