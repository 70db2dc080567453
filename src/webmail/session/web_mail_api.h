#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/text/strings.h"
#include "http/http_api.h"
#include "service/anti_hammering.h"
#include "webmail/session/web_mail_context.h"
namespace ovx {
class Accounts;

// An endpoint is a function that gets its request and answers an envelope; `{}` is the plain success.
BaseVM dataResponse(JsonValue::Object data);
BaseVM errorResponse(std::string_view key);  // "errorUid"

// One request at work, with all that it may ask without a session.
class WebMailApi {
public:
    WebMailApi(const WebMailContext& context, HTTPCall& call);

    // --- What was sent. What is absent reads as empty.
    std::string query(std::string_view name) const { return call_.request.getQueryParam(name); }
    std::optional<std::string> findQuery(std::string_view name) const { return call_.request.findQueryParam(name); }
    const POSTReader& posted() const { return posted_.value(); }  // of a POST alone
    std::string field(std::string_view name) const { return posted().getField(name); }
    const IPAddress& clientIp() const { return call_.remoteIp; }
    const std::string& hostName() const { return call_.request.getHostName(); }
    HTTPCall& call() const { return call_; }

    // --- The server.
    const WebMailContext& context() const { return context_; }
    GenSystems& systems() const { return context_.systems; }
    Accounts& accounts() const { return *context_.systems.accounts; }
    const WebMailSettings& settings() const { return *settings_; }  // as they were when the request came
    const std::string& templateDir() const { return settings_->getTemplateDirForHost(hostName()); }

    // --- The service's log; each line begins with the client's address.
    const Logging& log() const { return log_; }
    bool logOutcome(std::string_view action, std::string_view details, const Status& outcome) const;  // true: it worked

    // --- Against guessing.
    LoginPlace loginPlace() const;                   // for `AntiHammering::tryLogin`
    bool isShutOut(std::string_view name) const;     // who is waits, or he would fill the log
    bool comesFromMany() const;                      // a proxy: what counts for its address counts for all visitors
    void letClientWait() const;                      // as long as a wrong password costs, or until the service stops
    void punishGuess(const SaslLogin& login) const;  // the same, and it counts as a wrong login

private:
    const WebMailContext& context_;
    HTTPCall& call_;
    const std::shared_ptr<const WebMailSettings> settings_;
    const Logging log_;
    std::optional<POSTReader> posted_;
};

}  // namespace ovx
