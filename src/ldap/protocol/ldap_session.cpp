#include "ldap/protocol/ldap_session.h"

#include <algorithm>

#include "core/text/strings.h"
#include "ldap/directory/ldap_search.h"
#include "platform/clock.h"
namespace ovx {
namespace {

constexpr std::size_t longestRequest = 102400;
constexpr std::string_view noticeAction = "Extended Response", protocolError = "Protocol error.";

const LDAPDatabaseSettings* databaseFor(const LDAPSettings& settings, std::string_view bindName) {
    const LDAPDatabaseSettings* database = settings.findDatabase(bindName);
    if (!database && settings.useDefault) database = settings.findDatabase(settings.defaultDatabase);
    return database && database->enabled ? database : nullptr;
}

std::string_view textOfRefusal(LDAPResult result) {
    if (result == LDAPResult::invalidCredentials) return "Invalid credentials provided.";
    return result == LDAPResult::authMethodNotSupported ? "Authentication method not supported." : protocolError;
}

struct Match {
    int ways;  // in which it fits the filter
    std::uint32_t place;
};
// Those that fit in the most ways come first, and else the file's order holds: mail programs look for "pat jones" in
// every kind of name, and one of them is also that of all other Pats.
std::vector<Match> chooseBest(std::vector<Match> matches, std::size_t most) {
    std::ranges::stable_sort(matches, std::greater(), &Match::ways);
    if (matches.size() > most) matches.resize(most);
    return matches;
}

}  // namespace

struct LDAPSession::Operation {
    int tag, responseTag;
    std::string_view action;
    void (LDAPSession::*handle)(const Request&);
};
// clang-format off
const LDAPSession::Operation LDAPSession::operations[] = {
    { 0,  1, "Bind Request",     &LDAPSession::handleBind},
    { 2,  0, "Unbind Request",   &LDAPSession::handleUnbind},
    { 3,  5, "Search Request",   &LDAPSession::handleSearch},
    { 6,  7, "Modify Request",   &LDAPSession::sendRefusal},
    { 8,  9, "Add Request",      &LDAPSession::sendRefusal},
    {10, 11, "Delete Request",   &LDAPSession::sendRefusal},
    {12, 13, "ModifyDN Request", &LDAPSession::sendRefusal},
    {14, 15, "Compare Request",  &LDAPSession::sendRefusal},
    {16,  0, "Abandon Request",  &LDAPSession::ignore},  // what it means was answered before it is read
    {23,  0, "Extended Request", &LDAPSession::handleExtended},
};
// clang-format on

LDAPSession::LDAPSession(LDAPConnection& connection, Logging log)
    : connection_(connection),
      log_(std::move(log)),
      replies_([&connection](std::string_view bytes) { return connection.send(bytes); }) {}

void LDAPSession::refuseClient() { disconnect(LDAPResult::unwillingToPerform, noticeAction, "Server unavailable."); }

void LDAPSession::handleBytes(std::string_view bytes) {
    if (received_.size() + bytes.size() > longestRequest)
        return disconnect(LDAPResult::protocolError, noticeAction, protocolError);
    received_ += bytes;
    std::string_view rest = received_;
    for (BerElement message; !connection_.isEnding();) {
        const BerParsed parsed = takeBerElement(rest, message);
        if (parsed == BerParsed::incomplete) break;
        if (parsed == BerParsed::malformed) return disconnect(LDAPResult::protocolError, noticeAction, protocolError);
        dispatchRequest(message);
        if (!replies_.isHeard()) connection_.close();
    }
    received_.erase(0, received_.size() - rest.size());
}

void LDAPSession::dispatchRequest(const BerElement& message) {
    const std::vector<BerElement>& parts = message.children;  // a third holds controls, which are ignored
    if (message.isSequence() && (parts.size() == 2 || parts.size() == 3) && parts[0].isInteger() &&
        parts[1].tagClass == BerElement::Class::application)
        for (const Operation& operation : operations)
            if (operation.tag == parts[1].tag)
                return (this->*operation.handle)({parts[0].value, parts[1], operation.responseTag, operation.action});
    disconnect(LDAPResult::protocolError, noticeAction, protocolError);
}

void LDAPSession::handleBind(const Request& request) {
    bound_.reset();
    const std::vector<BerElement>& parts = request.operation.children;
    if (parts.size() != 3) return sendRefusal(request);
    const int version = parts[0].readInteger().value_or(0);
    const auto name = parts[1].readOctetString();
    if (version < 1 || version > 127 || !name) return sendRefusal(request);

    const auto settings = connection_.ldapSettings();
    const LDAPDatabaseSettings* database = databaseFor(*settings, *name);
    const LDAPResult result = database ? checkPassword(parts[2], *database) : LDAPResult::invalidCredentials;
    if (result != LDAPResult::success)
        return answer(request, result, std::string("user=").append(*name).append(": ").append(textOfRefusal(result)));
    bound_ = *database;
    answer(request, result, "user=" + database->name);
}

LDAPResult LDAPSession::checkPassword(const BerElement& authentication, const LDAPDatabaseSettings& database) {
    constexpr int simple = 0, sasl = 3;
    if (!database.usePass) return LDAPResult::success;
    if (authentication.tagClass == BerElement::Class::context && authentication.tag == sasl)
        return LDAPResult::authMethodNotSupported;
    if (!authentication.isContextPrimitive() || authentication.tag != simple) return LDAPResult::protocolError;
    return connection_.isRightPassword(database, authentication.value) ? LDAPResult::success
                                                                       : LDAPResult::invalidCredentials;
}

void LDAPSession::handleUnbind(const Request& request) {
    if (request.operation.constructed || !request.operation.value.empty()) return;
    bound_.reset();
    connection_.close();
    log_.logResult(request.action, {}, true);
}

void LDAPSession::handleSearch(const Request& request) {
    if (!bound_) return answer(request, LDAPResult::protocolError, std::string(protocolError) + ": Not logged in.");
    const auto search = LDAPSearchRequest::read(request.operation);
    if (!search) return sendRefusal(request);
    if (!search->asksForRootEntry()) return searchDirectory(request, *search);

    const directory::Record empty{};
    LDAPEntry root(bound_->name);
    root.show(empty);
    replies_.sendEntry(request.id, root, search->attributes, search->typesOnly);
    answer(request, LDAPResult::success, "Root Entry Search.");
}

void LDAPSession::searchDirectory(const Request& request, const LDAPSearchRequest& search) {
    const auto fail = [&](platform::Cause cause) {
        answer(request, LDAPResult::operationsError, withCause("Internal server error.", cause));
    };
    LDAPSearch reader;
    const directory::Fields fields = search.filter.fields().set(directory::userId).set(directory::domainComponent);
    if (const auto opened = reader.open(bound_->filePath, fields); !opened) return fail(opened.cause());

    LDAPEntry entry(bound_->name);
    const auto end = platform::steadyNow() + search.timeLimit;
    std::int64_t scanned = 0, sent = 0;
    const auto send = [&] {
        entry.show(reader.record());
        replies_.sendEntry(request.id, entry, search.attributes, search.typesOnly);
        ++sent;
    };
    // Without its result: the client must not take what it has for all there is.
    const auto isGone = [&] { return connection_.isEnding() || !replies_.isHeard(); };
    std::vector<Match> matches;  // for a client that takes only so many
    while (reader.next()) {
        entry.show(reader.record());
        const bool isInPlace = !search.isBaseObject || equalsNoCase(entry.entryDN(), search.base);
        if (const int ways = isInPlace ? search.filter.countWays(entry) : 0; ways > 0) {
            if (search.sizeLimit != 0)
                matches.push_back({ways, reader.place()});
            else if (reader.loadRecord())
                send();
            else
                break;
        }
        ++scanned;
        if (isGone()) return connection_.close();
        if (search.timeLimit.count() != 0 && platform::steadyNow() >= end) break;
    }
    for (const Match& match : chooseBest(std::move(matches), std::size_t(search.sizeLimit))) {
        if (reader.failure() || !reader.loadRecordAt(match.place)) break;
        send();
        if (isGone()) return connection_.close();
    }
    if (reader.failure()) return fail(reader.failure());
    // Also when a limit has ended it. RFC 4511 4.5.1.4 has a code for that, which programs would show as an error.
    answer(request, LDAPResult::success,
           intToString(sent) + " of " + intToString(scanned) + " records matched and sent.");
}

// Not just refused (RFC 4511 4.12): many clients that cannot have StartTLS send their password all the same.
void LDAPSession::handleExtended(const Request& request) {
    disconnect(LDAPResult::protocolError, request.action, protocolError);
}

void LDAPSession::sendRefusal(const Request& request) { answer(request, LDAPResult::protocolError, protocolError); }

void LDAPSession::answer(const Request& request, LDAPResult result, std::string_view details) {
    replies_.sendResult(request.id, request.responseTag, result);
    log_.logResult(request.action, details, result == LDAPResult::success);
}

void LDAPSession::disconnect(LDAPResult result, std::string_view action, std::string_view details) {
    replies_.sendNoticeOfDisconnection(result);
    connection_.close();
    log_.logResult(action, details, false);
}

}  // namespace ovx
