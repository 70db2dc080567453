#pragma once
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "address/email_address.h"
#include "core/ip_address.h"
#include "core/jobs/shared_places.h"
#include "core/text/json.h"
#include "http/http_request.h"
#include "http/http_response.h"
#include "net/tcp_socket.h"
#include "platform/wake_up.h"
namespace ovx {
class SessionLinks;

// A request on its way to whoever answers it.
struct HTTPCall {
    HTTPReq& request;
    HTTPResp& reply;
    IPAddress remoteIp, localIp;
    bool tls = false;
    const platform::WakeUp& stop;               // once it is set the service is closing: answer soon
    bool loggedIn = false;                      // a session runs it
    SharedPlaces::Holder user = {};             // and whose
    const SessionLinks* links = nullptr;        // that it makes
    bool isByLink = false;                      // one of them opened the session, for this request alone
    SharedPlaces::Guest* connection = nullptr;  // that the reply goes to, in the tables of its service
    std::vector<std::shared_ptr<void>> heldUntilSent = {};
    const TCPSocket* client = nullptr;  // who waits for the reply

    // Nobody will read the reply: work that takes long asks this now and then, and ends.
    bool isInVain() const { return stop.isSet() || (client && client->hasPeerLeft()); }
};

// Answers the calls to one name below "\api\". It is made for a single request.
class HTTPApi {
public:
    explicit HTTPApi(std::string name) : name_(std::move(name)) {}
    virtual ~HTTPApi() = default;

    // Replies with the JSON of whatever the first of these answers: `xCheck`, then `xGet` or `xPost`.
    virtual void handleRequest(HTTPCall& call);

protected:
    using Reply = std::unique_ptr<JsonSerializable>;
    virtual Reply xCheck() { return nullptr; }  // null: go on
    virtual Reply xGet();                       // an empty envelope
    virtual Reply xPost(const POSTReader& reader);

    const std::string& name() const { return name_; }
    HTTPCall& call() const { return *call_; }  // while a request runs

private:
    const std::string name_;
    HTTPCall* call_ = nullptr;
};

// The envelope of every reply.
struct BaseVM : JsonSerializable {
    std::vector<std::string> errors;  // for the client's eyes: "errorLoginFailed"
    std::string invalidSessionId;     // the one that was sent and is not known
    JsonValue data;

    static std::unique_ptr<BaseVM> ofError(std::string_view error);
    void toJson(JsonValue& out) const override { out = BaseVM(*this).takeJson(); }
    JsonValue takeJson();  // moves the data, which may be a whole log
};

// The reply to a login.
struct SessionVM : BaseVM {
    explicit SessionVM(std::string_view id, std::string_view user = {}, std::string_view emailAddress = {},
                       std::string_view language = {});
};

// What an endpoint answers that may send a file: an envelope, unless the reply has got its file already.
struct FileSent {};
using FileAnswer = std::variant<BaseVM, FileSent>;
void sendAnswer(FileAnswer answer, HTTPResp& reply);

// The function of an API that answers a call, with an envelope or with a file.
template <class Api>
class Endpoint {
public:
    constexpr Endpoint(std::nullptr_t = nullptr) {}
    constexpr Endpoint(BaseVM (*function)(Api&)) : envelope_(function) {}
    constexpr Endpoint(FileAnswer (*function)(Api&)) : file_(function) {}
    explicit operator bool() const { return envelope_ || file_; }
    bool operator==(const Endpoint&) const = default;

    FileAnswer operator()(Api& api) const { return file_ ? file_(api) : envelope_(api); }

private:
    BaseVM (*envelope_)(Api&) = nullptr;
    FileAnswer (*file_)(Api&) = nullptr;
};

// Lists as the front ends know them: an empty one is null.
template <class Items, class ToJson>
JsonValue jsonListOf(const Items& items, ToJson&& toJson) {
    JsonValue list;
    for (const auto& item : items) list.append(toJson(item));
    return list;
}
JsonValue jsonList(const std::vector<std::string>& texts);
JsonValue jsonAddress(const EmailAddress& address);  // "name", "address" and, as in a header, "full"
JsonValue jsonAddressList(const std::vector<EmailAddress>& addresses);

}  // namespace ovx
