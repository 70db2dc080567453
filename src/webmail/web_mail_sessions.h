#pragma once
#include "http/http_sessions.h"
#include "webmail/session/web_mail_context.h"
namespace ovx {

// Who may log in to WebMail, and what becomes of each request with a session or without.
class WebMailSessions : public HTTPSessions {
public:
    explicit WebMailSessions(const WebMailContext& context) : context_(context) {}

private:
    const Logging& log() const override { return context_.log; }
    std::shared_ptr<HTTPSession> login(HTTPCall& call, const Login& login) override;
    void logout(HTTPCall& call, HTTPSession& session) override;
    void replyInvalidSession(HTTPCall& call, const std::string& id) override;
    void replyNotFound(HTTPCall& call) override;
    std::unique_ptr<HTTPApi> createApi(HTTPCall& call, const std::string& name) override;
    void serveStaticFile(HTTPCall& call) override;

    const WebMailContext& context_;
};

}  // namespace ovx
