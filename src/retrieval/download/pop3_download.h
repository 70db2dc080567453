#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "records/retrieval/pop3_retr_server_state.h"
#include "retrieval/download/mailbox_listing.h"
#include "retrieval/download/retrieved_mail_delivery.h"
#include "retrieval/pop3_client.h"
namespace ovx {
class AccountControl;

// One retrieval of one remote mailbox, in as many connections as it takes. The mailbox is listed once, and again only
// where a server has ended a connection or numbers its messages in another way than expected. A message is handed over
// first, which marks it in the mailbox's history in the same step, and only then deleted on the server. It keeps the
// settings that it began with.
class POP3Download : public POP3Client {
public:
    struct Order {
        RetrievalRequest request;
        GenSystems& systems;
        RetrievalNeighbours neighbours;
        std::shared_ptr<const POP3RetrSettings> settings;
        Logging log;
        std::string stateRoot;        // of the histories of domain-wide retrievals
        std::function<void()> ended;  // its job's last act
        std::chrono::milliseconds timeout = defaultTimeout;
    };
    explicit POP3Download(Order order);

    bool hasEnded() const { return hasEnded_; }  // true before `ended` is called
    // Once it has ended: what its user may read of a failure, which is empty after a success, and whether that was a
    // refusal of his name and password.
    const std::string& whyFailed() const { return failure_; }
    bool wasLoginRefused() const { return wasLoginRefused_; }
    const EmailAddress& user() const { return request_.user; }

private:
    using Message = MailboxListing::Message;
    enum class Visit { failed, complete, moreToFetch, tidiedUp };
    enum class Fetch { done, notNow, failed };

    void transfer() override;
    void runSession();
    bool checkUser();
    bool loadState();
    bool saveState();

    Visit visit();  // one connection, up to its QUIT
    bool takeListing();
    bool listMessages(MailboxListing& listing);
    std::size_t mostPerConnection() const;
    bool isStillAsListed();
    bool isInItsPlace(const Message& message);
    void renumber();
    Visit fetchMessages();
    bool isHandled(const Message& message);
    bool hasRoomFor(const Message& message) const;
    bool failForRoom(std::uint64_t bytes) const;                  // the owner hears of it, too
    Fetch retrieveMessage(const Message& message, bool isFirst);  // of its connection
    enum class Text { whole, brokenOff, tooSlow };
    Text receiveText(IncomingText& text, std::uint64_t size, bool& isWritten);
    bool isToStay(const Message& message) const;  // for good, whatever the rules say
    bool isDeletionDue(const Message& message) const;
    bool deleteIfDue(const Message& message);  // false when the connection is gone

    void tell(Event event, std::string_view reply) override;
    void greetedWith(std::string_view greeting);
    void logTransfer(std::string_view text, bool success) const;
    bool fail(std::string_view text) const;  // logs it and answers false

    const Order order_;
    const RetrievalRequest& request_ = order_.request;
    const POP3RetrSettings& settings_ = *order_.settings;
    const std::shared_ptr<const MailServerSettings> general_;
    RetrievedMailDelivery delivery_;

    std::optional<OwnVisits::Visit> visit_;    // of this server, perhaps
    std::shared_ptr<AccountControl> account_;  // of a user's retrieval, while the session lasts
    std::uint64_t freeBytes_ = 0;              // in that account
    POP3RetrServerState state_;
    unsigned downloaded_ = 0;

    // What the last listing has left to do. The numbers are those of the connection of now.
    bool isListed_ = false, listsEachTime_ = false;
    DateTime listedAt_;
    std::vector<Message> toFetch_;
    std::vector<std::uint32_t> deleted_;   // by this connection
    std::size_t leftOnServer_ = 0;         // without those that are to stay
    std::size_t mostToTidyUp_ = SIZE_MAX;  // so many that were here before may the next listing delete
    mutable std::string failure_;          // the last
    bool wasLoginRefused_ = false;
    std::atomic<bool> hasEnded_{false};
};

}  // namespace ovx
