#include <algorithm>
#include <map>
#include <queue>

#include "records/retrieval/pop3_retr_settings.h"
#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey retrievalErrors[] = {
    {MessageId::noHostAddress,               "errorPop3RetrNoHost"},
    {MessageId::invalidPort,                 "errorPop3RetrInvalidPort"},
    {MessageId::deleteAfterDaysIsZero,       "errorPop3RetrDeleteAfterDaysInvalid"},
    {MessageId::deleteIfExceedsCountIsZero,  "errorPop3RetrDeleteAfterCountInvalid"},
    {MessageId::noAddressHeaders,            "errorPop3RetrNoCheckHeaders"},
    {MessageId::noDeliveryInformation,       "errorPop3RetrNoDeliverySet"},
    {MessageId::pop3RetrAlreadyExists,       "errorPop3RetrAlreadyExists"},
    {MessageId::pop3RetrMaxQueueSizeIsZero,  "errorPop3RetrMaxQueueSizeTooShort"},
    {MessageId::pollingTooFrequent,          "errorPop3RetrPollPeriodTooShort"},
    {MessageId::maxMailsPerConnectionTooLow, "errorPop3RetrMaxMailsPerConnectionTooShort"},
    {MessageId::pop3RetrMaxHopCountTooLow,   "errorPop3RetrMaxHopCountTooShort"},
};
// clang-format on

// clang-format off
void connectionFields(Fields& field, POP3RetrConnection& c) {
    remoteLoginFields(field, c);
    field("enabled",              c.enabled);
    field("destinationFolder",    c.destinationFolder);
    field("useLeaveCopyOnServer", c.useLeaveCopyOnServer);
    field("useDeleteAfterDays",   c.useDeleteAfterDays);
    field("deleteAfterDays",      c.deleteAfterDays);
    field("useDeleteAfterCount",  c.useDeleteAfterCount);
    field("deleteAfterCount",     c.deleteAfterCount);
}
// clang-format on

void headerDomainFields(Fields& field, POP3RetrAuto::HeaderDomain& d) {
    field("domain", d.domain);
    field("useConvertDomain", d.useConvertDomain);
    field("convertDomain", d.convertDomain);
}

void retrievalFields(Fields& field, POP3RetrAuto& r) {
    field.nested("connection", r.connection, connectionFields);
    field.shown("originalHost", [&] { return r.connection.host.str(); });
    field.shown("originalUser", [&] { return r.connection.user.str(); });

    std::vector<EmailAddress> addresses(r.forAddresses.begin(), r.forAddresses.end());
    field.texts("addresses", addresses);
    r.setForAddresses(addresses);
    field("useHeaderAddresses", r.useHeaderAddresses);
    field("checkHeaders", r.checkHeaders);
    field("useOnlyDeliverToExistentUsers", r.useOnlyDeliverToExistentUsers);
    field.records("domains", r.domains, headerDomainFields, [&](const JsonValue& element) {
        // One that is refused is dropped.
        (void)r.addHeaderDomain(recordFromJson<POP3RetrAuto::HeaderDomain>(element, headerDomainFields));
        return Status();
    });
}

// Tells which stored retrieval a posted one was: among those of one host and user, the n-th is the n-th.
class Predecessors {
public:
    explicit Predecessors(const std::vector<POP3RetrAuto>& stored) {
        for (const POP3RetrAuto& retrieval : stored) {
            unclaimed_[{retrieval.connection.host, retrieval.connection.user}].push(pairs_.size());
            pairs_.push_back({retrieval.connection, {}});
        }
    }

    POP3RetrAuto read(const JsonValue& element) {
        auto& places = unclaimed_[{element.get("originalHost").asText(), element.get("originalUser").asText()}];
        Pair* pair = places.empty() ? nullptr : &pairs_[places.front()];
        if (pair) places.pop();

        POP3RetrAuto retrieval;
        if (pair) retrieval.connection.password = pair->stored.password;
        (void)fieldsFromJson(element, retrieval, retrievalFields);
        if (pair) pair->posted = retrieval.connection;
        return retrieval;
    }

    // A download history stays with its remote account for as long as any retrieval names that. Otherwise it follows
    // the retrieval to its new login data, unless those have a history of their own.
    void recordChanges(const std::vector<POP3RetrAuto>& now, POP3RetrChangeLog& changes) const {
        for (const auto& [stored, posted] : pairs_) {
            if (contains(now, stored, &POP3RetrAuto::connection)) continue;
            if (posted && !contains(pairs_, *posted, &Pair::stored))
                changes.recordChanged(stored, *posted);
            else
                changes.recordRemoved(stored);
        }
    }

private:
    struct Pair {
        POP3RetrConnection stored;
        std::optional<POP3RetrConnection> posted;
    };
    template <class Item>
    static bool contains(const std::vector<Item>& items, const POP3RetrConnection& account,
                         POP3RetrConnection Item::*member) {
        return std::ranges::any_of(items, [&](const Item& item) { return account.isSameRemoteAccount(item.*member); });
    }

    std::vector<Pair> pairs_;
    std::map<std::pair<std::string, std::string>, std::queue<std::size_t>> unclaimed_;
};

void retrievals(Fields& field, std::string_view key, POP3RetrSettings& s, POP3RetrChangeLog& changes) {
    Predecessors predecessors(s.retrievals);
    field.records(key, s.retrievals, retrievalFields,
                  [&](const JsonValue& element) { return s.addRetrieval(predecessors.read(element), changes); });
    if (field.isPosted(key)) predecessors.recordChanges(s.retrievals, changes);
}

}  // namespace

// clang-format off
void remoteLoginFields(Fields& field, POP3RetrConnection& c) {
    field("host",              c.host);
    field("port",              c.port);
    field("user",              c.user);
    field.password("password", c.password);
    field("useSSL",            c.useSSL);
    field("requireSSL",        c.requireSSL);
}

void retrievalsFields(Fields& field, POP3RetrSettings& s, POP3RetrChangeLog& changes) {
    field("isEnabled",                         s.enabled);
    field("maxOutboundConnections",            s.maxConnections);
    field("maxQueueSize",                      s.maxQueueSize);
    field("maxUserRetrievalsPerDay",           s.maxTriggersPerDay);
    field("maxUserRetrievalsPerIpPerDay",      s.maxTriggersPerDayPerIP);
    field("maxHopCount",                       s.maxHopCount);
    field("sendHopCountFailureMsg",            s.sendHopCountFailure);
    field("maxEmailsPerConnectionEnabled",     s.useMaxMailsPerConnection);
    field("maxEmailsPerConnection",            s.maxMailsPerConnection);
    field("reconnectImmediatelyIfMaxReached",  s.ifMaxMailsReachedReconnect);
    field("useConvertBareLFs",                 s.useConvertBareLFs);
    field("addReceivedHeaderLine",             s.insertReceivedLine);
    field("insertForTextInReceivedHeaderLine", s.insertForFieldInReceivedLine);
    field("useSpamWhiteListForAutos",          s.useSpamWhiteListForAutos);
    field("useSpamWhiteListForUsers",          s.useSpamWhiteListForUsers);
    field("useSpamBlackListForAutos",          s.useSpamBlackListForAutos);
    field("useSpamBlackListForUsers",          s.useSpamBlackListForUsers);
    field("useSendSpamBlackListFailure",       s.useSendSpamBlackListFailure);
    field("useSpamDkimForAutos",               s.useDkimForAutos);
    field("useSpamDkimForUsers",               s.useDkimForUsers);
    field("useSendSpamDkimFailure",            s.useSendDkimFailure);
    field("useSpamBayesianForAutos",           s.useBayesForAutos);
    field("useSpamBayesianForUsers",           s.useBayesForUsers);
    field("useSendSpamBayesianFailure",        s.useSendBayesFailure);
    field("pollFreqMins",                      s.pollFrequencyMins);
    retrievals(field, "autos", s, changes);
}
// clang-format on

BaseVM getPOP3Retrievals(RAApi& api) {
    POP3RetrChangeLog unused;
    BaseVM reply =
        showSettings<POP3RetrSettings>(api, [&](Fields& field, auto& s) { retrievalsFields(field, s, unused); });
    reply.data["account-domains"] = jsonList(api.accounts().getDomainNames());
    return reply;
}

BaseVM postPOP3Retrievals(RAApi& api) {
    MailServer& server = api.server();
    const Status saved = changeSettings<POP3RetrSettings>(api, [&](POP3RetrSettings& settings) {
        POP3RetrChangeLog changes;
        const Status read =
            fieldsFromForm(api.form(), settings, [&](Fields& field, auto& s) { retrievalsFields(field, s, changes); });
        return read ? server.updatePOP3RetrSettings(settings, changes) : read;
    });
    BaseVM reply = answerSave(api, "Update POP3Retr Settings", saved, retrievalErrors);
    if (saved && server.hasPOP3RetrSettingsWarning(*server.getSettings<POP3RetrSettings>()))
        reply.data["warnings"].append("warningPop3RetrBayesNotAvailable");
    return reply;
}

}  // namespace ovx
