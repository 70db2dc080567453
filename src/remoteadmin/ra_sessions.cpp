/*
 * Logs administrators in and finds the API object for each request. RASessions serves what needs
 * no session, such as the login page's question and the static pages, and makes an RASession after
 * a successful login. That session looks names up in the path table and gives every RAApi the same
 * state, so forms, files and jobs last from one request to the next. The state also keeps the
 * password of the login, against which the session is checked later.
 */
#include "remoteadmin/ra_sessions.h"

#include "http/front_end.h"
#include "http/login_place.h"
#include "remoteadmin/api_paths.h"
#include "remoteadmin/jobs/jobs_api.h"
#include "remoteadmin/status_api.h"
#include "server/mail_system.h"
#include "service/connection_monitoring.h"
namespace ovx {
namespace {

constexpr std::chrono::seconds delayAfterWrongLogin{5};

class RASession : public HTTPSession {
public:
    RASession(std::string id, const IPAddress& clientIp, RAContext& context, std::string password)
        : HTTPSession(std::move(id), {"administrator"}, clientIp),
          context_(context),
          state_(context, std::move(password)) {}

private:
    std::unique_ptr<HTTPApi> createApi(const std::string& name) override {
        // RAApi keeps a reference to the entry, so the table must outlive the request. A name that
        // is not in it gets the plain HTTPApi and thus the empty envelope.
        if (const ApiPath* path = findApiPath(name)) return std::make_unique<RAApi>(*path, context_, state_);
        return std::make_unique<HTTPApi>(name);
    }
    bool isBusy() const override { return state_.toolsSlot.keepsSession(); }
    // Compares the password of this session with the one in force, so changing it ends the
    // sessions that still hold the former one. While the tools slot keeps the session, the current
    // password is adopted first and the comparison holds.
    bool isStillAllowed() override {
        const auto general = context_.system.server().getSettings<MailServerSettings>();
        if (isBusy()) state_.adminPassword = general->adminPass.text;  // the backup that it restores may bring another
        return general->adminPass.text == state_.adminPassword;
    }
    // 16 times 1,048,576 makes 16,777,216 bytes.
    std::uint64_t getFormLimit(const std::string&) const override { return 16 * 1'048'576; }  // many addresses
    std::uint64_t getLargerBodyLimit(const std::string& name) const override {
        const ApiPath* path = findApiPath(name);
        // Recognised by its endpoint and not by its name, so the path can be renamed without
        // losing the limit. For all others 0 means that no larger body is granted.
        return path && path->post == postBackupUpload ? getLargestBackupUpload() : 0;
    }

    RAContext& context_;
    RASessionState state_;
};

// Works on the MailSystem alone and touches no session state, which lets it answer while another
// request of the same session is running.
class RAApiStatus : public HTTPApi {
public:
    RAApiStatus(std::string name, MailSystem& system) : HTTPApi(std::move(name)), system_(system) {}

private:
    Reply xGet() override { return std::make_unique<BaseVM>(getStatus(system_)); }
    MailSystem& system_;
};

// Tells the login page what to ask for.
class RAApiLogin : public HTTPApi {
public:
    using HTTPApi::HTTPApi;

private:
    Reply xGet() override { return std::make_unique<BaseVM>(makeResponseOf("useDomains", false)); }
};

}  // namespace

std::shared_ptr<HTTPSession> RASessions::login(HTTPCall& call, const Login& login) {
    const Logging log = context_.log.forClient(call.remoteIp);
    MailServer& server = context_.system.server();
    AntiHammering& guard = server.getContext().antiHammering;
    const LoginPlace place = loginPlaceOf(call, true);
    const SaslLogin who{"Remote Admin: " + login.user, login.password};  // no mailbox has that name
    // The check is passed as a function, which leaves it to the guard whether to run it; an
    // address that is shut out is refused even with the right password.
    const Status tried = guard.tryLogin(place, who, [&]() -> Result<std::string> {
        if (!server.checkAdminLogin(login.user, login.password)) return MessageId::incorrectPassword;
        return who.user;
    });
    if (!tried) {
        log.logError("Login", login.user, tried);
        // The wait comes before the reply to slow down guessing, and the stop signal cuts it short
        // when the connection closes.
        letClientWait(call.stop, delayAfterWrongLogin);
        // Asked after the attempt was counted, so the failure that reaches the limit already gets
        // the second key. It needs the prefixed name, under which tryLogin counted.
        call.reply.setJsonError(guard.isShutOut(place, who.user) ? "errorAntiHammering" : "errorLoginFailed");
        return nullptr;
    }

    call.reply.setJson(SessionVM(login.id, login.user, {}, "en"));
    log.logResult("Login", login.user, true);
    return std::make_shared<RASession>(login.id, call.remoteIp, context_, login.password);
}

void RASessions::replyInvalidSession(HTTPCall& call, const std::string& id) {
    BaseVM reply;
    reply.invalidSessionId = id;
    call.reply.setJson(reply);
}

std::unique_ptr<HTTPApi> RASessions::createApi(HTTPCall&, const std::string& name) {
    // Without a session even a name from the path table gets the plain HTTPApi, so the reply does
    // not tell which paths exist.
    if (name == "login") return std::make_unique<RAApiLogin>(name);
    return std::make_unique<HTTPApi>(name);
}

std::unique_ptr<HTTPApi> RASessions::createAnytimeApi(const std::string& name) {
    return name == "status" ? std::make_unique<RAApiStatus>(name, context_.system) : nullptr;
}

// The folder is read from the settings at each call, so a changed one applies to the next request.
void RASessions::serveStaticFile(HTTPCall& call) { serveFrontEnd(call, settings_.get()->defaultTemplateDir); }

}  // namespace ovx
