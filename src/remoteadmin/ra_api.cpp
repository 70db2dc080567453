/*
 * Takes one request of a session to the endpoint of its path and builds the replies that endpoints
 * return. handleRequest picks the endpoint by method and keeps the call, through which the
 * accessors and the file methods reach the request and the reply. An endpoint answers with an
 * envelope, or puts a file into the reply itself and returns FileSent. handOutFile takes two
 * requests: it answers a path, which a later GET fetches through sendHandedFile.
 */
#include "remoteadmin/ra_api.h"

#include "core/files/paths.h"
#include "server/mail_system.h"
namespace ovx {

RAApi::RAApi(const ApiPath& path, RAContext& context, RASessionState& session)
    : HTTPApi(std::string(path.name)), path_(path), context_(context), session_(session) {}

void RAApi::handleRequest(HTTPCall& call) {
    const bool isGet = call.request.getMethod() == HTTPMethod::get;
    // Whatever is not a GET counts as a POST, but only with a body, because form() dereferences
    // the body without a check.
    const Endpoint<RAApi> endpoint = isGet ? path_.get : call.request.getBody() ? path_.post : nullptr;
    if (!endpoint) return HTTPApi::handleRequest(call);

    // Must come before the endpoint runs: request(), log() and stopSignal() go through this
    // pointer, which is null until now.
    call_ = &call;
    FileAnswer answer = endpoint(*this);
    shown().putTokenInto(answer);
    sendAnswer(std::move(answer), call.reply);
}

MailServer& RAApi::server() const { return system().server(); }
Accounts& RAApi::accounts() const { return server().getAccounts(); }

void RAApi::logOutcome(std::string_view action, std::string_view details, const Status& outcome) const {
    if (outcome)
        log().logResult(action, details, true);
    else
        log().logError(action, details, outcome);
}

BaseVM RAApi::handOutFile(std::string_view action, std::string_view error,
                          const std::function<bool(std::string_view)>& write) const {
    const auto file = session_.files.create(path(), HandedFiles::Life::once);
    // `write` runs only when there is a file to fill; either failure leads to the same error
    // reply.
    const bool written = file && write(*file);
    log().logResult(action, withCause({}, file.cause()), written);
    if (written) return makeResponseOf("filePath", *file);
    // The file exists but was not filled, so the session must not go on offering it.
    if (file) session_.files.drop(*file);
    return makeErrorResponse(error);
}

FileAnswer RAApi::sendFile(std::string_view file) const {
    call_->reply.setFile(file);
    return FileSent();
}
FileAnswer RAApi::sendAsFile(std::string_view content, std::string_view extension) const {
    // Lives only for this call, so the file has to go into the reply before the return; the
    // session's own files stay untouched.
    HandedFiles own;
    const auto file = own.create(path(), HandedFiles::Life::once, extension);
    // The File object ends with this statement, before send() takes the file by its name.
    const bool written = file && platform::File(*file, platform::File::Open::write).write(content);
    return written && own.send(path(), *file, call_->reply) ? FileSent() : sendNotFound();
}
FileAnswer RAApi::sendNotFound() const {
    call_->reply.setNotFound();
    return FileSent();
}
FileAnswer RAApi::sendHandedFile() const {
    const std::string file = query("path");
    if (file.empty()) return {};
    return session_.files.send(path(), file, call_->reply) ? FileSent() : sendNotFound();
}

bool liesInTempFolder(std::string_view path) {
    // Both sides are resolved first, so that ".." steps do not mislead the comparison. The
    // trailing backslash keeps a sibling out: "temp2\a" begins with "temp" but not with "temp\".
    return platform::realPath(path).starts_with(ensureTrailingBackslash(platform::realPath(httpTempFolder)));
}

// --- Replies ---

// Not through `makeResponseWith`: the optimiser of GCC 12 then warns of members that are never read.
BaseVM makeResponse(JsonValue::Object data) {
    BaseVM reply;
    reply.data = std::move(data);
    return reply;
}
BaseVM makeResponseWith(JsonValue data) {
    BaseVM reply;
    reply.data = std::move(data);
    return reply;
}
BaseVM makeResponseOf(std::string_view key, JsonValue value) {
    BaseVM reply;
    reply.data[key] = std::move(value);
    return reply;
}
BaseVM makeErrorResponse(std::string_view error, JsonValue data) {
    BaseVM reply;
    reply.errors.emplace_back(error);
    reply.data = std::move(data);
    return reply;
}

BaseVM makeTestResponse(std::string_view error) { return makeResponse({{"success", error.empty()}, {"error", error}}); }

BaseVM makeSaveResponse(const SaveReply& reply) {
    return makeResponse(
        {{"locked", reply.locked}, {"reinitRequired", reply.reinitRequired}, {"warnings", jsonList(reply.warnings)}});
}

std::string_view errorKeyOf(MessageId code, ErrorKeys keys) { return errorKeyOf(code, keys, "errorSaveFailed"); }

}  // namespace ovx
