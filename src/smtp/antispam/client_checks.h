#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "service/mail_exchangers.h"
#include "smtp/antispam/check_context.h"
namespace ovx {

// What is known of one client, by its address and by the name that it calls itself. It lives as long as the connection.
//
// Another server of a domain that this one serves, as the MX records say, brings what others have sent. Nothing that
// judges a client by its mail is held against it, while that is for such domains alone: whoever owns one writes what he
// likes into its MX records.
class ClientChecks {
public:
    explicit ClientChecks(CheckContext surroundings) : context(std::move(surroundings)) {}
    const CheckContext context;  // for whatever else is judged in this session

    bool isBlocked() const;  // for what it did in earlier connections
    void checkAddress();
    void delayGreeting() const;
    bool admitsHost(const Email& mail, std::string_view host);  // false when that name got the client blocked
    void countRefusedRecipient() const;

    void beginMail() {
        isColleague_ = {};
        mayBeColleague_ = false;
    }
    void meetDomain(std::string_view domain);  // of somebody whom this mail is for
    bool isColleague() const { return isColleague_.value_or(false); }
    bool mayBeColleague() const { return mayBeColleague_; }  // no name server can say just now
    bool standsBesideUs(std::string_view domain) const;      // among its servers

    bool isWhite() const { return address_.isWhite || name_.isWhite; }
    bool isBlack() const { return !isColleague() && (address_.isBlack || name_.isBlack); }
    const std::string& getHost() const { return host_; }  // as it last called itself

    // Whoever writes to a spam trap once is remembered by his address. But anybody can send mail in its name, and a
    // server that returns that, without a sender, is honest.
    bool isInSpamTrap() const { return isInSpamTrap_ && !isColleague(); }
    bool checkSpamTrap(const EmailAddress& sender, const EmailAddress& recipient);

    // The real-time black lists that name the client; none when they are too few to count. They are asked once.
    const std::vector<const SPAMRBL*>& getBlackListings();

private:
    struct Listed {
        bool isWhite = false, isBlack = false;
    };
    Listed findName(std::string_view host) const;
    MailExchangers findServers(std::string_view domain, bool* isKnown = nullptr) const;
    std::vector<const SPAMRBL*> askBlackLists() const;

    Listed address_, name_;
    std::string host_;
    bool isInSpamTrap_ = false;
    std::optional<bool> isColleague_;  // of all domains that it has met in this mail
    bool mayBeColleague_ = false;
    std::optional<std::vector<const SPAMRBL*>> blackListings_;
};

}  // namespace ovx
