#pragma once
#include <optional>
#include <string>
#include <vector>

#include "smtp/antispam/client_checks.h"
namespace ovx {

// What was found about a recipient who was taken.
struct RecipientFindings {
    EmailAddress address;
    bool isWhite = false, isBlack = false;
    bool greyListAtEnd = false;  // the grey list is to be asked after the whole mail
};

// What is known of one sender and of those whom he writes to. It lives from one MAIL FROM to the next, or to the end of
// the mail.
class SenderChecks {
public:
    // Judges the sender on the mail's envelope, and whether whoever has logged in speaks for him.
    SenderChecks(ClientChecks& client, Email& mail, const EmailAddress& login);
    void delay() const;

    ClientChecks& client() const { return client_; }
    Email& mail() const { return mail_; }

    bool isWhite() const { return client_.isWhite() || isWhite_; }
    bool isBlack() const { return client_.isBlack() || isBlack_; }
    bool isDomainForged() const { return isDomainForged_; }  // it is one of the server's own

    // What his domain's policy says of the client; asked when first needed.
    SpamVerdict checkSPF();
    void markBySPF() const;

    // The mail's recipients before that many were named under another sender, and are still to be judged under this.
    std::size_t countEarlierRecipients() const { return earlierRecipients_; }
    void add(RecipientFindings recipient) { recipients_.push_back(std::move(recipient)); }
    const std::vector<RecipientFindings>& getRecipients() const { return recipients_; }

private:
    struct Policy {
        const SpamActions* actions = nullptr;  // for a result that may be refused
        const CustomEvent* event = nullptr;    // for any other
    };
    bool claimsOwnDomain(bool isTrusted) const;
    Policy askSPF() const;

    ClientChecks& client_;
    const CheckContext& context_ = client_.context;
    Email& mail_;
    const std::size_t earlierRecipients_ = mail_.getRecipientCount();
    bool isWhite_ = false, isBlack_ = false, isDomainForged_ = false;
    std::optional<Policy> policy_;
    std::vector<RecipientFindings> recipients_;
};

}  // namespace ovx
