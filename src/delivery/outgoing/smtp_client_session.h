#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/files/file_access.h"
#include "delivery/outgoing/out_mail_send.h"
namespace ovx {

// One conversation with one SMTP server, for as many recipients of an errand as it takes. Its steps answer whether it
// goes on; when one does not, the reason already stands in the log and in the queued mail.
class OutMailSend::Session {
public:
    Session(OutMailSend& send, Errand& errand, std::string_view host, const IPAddress& address, int port);
    bool run();  // whether the server accepted a connection

private:
    bool connect();
    bool connectWithTLS();
    void converse();
    bool awaitGreeting();
    bool isElsewhere();  // than here
    bool sayHello();
    bool protect();  // STARTTLS
    bool reconnectInTheClear();
    bool logIn();
    bool offerCredentials();

    void transferMail();
    bool isLate() const;
    bool isFull() const { return !accepted_.empty() && isTooMany(); }
    bool isTooMany() const { return code_ == 452 || code_ == 552; }
    // The text, for whomever it is. Other codes can mean one mailbox's own limit.
    bool isTooLarge() const { return reply_.starts_with("552 5.3.4"); }
    void judge(const EmailAddress& recipient);
    bool isAboutHim(const EmailAddress& recipient, std::string_view reply);  // this may ask for others
    void settleRefusals();
    bool sendBody(FileAccessTxt& body);
    void complete(std::size_t& next);
    void endSoonerNextTime(std::size_t next);
    void refuseTransaction(std::size_t next);
    void offerFewerNextTime();
    void sayGoodbye();

    // Sends a line and awaits the reply; its code and last line stand below.
    bool say(std::string_view command);
    bool sayToAddress(std::string_view command, const EmailAddress& address);
    bool awaitReply(bool isVerdict = false);  // on the mail, which it may have taken
    bool isAccepted() const { return code_ / 100 == 2; }

    // What the last reply means for whoever is left, and for those whom it was about.
    RecipientOutcome refusalOfAll() const;
    RecipientOutcome refusalOfOne() const;
    RecipientOutcome refusalOfBackup(const RecipientOutcome& word) const;

    void log(std::string_view text, bool success = false) const;
    bool fail(std::string_view text);  // these three: always false
    bool reject();
    bool lose();

    TLSPeer peer() const { return route_.verifiesPeer() ? TLSPeer::verified : TLSPeer::anybody; }

    OutMailSend& send_;
    Errand& errand_;
    const OutgoingRoute& route_;
    const std::string host_, address_;
    const std::string localIp_;  // to come from; empty: any
    const int plainPort_;
    const bool isForFirstServer_;  // of a domain that is backed up here
    int port_;
    bool connected_ = false;

    int code_ = 0;
    std::string reply_;
    std::size_t batchStart_ = 0;  // among the errand's recipients: those before it were offered and refused
    std::vector<EmailAddress> accepted_;
    std::vector<std::pair<EmailAddress, RecipientOutcome>> refused_;  // or it is this server that they refuse
    std::optional<bool> takesPostmaster_;
    // From the connection to DATA, and again for each further transaction.
    std::optional<Deadline> upToData_;
};

}  // namespace ovx
