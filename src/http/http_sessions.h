#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/jobs/shared_places.h"
#include "core/logs/logging.h"
#include "http/http_api.h"
#include "http/session_links.h"
#include "platform/mutex.h"
namespace ovx {

// Somebody who has logged in. Its requests run one after the other.
//
// It belongs to the address that logged in. Browsers change between IPv4 and IPv6 by themselves, so the first address
// of the other kind from which its id is used belongs to it as well, and no further one. Of IPv6 that is a /64: there a
// computer takes itself a new address every day, and whenever it wakes up.
class HTTPSession : private SharedPlaces::Guest {
public:
    // `user` is the same for all sessions of one login name.
    HTTPSession(std::string id, SharedPlaces::Holder user, const IPAddress& clientIp);
    virtual ~HTTPSession() = default;
    const std::string& getId() const { return id_; }
    const SharedPlaces::Holder& getUser() const { return user_; }

protected:
    // The endpoint for a name; never null. The name is empty when the path has no "\api\".
    virtual std::unique_ptr<HTTPApi> createApi(const std::string& name) = 0;
    // While work goes on that must not be cut short, the session is not idle. Asked between its requests; must not
    // wait.
    virtual bool isBusy() const { return false; }
    // Whether who logged in may go on. Asked before each of its requests; once it is not so, the session has ended.
    virtual bool isStillAllowed() { return true; }
    // Whether he has any use for something that large. Asked before it is taken, of what is no more than usual.
    virtual bool hasRoomFor(std::uint64_t /*size*/) { return true; }
    // How large a form may be that is posted to that name; uploads are no forms.
    virtual std::uint64_t getFormLimit(const std::string& name) const = 0;
    // What may be uploaded to it beyond what is usual; most have nothing of the kind.
    virtual std::uint64_t getLargerBodyLimit(const std::string& /*name*/) const { return 0; }

private:
    friend class HTTPSessions;
    using Time = std::chrono::milliseconds;  // of the steady clock
    // False when it has ended. `anytime` answers in place of its own endpoint, and waits for no other request.
    bool handleRequest(HTTPCall& call, std::unique_ptr<HTTPApi> anytime = nullptr);
    bool isExpired(Time now, Time idleLimit);
    enum class From { itsOwn, itsOtherKind, elsewhere };
    From whereFrom(const IPAddress& client) const;
    Time idleSince() const override;
    void giveWay() override { ended_ = true; }  // it goes when sessions are expired again

    const std::string id_;
    const SharedPlaces::Holder user_;
    const SessionLinks links_;
    const IPAddress clientIp_;
    std::optional<IPAddress> otherKindIp_;  // guarded by the table's lock
    std::atomic<Time> lastUse_;
    std::atomic<bool> ended_{false};
    unsigned users_ = 0;    // requests that run or wait; guarded by the table's lock
    platform::Mutex lock_;  // held while one of its own endpoints runs
};

// The sessions of a web service and the way of every request: the login form, a session, an endpoint that needs none,
// or a file of the front end. Its lock is held for moments only, never while somebody answers.
class HTTPSessions {
public:
    static constexpr std::uint64_t strangersBodyLimit = 65536;  // without a session nothing needs more
    // Small requests pass; the large ones share room on the disk.
    static constexpr std::uint64_t smallBody = 262'144, roomForBodies = 2'147'483'648;

    HTTPSessions() = default;
    virtual ~HTTPSessions() = default;

    void setLimits(unsigned maxSessions, std::chrono::seconds idleLimit, bool bindToClientIp);
    std::size_t sessionCount() const;

    // Who posts something, known by the header of his request alone. Until that was answered his session does not end.
    struct Sender {
        std::shared_ptr<HTTPSession> session;  // null for a stranger
        std::shared_ptr<void> place = {};      // null for what is small
    };
    Sender findSender(const HTTPReq& request, const IPAddress& clientIp);
    struct Body {
        std::uint64_t length, usualLimit;
        SharedPlaces::Guest& connection;  // that it comes by: it ends where others need the room
    };
    [[nodiscard]] bool admit(Sender& sender, const HTTPReq& request, const Body& body);

    void handleRequest(HTTPCall& call);
    void expireSessions();
    void endAllSessions();  // one whose request runs goes once that is answered and sessions are expired again

protected:
    virtual const Logging& log() const = 0;
    struct Login {
        std::string id;                  // for the new session
        std::string user, password;      // the user with "@" and the domain, when one was given
        std::string code, securityCode;  // which picture, and what it says
    };
    // Checks it, replies, and answers the new session or null.
    virtual std::shared_ptr<HTTPSession> login(HTTPCall& call, const Login& login) = 0;
    virtual void logout(HTTPCall& call, HTTPSession& session) = 0;  // only replies
    virtual void replyInvalidSession(HTTPCall& call, const std::string& id) = 0;
    virtual void replyNotFound(HTTPCall& call) { call.reply.setNotFound(); }  // when nobody else replies
    virtual std::unique_ptr<HTTPApi> createApi(HTTPCall& call, const std::string& name) = 0;  // without a session
    // What whoever has logged in may ask while another of his requests takes long. It runs beside that one, so it is
    // made here, where nothing of a session is within reach. Null: his session answers.
    virtual std::unique_ptr<HTTPApi> createAnytimeApi(const std::string& /*name*/) { return nullptr; }
    virtual void serveStaticFile(HTTPCall& call) = 0;

private:
    void route(HTTPCall& call);
    void refuseLargeBody(HTTPCall& call);
    void handleLogin(HTTPCall& call);
    void handleLink(HTTPCall& call);
    void handleWithoutSession(HTTPCall& call);
    enum class Known { byId, byLink };
    std::shared_ptr<HTTPSession> use(const std::string& id, const IPAddress& clientIp, Known by = Known::byId);
    std::string findMaker(const HTTPReq& link) const;

    mutable platform::Mutex lock_;
    SharedPlaces places_ GUARDED_BY(lock_){50}, largeBodies_ GUARDED_BY(lock_){roomForBodies};
    std::chrono::milliseconds idleLimit_ GUARDED_BY(lock_) = std::chrono::hours(2);
    bool bindToClientIp_ GUARDED_BY(lock_) = true;
    std::unordered_map<std::string, std::shared_ptr<HTTPSession>> sessions_ GUARDED_BY(lock_);
};

}  // namespace ovx
