#include "http/http_api.h"

#include <utility>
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

JsonValue BaseVM::takeJson() {
    JsonValue json;
    if (!errors.empty()) json["errors"] = jsonList(errors);
    if (!invalidSessionId.empty()) json["invalidSessionId"] = invalidSessionId;
    json["data"] = std::exchange(data, {});
    return json;
}

SessionVM::SessionVM(std::string_view id, std::string_view user, std::string_view emailAddress,
                     std::string_view language) {
    data = JsonValue::Object{{"id", id}, {"user", user}, {"emailAddress", emailAddress}, {"language", language}};
}

void sendAnswer(FileAnswer answer, HTTPResp& reply) {
    if (auto* envelope = std::get_if<BaseVM>(&answer)) reply.setJson(envelope->takeJson());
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
