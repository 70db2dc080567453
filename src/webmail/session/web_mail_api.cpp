#include "webmail/session/web_mail_api.h"

#include "http/login_place.h"
#include "service/connection_monitoring.h"
namespace ovx {

BaseVM dataResponse(JsonValue::Object data) {
    BaseVM reply;
    reply.data = std::move(data);
    return reply;
}

BaseVM errorResponse(std::string_view key) {
    BaseVM reply;
    reply.errors.emplace_back(key);
    return reply;
}

WebMailApi::WebMailApi(const WebMailContext& context, HTTPCall& call)
    : context_(context),
      call_(call),
      settings_(context.settings.get()),
      log_(call.loggedIn ? context.log.forClient(call.remoteIp).forUser(call.user.who)
                         : context.log.forClient(call.remoteIp)) {
    if (const HTTPBody* body = call.request.getBody())
        posted_.emplace(*body, call.loggedIn ? UINT64_MAX : POSTReader::limitBeforeLogin, POSTReader::SessionIds::go);
}

bool WebMailApi::logOutcome(std::string_view action, std::string_view details, const Status& outcome) const {
    if (outcome)
        log_.logResult(action, details, true);
    else
        log_.logError(action, details, outcome);
    return bool(outcome);
}

LoginPlace WebMailApi::loginPlace() const { return loginPlaceOf(call_, settings_->useAntiHammering); }

bool WebMailApi::isShutOut(std::string_view name) const {
    if (!systems().antiHammering.isShutOut(loginPlace(), name)) return false;
    letClientWait();
    return true;
}

bool WebMailApi::comesFromMany() const { return systems().antiHammering.isSafe(call_.remoteIp, call_.localIp); }

void WebMailApi::letClientWait() const { ovx::letClientWait(call_.stop, systems().wrongPasswordDelay); }

void WebMailApi::punishGuess(const SaslLogin& login) const {
    systems().antiHammering.countWrong(loginPlace(), login);
    letClientWait();
}

}  // namespace ovx
