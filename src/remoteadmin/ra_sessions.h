#pragma once
#include "core/settings/settings_store.h"
#include "http/http_sessions.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "remoteadmin/ra_api.h"
namespace ovx {

// Lets the administrator in and gives each of his requests to its endpoint. Without a session there are the browser's
// pages, and nothing else.
class RASessions : public HTTPSessions {
public:
    RASessions(RAContext& context, const SettingsStoreIni<RemoteAdminSettings>& settings)
        : context_(context), settings_(settings) {}

private:
    const Logging& log() const override { return context_.log; }
    std::shared_ptr<HTTPSession> login(HTTPCall& call, const Login& login) override;
    void logout(HTTPCall& call, HTTPSession&) override { call.reply.setJson(BaseVM()); }
    void replyInvalidSession(HTTPCall& call, const std::string& id) override;
    void replyNotFound(HTTPCall& call) override { call.reply.setJson(BaseVM()); }
    std::unique_ptr<HTTPApi> createApi(HTTPCall& call, const std::string& name) override;
    std::unique_ptr<HTTPApi> createAnytimeApi(const std::string& name) override;
    void serveStaticFile(HTTPCall& call) override;

    RAContext& context_;
    const SettingsStoreIni<RemoteAdminSettings>& settings_;
};

}  // namespace ovx
