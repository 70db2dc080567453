#pragma once
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/logs/logging.h"
#include "http/error_keys.h"
#include "http/handed_files.h"
#include "http/http_api.h"
#include "http/session_links.h"
#include "http/shown_forms.h"
#include "message/dkim/dkim_keys.h"
#include "remoteadmin/job_slot.h"
namespace ovx {
class Accounts;
class MailServer;
class MailSystem;
class RAApi;

// What all sessions of the service share. It outlives them.
struct RAContext {
    MailSystem& system;
    const Logging log;
    EndingJobs endingJobs = {};
    DKIMKeys dkimKeys = {};
    std::mutex changingAccounts = {};  // held from the beginning of an edit of the registry to its end
};

// What one administrator's session keeps between its requests.
struct RASessionState {
    RASessionState(RAContext& context, std::string password)
        : adminPassword(std::move(password)), testsSlot(context.endingJobs), toolsSlot(context.endingJobs) {}
    std::string adminPassword;  // the session ends when there is another that it has not set
    HandedFiles files;
    ShownForms shown{33'554'432};  // a mailing list may take two megabytes
    JobSlot testsSlot, toolsSlot;
};

// A path below "\api\" and who answers its two methods. One that has nobody gets the empty envelope.
struct ApiPath {
    std::string_view name;
    Endpoint<RAApi> get = nullptr, post = nullptr;
};

// One request of an administrator who has logged in. An endpoint is a function that gets it and answers the reply:
//
//     BaseVM getUsers(RAApi& api) { return makeResponseOf("users", jsonArray(api.accounts().getUserNames(...))); }
//
// It is entered in api_paths.cpp. The requests of a session run one after the other, those of several side by side.
class RAApi : public HTTPApi {
public:
    RAApi(const ApiPath& path, RAContext& context, RASessionState& session);
    void handleRequest(HTTPCall& call) override;

    // --- The request ---
    std::string_view path() const { return path_.name; }
    std::string query(std::string_view name) const { return request().getQueryParam(name); }  // empty when absent
    const HTTPReq& request() const { return call_->request; }
    POSTReader form() const { return POSTReader(*request().getBody()); }  // of a POST; uploads are in its `body()`
    const SessionLinks& links() const { return *call_->links; }
    // Whoever waits heeds it: the connection is being closed.
    const platform::WakeUp& stopSignal() const { return call_->stop; }

    // --- What it works on ---
    MailSystem& system() const { return context_.system; }
    MailServer& server() const;
    Accounts& accounts() const;
    RAContext& context() const { return context_; }
    RASessionState& session() const { return session_; }
    ShownForms& shown() const { return session_.shown; }
    Logging log() const { return context_.log.forClient(call_->remoteIp).forUser(call_->user.who); }
    // A success or a failure with its catalogue text.
    void logOutcome(std::string_view action, std::string_view details, const Status& outcome) const;

    // Has `write` fill a temporary file, logs how that went, and answers the "filePath" under which this API path
    // serves it once.
    BaseVM handOutFile(std::string_view action, std::string_view error,
                       const std::function<bool(std::string_view file)>& write) const;

    // --- Files in place of an envelope; the endpoint returns what these answer ---
    FileAnswer sendFile(std::string_view file) const;
    FileAnswer sendAsFile(std::string_view content, std::string_view extension) const;
    FileAnswer sendNotFound() const;
    // What the query's "path" names, if `session().files` has it for this API path; all else is not found. Without a
    // "path" it is the empty envelope.
    FileAnswer sendHandedFile() const;

private:
    const ApiPath& path_;
    RAContext& context_;
    RASessionState& session_;
    HTTPCall* call_ = nullptr;
};

inline FileAnswer getHandedFile(RAApi& api) { return api.sendHandedFile(); }  // the GET of a path that hands out files

// What a session makes there goes with it, also under a name that its administrator chose.
bool liesInTempFolder(std::string_view path);

// --- Replies ---
BaseVM makeResponse(JsonValue::Object data);                   // makeResponse({{"name", name}, {"count", 3}})
BaseVM makeResponseWith(JsonValue data);                       // what a field table wrote
BaseVM makeResponseOf(std::string_view key, JsonValue value);  // moves the value, where a list in braces copies it
BaseVM makeErrorResponse(std::string_view error, JsonValue data = {});

// To a test that answers at once. Its error, a key or a text, stands in the data; empty when all is well.
BaseVM makeTestResponse(std::string_view error);

// To whatever was saved, or was not since somebody else edits the accounts.
struct SaveReply {
    bool locked = false, reinitRequired = false;
    std::vector<std::string> warnings = {};
};
BaseVM makeSaveResponse(const SaveReply& reply);

std::string_view errorKeyOf(MessageId code, ErrorKeys keys);  // else "errorSaveFailed"

}  // namespace ovx
