#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "accounts/reception.h"
#include "message/compose/limit_notices.h"
#include "message/incoming_text.h"
#include "message/mail_fate.h"
#include "platform/wake_up.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "retrieval/download/retrieval_request.h"
namespace ovx {

// What becomes of the messages that one download fetches: their envelope, the checks, and the hand-over. It belongs to
// that download's job.
class RetrievedMailDelivery {
public:
    struct Surroundings {
        GenSystems& systems;
        const RetrievalNeighbours& neighbours;
        const POP3RetrSettings& settings;
        const MailServerSettings& general;
        const Logging& log;
        std::function<void(std::string_view text, bool success)> logTransfer;
        const platform::WakeUp& stop;
    };
    RetrievedMailDelivery(const RetrievalRequest& request, Surroundings surroundings);

    // False when nobody could take what the mailbox holds: it is not worth a connection.
    bool hasTakers() const;
    // For each connection. A server that is listed is spoken to all the same: it counts against each message.
    void checkServer(const IPAddress& remote, const IPAddress& local);
    [[nodiscard]] bool addReceivedLine(IncomingText& text, const IPAddress& remote) const;

    enum class Verdict {
        forAll,   // `deliver` brings it to everybody whom it names here
        forSome,  // the same, but not everybody gets it from here: the other server keeps it as well
        // Refused as spam. It counts as fetched and may be deleted there, which is meant: it would fill the mailbox in
        // the end.
        dropped,
        toStay,   // it names nobody here, or is too large: the other server keeps it
        noTaker,  // their mailboxes here are full, or disabled: it is worth another look later
        notNow,   // nothing is decided, and the remote server must keep it
    };
    // Judges a finished message, which `text` has written, and leaves those on its envelope who get it.
    Verdict check(Email& mail, const IncomingText& text);
    [[nodiscard]] bool deliver(EmailPtr mail);  // true: it is safe on disk

private:
    struct Checks {
        bool whiteList, blackList, dkim, bayes;
    };
    enum class Listing { none, white, black };

    bool fillEnvelope(Email& mail) const;
    Reception ask(const EmailAddress& recipient, const Email* mail = nullptr) const;  // whether he gets mail from here
    bool tellOfLargeMail(Email& mail) const;                                          // each recipient, once
    bool isRefusedAsSpam(Email& mail) const;
    bool isWhiteListed(const Email& mail, const SPAMSettings& spam) const;
    bool isBlackListed(const Email& mail, const SPAMSettings& spam) const;
    bool isRefusedByBayes(Email& mail) const;
    void learnFrom(Email& mail) const;
    void logWhite(std::string_view what) const { around_.log.logResult("SPAM White List Check", what, true); }
    void logSpam(std::string_view what) const { around_.log.logResult("SPAM Detection Triggered", what, true); }

    const RetrievalRequest& request_;
    const Surroundings around_;
    const Checks checks_;  // those that hold for this kind of request
    const LimitNotices notices_;
    Listing server_ = Listing::none;
};

}  // namespace ovx
