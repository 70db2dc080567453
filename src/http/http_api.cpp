#include "http/http_api.h"
namespace ovx {

HTTPApi::Reply HTTPApi::xGet() { return std::make_unique<BaseVM>(); }
HTTPApi::Reply HTTPApi::xPost(const POSTReader&) { return std::make_unique<BaseVM>(); }

void HTTPApi::handleRequest(HTTPCall& call) {
    call_ = &call;
    Reply reply = xCheck();
    if (!reply) {
        const HTTPBody* body = call.request.getBody();
        if (call.request.getMethod() == HTTPMethod::get)
            reply = xGet();
        else if (body)
            reply = xPost(POSTReader(*body, call.loggedIn ? UINT64_MAX : POSTReader::limitBeforeLogin));
        else
            reply = std::make_unique<JsonSerializable>();
    }
    call.reply.setJson(*reply);
    call_ = nullptr;
}

std::unique_ptr<BaseVM> BaseVM::ofError(std::string_view error) {
    auto reply = std::make_unique<BaseVM>();
    reply->errors.emplace_back(error);
    return reply;
}

void BaseVM::toJson(JsonValue& out) const {
    if (!errors.empty()) out["errors"] = jsonList(errors);
    if (!invalidSessionId.empty()) out["invalidSessionId"] = invalidSessionId;
    JsonValue& all = out["data"];
    all = data;
    fillData(all);
}

void SessionVM::fillData(JsonValue& out) const {
    out["id"] = id;
    out["user"] = user;
    out["emailAddress"] = emailAddress;
    out["language"] = language;
}

JsonValue jsonList(const std::vector<std::string>& texts) {
    return jsonListOf(texts, [](const std::string& text) { return JsonValue(text); });
}
JsonValue jsonAddress(const EmailAddress& address) {
    JsonValue out;
    out["name"] = address.getPersonalName();
    out["address"] = address.getAddress();
    out["full"] = address.formatForHeader();
    return out;
}
JsonValue jsonAddressList(const std::vector<EmailAddress>& addresses) { return jsonListOf(addresses, jsonAddress); }

}  // namespace ovx
