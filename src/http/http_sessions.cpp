#include "http/http_sessions.h"

#include "core/crypto/random_text.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "platform/clock.h"
namespace ovx {
namespace {

// How the front ends log in and out.
constexpr std::string_view loginName = "LogIn", logoutName = "LogOut", sessionIdField = "id";

// "folders/list" of "/api/folders/list"; nothing when the path leads to no endpoint.
std::optional<std::string> apiName(const HTTPReq& request) {
    std::string name = toLowerCase(request.getPath());
    return replaceAll(name, "\\api\\", "") > 0 ? std::optional(name) : std::nullopt;
}

// 50 characters: random ones, then the local time.
std::string makeSessionId() { return randomAlnum(36) + currentTimeStamp(); }

std::string sentSessionId(const HTTPReq& request) {
    if (!request.getAuthorization().empty()) return request.getAuthorization();
    const std::string fromQuery = request.getQueryParam(sessionIdField);
    if (!fromQuery.empty() || !request.getBody()) return fromQuery;
    return POSTReader(*request.getBody(), POSTReader::limitBeforeLogin).getField(sessionIdField);
}

}  // namespace

HTTPSession::HTTPSession(std::string id, const IPAddress& clientIp)
    : id_(std::move(id)), clientIp_(clientIp), lastUse_(platform::steadyNow()) {}

bool HTTPSession::handleRequest(HTTPCall& call) {
    std::scoped_lock hold(lock_);
    if (ended_) return false;  // logged out while this request waited
    call.loggedIn = true;
    createApi(apiName(call.request).value_or(std::string()))->handleRequest(call);
    lastUse_ = platform::steadyNow();
    return true;
}

bool HTTPSession::isExpired(Time now, Time idleLimit) {
    if (isBusy()) lastUse_ = now;
    return ended_ || now - lastUse_.load() > idleLimit;
}

void HTTPSessions::setLimits(unsigned maxSessions, std::chrono::seconds idleLimit, bool bindToClientIp) {
    std::scoped_lock hold(lock_);
    maxSessions_ = maxSessions;
    idleLimit_ = idleLimit;
    bindToClientIp_ = bindToClientIp;
}

std::size_t HTTPSessions::sessionCount() const {
    std::scoped_lock hold(lock_);
    return sessions_.size();
}

void HTTPSessions::expireSessions() {
    std::vector<std::shared_ptr<HTTPSession>> expired;  // destroyed without the lock
    std::scoped_lock hold(lock_);
    const auto now = platform::steadyNow();
    for (auto i = sessions_.begin(); i != sessions_.end();) {
        if (i->second->users_ == 0 && i->second->isExpired(now, idleLimit_)) {
            expired.push_back(std::move(i->second));
            i = sessions_.erase(i);
        } else {
            ++i;
        }
    }
}

void HTTPSessions::endAllSessions() {
    {
        std::scoped_lock hold(lock_);
        for (const auto& [id, session] : sessions_) session->ended_ = true;
    }
    expireSessions();
}

// The session of that id; nobody else may use it from another address.
std::shared_ptr<HTTPSession> HTTPSessions::use(const std::string& id, const IPAddress& clientIp) {
    std::shared_ptr<HTTPSession> session;
    {
        std::scoped_lock hold(lock_);
        const auto found = sessions_.find(id);
        if (found == sessions_.end() || found->second->ended_) return nullptr;
        if (bindToClientIp_ && found->second->getClientIp() != clientIp) return nullptr;
        session = found->second;
        ++session->users_;
    }
    // Given back whatever happens to the request.
    return {session.get(), [this, session](HTTPSession*) {
                std::scoped_lock hold(lock_);
                --session->users_;
            }};
}

void HTTPSessions::handleRequest(HTTPCall& call) {
    if (!call.request.isComplete() || call.request.isBad()) return call.reply.setBadRequest();
    if (const HTTPBody* body = call.request.getBody())
        if (const platform::Cause cause = body->whyUnreadable()) return call.reply.setBadRequest(cause.text());
    expireSessions();
    try {
        route(call);
    } catch (const POSTReader::Unreadable& failure) {
        call.reply.setBadRequest(failure.what());
    }
    if (!call.reply.hasReply()) replyNotFound(call);
}

void HTTPSessions::route(HTTPCall& call) {
    const HTTPReq& request = call.request;
    // Before a browser calls another site's endpoint it asks whether it may: that runs nothing.
    if (request.getMethod() == HTTPMethod::options) return call.reply.setJson(JsonSerializable());

    const std::string_view name = getFileNamePart(request.getPath());
    if (request.getBodyKind() == HTTPBodyKind::urlEncoded && equalsNoCase(name, loginName)) return handleLogin(call);

    const std::string id = sentSessionId(request);
    if (id.empty()) return handleWithoutSession(call);
    if (const auto session = use(id, call.remoteIp)) {
        if (!equalsNoCase(name, logoutName)) {
            if (session->handleRequest(call)) return;
        } else if (!session->ended_.exchange(true)) {
            return logout(call, *session);
        }
    }
    replyInvalidSession(call, id);
}

void HTTPSessions::handleLogin(HTTPCall& call) {
    const POSTReader posted(*call.request.getBody(), POSTReader::limitBeforeLogin);
    std::string domain = posted.getField("domain");
    if (!domain.empty() && domain.front() != '@') domain.insert(0, "@");
    Login attempt{.id = makeSessionId(),
                  .user = posted.getField("username") + domain,
                  .password = posted.getField("password"),
                  .code = posted.getField("code"),
                  .securityCode = posted.getField("securityCode")};
    {
        std::scoped_lock hold(lock_);
        attempt.atLimit = sessions_.size() + pendingLogins_ >= maxSessions_;
        ++pendingLogins_;  // several may log in at once
    }
    const std::shared_ptr<void> pending(nullptr, [this](void*) {
        std::scoped_lock hold(lock_);
        --pendingLogins_;
    });
    if (auto session = login(call, attempt)) {
        std::scoped_lock hold(lock_);
        sessions_.emplace(session->getId(), session);
    }
}

void HTTPSessions::handleWithoutSession(HTTPCall& call) {
    if (const auto name = apiName(call.request))
        createApi(call, *name)->handleRequest(call);
    else
        serveStaticFile(call);
}

}  // namespace ovx
