#pragma once
#include <string>
#include <string_view>

#include "store/account_control.h"
namespace ovx {

// What somebody was let in with. His session may go on for as long as that would let him in again: the account is
// there, is not disabled, has the same password, and still has the right to the service. An account that changes wakes
// those who watch it.
class StandingLogin {
public:
    using Right = bool (AccountControl::*)();  // `&AccountControl::canUseImap4`
    StandingLogin(AccountControl& account, Right right)
        : account_(account), right_(right), password_(account.getPassword()) {}

    Status check() const {
        if (const Status usable = account_.checkUsable(); !usable) return usable;
        if (account_.getPassword() != password_) return MessageId::incorrectPassword;
        return (account_.*right_)() ? Status() : Status(MessageId::accountDisabled);
    }
    // Whoever sets another password ends all sessions but his own.
    void goOnWithPassword(std::string_view password) { password_ = password; }

private:
    AccountControl& account_;
    const Right right_;
    std::string password_;
};

}  // namespace ovx
