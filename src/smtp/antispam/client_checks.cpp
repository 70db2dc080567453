#include "smtp/antispam/client_checks.h"

#include "accounts/accounts.h"
#include "net/dns/dns_resolver.h"
#include "service/connection_monitoring.h"
#include "smtp/antispam/black_list_queries.h"
namespace ovx {

bool ClientChecks::isBlocked() const {
    return context.memory.hostNames.isBlocked(context.remote, context.local) ||
           context.memory.blackLists.isBlocked(context.remote, context.local);
}

void ClientChecks::delayGreeting() const {
    if (context.settings.useSpam && !isWhite()) context.delay(context.settings.transactionDelaySecsConnect);
}

void ClientChecks::countRefusedRecipient() const {
    if (context.settings.useSpam && context.settings.useTarpitting && !isColleague())
        context.memory.tarpitting.recordFailure(context.remote);
}

void ClientChecks::meetDomain(std::string_view domain) {
    if (isColleague_ == false || !context.systems.accounts->domainExists(domain)) return;
    const ClientWaiting waiting;
    const bool isNews = !isColleague_;
    bool isKnown = false;
    isColleague_ = findServers(domain, &isKnown).include(context.remote);
    mayBeColleague_ = !isKnown;
    if (isNews && isColleague()) context.logWhite("It is another server of " + std::string(domain) + ".");
}
bool ClientChecks::standsBesideUs(std::string_view domain) const {
    const ClientWaiting waiting;
    return findServers(domain).standBeside(context.remote);
}
MailExchangers ClientChecks::findServers(std::string_view domain, bool* isKnown) const {
    const SPAMSettings& spam = context.settings;
    DNSResolver& dns = context.systems.dns;
    const DNSOptions options{.stop = &context.stop, .limit = std::chrono::seconds(5)};
    DNSAnswer answer;
    if (!spam.useDNS) answer = dns.queryMXAnyServer(domain, options);
    for (const std::string& server : spam.dns.items())
        if (spam.useDNS && !answer) answer = dns.queryMX(domain, server, options);
    if (isKnown) *isKnown = answer.outcome != DNSAnswer::Outcome::failed;
    return {context.systems, std::move(answer.records), {.stop = &context.stop}};
}

// --- Lists of the administrator

void ClientChecks::checkAddress() {
    const SPAMSettings& spam = context.settings;
    if (!spam.useSpam) return;
    const auto isOn = [&](const IPGate& list, GatePurpose purpose) {
        return list.matchesIP(context.systems.dns, context.remote, context.local, purpose);
    };
    address_.isWhite = spam.useSpamWhiteList && isOn(spam.spamWhiteList, GatePurpose::allows);
    address_.isBlack = !address_.isWhite && spam.useSpamBlackList && isOn(spam.spamBlackList, GatePurpose::blocks);
    if (address_.isWhite) context.logWhite("IP is white listed.");
    if (address_.isBlack) context.logSpam("IP is black listed.");
}

bool ClientChecks::admitsHost(const Email& mail, std::string_view host) {
    const SPAMSettings& spam = context.settings;
    host_ = host;
    name_ = findName(host);
    if (!context.applyTo(mail) || isWhite()) return true;
    if (spam.useHost && spam.hostNames.matchesAny(host)) {
        context.memory.hostNames.recordFailure(context.remote);
        return false;
    }
    context.delay(spam.transactionDelaySecsHELO);
    return true;
}

ClientChecks::Listed ClientChecks::findName(std::string_view host) const {
    const SPAMSettings& spam = context.settings;
    if (!spam.useSpam || address_.isWhite) return {};
    if (spam.useSpamWhiteList && spam.spamWhiteList.matchesHostName(host)) {
        context.logWhite("Host is white listed.");
        return {.isWhite = true};
    }
    if (spam.useSpamBlackList && spam.spamBlackList.matchesHostName(host)) {
        context.logSpam("Host is black listed.");
        return {.isBlack = true};
    }
    return {};
}

// --- What others say of its address

bool ClientChecks::checkSpamTrap(const EmailAddress& sender, const EmailAddress& recipient) {
    if (isColleague()) return false;
    if (isInSpamTrap_) return true;
    SPAMTrapFilter& trap = context.memory.stores.spamTrap;
    if (trap.isTrapped(context.remote)) {
        isInSpamTrap_ = true;
        context.logSpam("SPAM detected by SPAM Trap.");
    } else if (!sender.empty() && context.settings.spamTrapAddresses.matchesAny(recipient.getAddress())) {
        trap.addIP(context.remote);
        isInSpamTrap_ = true;
        context.logSpam("New IP and SPAM detected by SPAM Trap.");
    }
    return isInSpamTrap_;
}

const std::vector<const SPAMRBL*>& ClientChecks::getBlackListings() {
    static const std::vector<const SPAMRBL*> none;
    if (isColleague()) return none;
    if (!blackListings_) blackListings_ = askBlackLists();
    return *blackListings_;
}

std::vector<const SPAMRBL*> ClientChecks::askBlackLists() const {
    const SPAMSettings& spam = context.settings;
    if (!spam.useSpamRBL || context.remote == context.local) return {};
    const ClientWaiting waiting;
    BlackListQueries queries(context.systems.pool, spam.spamRBLs, context.remote);
    std::vector<const SPAMRBL*> listings;
    bool isRefused = false;
    for (std::size_t i = 0; i < spam.spamRBLs.size(); ++i) {
        const SPAMRBL& list = spam.spamRBLs[i];
        if (!list.enabled) continue;
        const auto answer = queries.get(i, context.stop);
        if (answer.isListed) {
            listings.push_back(&list);
            context.logSpam("SPAM detected by RBL '" + list.name + "'.");
            isRefused = isRefused || list.refuseEmails;
        }
        if (answer.time > std::chrono::seconds(10))
            context.log.logResult(
                "RBL Check Delayed",
                "Querying of RBL '" + list.name + "' caused an excessive delay, please check settings.", false);
        if (isRefused && listings.size() >= spam.spamRBLTriggerCount) return listings;  // more would change nothing
    }
    if (listings.size() < spam.spamRBLTriggerCount) listings.clear();
    return listings;
}

}  // namespace ovx
