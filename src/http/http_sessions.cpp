#include "http/http_sessions.h"

#include <algorithm>

#include "core/crypto/session_ids.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/clock.h"
namespace ovx {
namespace {

// How the front ends log in and out.
constexpr std::string_view loginName = "LogIn", logoutName = "LogOut", sessionIdField = "id";
constexpr std::size_t longestLogin = 300;  // no address is as long, and each try is logged

// "folders\list" of "/api/folders/list"; nothing when the path leads to no endpoint. A name always stands whole in its
// path, so that a proxy can guard it there.
std::optional<std::string> apiName(const HTTPReq& request) {
    constexpr std::string_view start = "\\api\\";
    const std::string path = toLowerCase(request.getPath());
    return path.starts_with(start) ? std::optional(path.substr(start.size())) : std::nullopt;
}

std::string sentSessionId(const HTTPReq& request) {
    if (!request.getAuthorization().empty()) return request.getAuthorization();
    const std::string fromQuery = request.getQueryParam(sessionIdField);
    if (!fromQuery.empty() || !request.getBody()) return fromQuery;
    return POSTReader(*request.getBody(), POSTReader::limitBeforeLogin).getField(sessionIdField);
}

}  // namespace

HTTPSession::HTTPSession(std::string id, SharedPlaces::Holder user, const IPAddress& clientIp)
    : id_(std::move(id)), user_(std::move(user)), links_(id_), clientIp_(clientIp), lastUse_(platform::steadyNow()) {}

bool HTTPSession::handleRequest(HTTPCall& call, std::unique_ptr<HTTPApi> anytime) {
    const std::string name = apiName(call.request).value_or(std::string());
    std::unique_lock<std::mutex> hold(lock_, std::try_to_lock);  // no compiler follows a lock that is only tried
    if (!hold && !anytime) hold.lock();
    if (ended_) return false;  // logged out while this request waited
    if (hold && !isStillAllowed()) {
        ended_ = true;
        return false;
    }
    call.loggedIn = true;
    call.user = user_;
    call.links = &links_;
    const HTTPBody* body = call.request.getBody();
    if (body && body->getFieldsSize() > std::max(HTTPSessions::smallBody, getFormLimit(name)))
        call.reply.setJsonError("errorTooLarge");
    else
        (anytime ? std::move(anytime) : createApi(name))->handleRequest(call);
    if (!call.isByLink) lastUse_ = platform::steadyNow();
    return true;
}

HTTPSession::Time HTTPSession::idleSince() const {
    return users_ > 0 || isBusy() ? SharedPlaces::cannotGo : lastUse_.load();
}

bool HTTPSession::isExpired(Time now, Time idleLimit) {
    if (idleSince() == SharedPlaces::cannotGo) lastUse_ = now;
    return ended_ || now - lastUse_.load() > idleLimit;
}

// Whoever is at this machine stays there: nobody from outside takes over the administrator's session.
HTTPSession::From HTTPSession::whereFrom(const IPAddress& client) const {
    if (client.isSameClient(clientIp_) || (otherKindIp_ && client.isSameClient(*otherKindIp_))) return From::itsOwn;
    const bool isFree = !otherKindIp_ && client.family() != clientIp_.family();
    return isFree && client.isLoopback() == clientIp_.isLoopback() ? From::itsOtherKind : From::elsewhere;
}

void HTTPSessions::setLimits(unsigned maxSessions, std::chrono::seconds idleLimit, bool bindToClientIp) {
    std::scoped_lock hold(lock_);
    places_.setSize(maxSessions);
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
            places_.leave(*i->second);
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
std::shared_ptr<HTTPSession> HTTPSessions::use(const std::string& id, const IPAddress& clientIp, Known by) {
    std::shared_ptr<HTTPSession> session;
    auto from = HTTPSession::From::itsOwn;
    {
        std::scoped_lock hold(lock_);
        const auto found = sessions_.find(id);
        if (found == sessions_.end() || found->second->ended_) return nullptr;
        if (bindToClientIp_) from = found->second->whereFrom(clientIp);
        if (from == HTTPSession::From::elsewhere) return nullptr;
        if (by == Known::byLink) from = HTTPSession::From::itsOwn;  // who has no more than that brings no address
        session = found->second;
        if (from == HTTPSession::From::itsOtherKind) session->otherKindIp_ = clientIp;
        ++session->users_;
    }
    if (from == HTTPSession::From::itsOtherKind)
        log().forClient(clientIp).logResult(
            "Login", session->user_.who + ": The session of " + session->clientIp_.toString() + " goes on here.", true);
    // Given back whatever happens to the request.
    return {session.get(), [this, session](HTTPSession*) {
                std::scoped_lock hold(lock_);
                --session->users_;
            }};
}

// The id of the session that made the link; empty when none did.
std::string HTTPSessions::findMaker(const HTTPReq& link) const {
    std::scoped_lock hold(lock_);
    for (const auto& [id, session] : sessions_)
        if (session->links_.isMadeHere(link)) return id;
    return {};
}

HTTPSessions::Sender HTTPSessions::findSender(const HTTPReq& request, const IPAddress& clientIp) {
    return {use(sentSessionId(request), clientIp)};
}

bool HTTPSessions::admit(Sender& sender, const HTTPReq& request, const Body& body) {
    if (!sender.session) return body.length <= strangersBodyLimit;
    if (body.length <= smallBody) return true;
    const std::string name = apiName(request).value_or(std::string());
    if (request.getBodyKind() != HTTPBodyKind::multipart && body.length > sender.session->getFormLimit(name))
        return false;
    if (body.length > body.usualLimit || !sender.session->hasRoomFor(body.length))
        return body.length <= sender.session->getLargerBodyLimit(name);
    SharedPlaces::Answer answer;
    {
        std::scoped_lock hold(lock_);
        answer = largeBodies_.enter(body.connection, sender.session->user_, body.length);
    }
    if (!answer.news.empty()) log().logResult("HTTP Request", answer.news, false);
    if (answer)
        sender.place = {&body.connection, [this](SharedPlaces::Guest* connection) {
                            std::scoped_lock hold(lock_);
                            largeBodies_.leave(*connection);
                        }};
    return bool(answer);
}

void HTTPSessions::handleRequest(HTTPCall& call) {
    if (call.request.isTooLarge()) return refuseLargeBody(call);
    if (!call.request.isComplete() || call.request.isBad()) return call.reply.setBadRequest();
    if (const HTTPBody* body = call.request.getBody()) {
        if (const platform::Cause cause = body->whyUnreadable()) return call.reply.setBadRequest(cause.text());
        if (!body->isUnderstood()) return call.reply.setJsonError("errorSaveFailed");
    }
    expireSessions();
    try {
        route(call);
    } catch (const POSTReader::Unreadable& failure) {
        call.reply.setBadRequest(failure.what());
    }
    if (!call.reply.hasReply()) replyNotFound(call);
}

void HTTPSessions::refuseLargeBody(HTTPCall& call) {
    const std::string id = sentSessionId(call.request);
    if (id.empty()) return call.reply.setBadRequest();
    if (use(id, call.remoteIp)) return call.reply.setJsonError("errorTooLarge");
    replyInvalidSession(call, id);
}

void HTTPSessions::route(HTTPCall& call) {
    const HTTPReq& request = call.request;
    // Before a browser calls another site's endpoint it asks whether it may: that runs nothing.
    if (request.getMethod() == HTTPMethod::options) return call.reply.setJson(JsonSerializable());

    if (request.findQueryParam(SessionLinks::keyName)) return handleLink(call);

    const std::string_view name = getFileNamePart(request.getPath());
    if (request.getBody() && equalsNoCase(name, loginName)) return handleLogin(call);

    const std::string id = sentSessionId(request);
    if (id.empty()) return handleWithoutSession(call);
    if (const auto session = use(id, call.remoteIp)) {
        if (!equalsNoCase(name, logoutName)) {
            if (session->handleRequest(call, createAnytimeApi(apiName(request).value_or("")))) return;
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
    const Login attempt{.id = makeSessionId(),
                        .user = std::string(truncateString(posted.getField("username") + domain, longestLogin)),
                        .password = posted.getField("password"),
                        .code = posted.getField("code"),
                        .securityCode = posted.getField("securityCode")};
    const auto session = login(call, attempt);  // whoever is still guessing takes nobody's place
    if (!session) return;
    SharedPlaces::Answer answer;
    {
        std::scoped_lock hold(lock_);
        answer = places_.enter(*session, session->user_);
        if (answer) sessions_.emplace(session->getId(), session);
    }
    if (!answer.news.empty()) log().logResult("Login", answer.news, false);
    if (answer) return;
    log().forClient(call.remoteIp).logResult("Login", attempt.user + ": Maximum sessions reached.", false);
    call.reply.setJsonError("errorMaxSessions");
}

void HTTPSessions::handleLink(HTTPCall& call) {
    const HTTPMethod method = call.request.getMethod();
    const bool isRead = method == HTTPMethod::get || method == HTTPMethod::head;
    const auto session = isRead ? use(findMaker(call.request), call.remoteIp, Known::byLink) : nullptr;
    call.isByLink = true;
    if (!use(call.request.getAuthorization(), call.remoteIp)) call.reply.hideFromOtherSites();
    if (!session || !session->handleRequest(call)) replyNotFound(call);
}

void HTTPSessions::handleWithoutSession(HTTPCall& call) {
    if (const auto name = apiName(call.request))
        createApi(call, *name)->handleRequest(call);
    else
        serveStaticFile(call);
}

}  // namespace ovx
