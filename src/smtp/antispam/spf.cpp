/*
 * Judges a client by the policy of a domain, by recursion. check() resets the state and enters
 * checkHost(), which fetches the record and tries its terms in order; an include or a redirection
 * enters checkHost() again with another domain. The count of lookups, the end time and the mark
 * for a lookup left out are shared by all levels, so the limits hold for the check as a whole.
 * Lookups pass mayAsk() first, and a failed one becomes a temporary error instead of a term that
 * does not match.
 */
#include "smtp/antispam/spf.h"

#include <algorithm>

#include "core/text/hex.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "smtp/antispam/spf_record.h"
namespace ovx {
namespace {
using Mechanism = SPFTerm::Mechanism;
using Outcome = DNSAnswer::Outcome;

// RFC 7208 4.6.4. Names without any record are not limited: old entries are in many an honest policy.
constexpr unsigned mostLookups = 10;   // terms that ask name servers, in all records of a check
constexpr std::size_t mostHosts = 10;  // of one term
constexpr std::chrono::seconds longestAnswer(10);

// The start ends in a blank, so a text that begins with "v=spf10" is no policy.
bool isPolicy(std::string_view text) { return startsWithNoCase(text, SPFRecord::start); }

// A name that no question can hold has no records, now and later.
bool canBeAsked(std::string_view name) {
    // DNS has room for 63 bytes in a label.
    const auto isTooLong = [](const std::string& label) { return label.size() > 63; };
    return !name.starts_with('.') && !name.ends_with('.') && name.find("..") == name.npos &&
           std::ranges::none_of(splitString(name, '.'), isTooLong);
}

// Of IPv6 each half of a byte is a label.
std::string inLabels(const IPAddress& address) {
    if (address.isIPv4()) return address.toString();
    std::string labels;
    for (std::size_t i = 0; i < 16; ++i)
        for (const char digit : byteToHex(address.getByte(i)))
            labels.append(labels.empty() ? "" : ".") += lowerAscii(digit);
    return labels;
}

}  // namespace

// The resolver and the stop signal are not copied and must outlive this object. The list of
// servers is its own, because ask() changes the order.
SPF::SPF(DNSResolver& resolver, bool useGivenServers, const ExtensionList& dnsServers, std::string_view receivingHost,
         const platform::WakeUp* stop)
    : resolver_(resolver),
      servers_(useGivenServers ? dnsServers.items() : resolver.getDetectedNameServers()),
      receivingHost_(receivingHost),
      stop_(stop) {}

SPFResult SPF::check(const IPAddress& client, std::string_view heloName, const EmailAddress& sender) {
    client_ = client;
    heloName_ = heloName;
    sender_ = sender.empty() ? EmailAddress("postmaster@" + std::string(heloName)) : sender;
    domain_ = sender.empty() ? heloName : sender.getDomain();
    clientName_.reset();
    reason_.clear();
    explanation_.clear();
    lookups_ = openIncludes_ = 0;
    end_ = platform::steadyNow() + longestCheck;
    isCutShort_ = false;
    return hasDomain(sender) ? checkHost(domain_) : SPFResult::none;
}

// Many a server calls itself by a name that only its own network knows, and its bounces are honest.
bool SPF::hasDomain(const EmailAddress& sender) {
    if (domain_.empty() || domain_.starts_with('[')) return false;
    // Only a greeting name is let off here. The domain of a real sender goes on to checkHost()
    // even when it is malformed or does not exist, and fails there.
    return !sender.empty() ||
           (isValidMailDomain(domain_) && ask(&DNSResolver::queryTXT, domain_).outcome != Outcome::noSuchName);
}

// RFC 7208 4.3 has "none" for a domain that cannot exist. Here it fails: nobody could answer such a sender.
SPFResult SPF::checkHost(const std::string& domain) {
    if (!isValidMailDomain(domain)) return fail("Malformed domain found.");
    const DNSAnswer answer = ask(&DNSResolver::queryTXT, domain);
    if (answer.outcome == Outcome::noSuchName) return fail("Domain does not exist.");
    if (answer.outcome == Outcome::failed) return SPFResult::tempError;
    const auto policy = std::ranges::find_if(answer.texts, isPolicy);
    if (policy == answer.texts.end()) return SPFResult::none;
    // With two policies nobody can tell which one holds, so neither is used.
    if (std::any_of(policy + 1, answer.texts.end(), isPolicy)) return SPFResult::permError;
    const auto record = SPFRecord::parse(*policy);
    return record ? evaluate(*record, domain) : SPFResult::permError;
}

SPFResult SPF::evaluate(const SPFRecord& record, const std::string& domain) {
    for (const SPFTerm& term : record.terms) {
        const auto result = evaluate(term, domain);
        // A term may have found nothing just because its lookup was left out. Going on would let a
        // closing "-all" refuse a client that nobody has really looked for.
        if (!result && isCutShort_) return SPFResult::tempError;
        if (!result) continue;
        if (*result == SPFResult::fail) {
            // This comes before explain(), since fail() empties the explanation.
            fail("Not Permitted.");
            explain(record, domain);
        }
        return *result;
    }
    // Where the other domain has no policy this one has none either, in place of an error (RFC 7208 6.1).
    if (!record.redirect) return SPFResult::neutral;
    // A redirection counts as a lookup too. That also ends circles: a record that redirects to
    // itself gets a permanent error at the eleventh round.
    return ++lookups_ > mostLookups ? SPFResult::permError : checkHost(expand(*record.redirect, domain, Use::domain));
}

std::optional<SPFResult> SPF::evaluate(const SPFTerm& term, const std::string& domain) {
    // Nothing tells the caller to try the next term.
    const auto matched = [&](bool matches) { return matches ? std::optional(term.outcome) : std::nullopt; };
    const auto isClientIn = [&](int prefix) {
        IPAddress net;
        return net.parse(term.value) && client_.isInSubnet(net, prefix);
    };
    switch (term.mechanism) {
        // These three need no name server and return before the count goes up.
        case Mechanism::all: return term.outcome;
        case Mechanism::ip4: return matched(isClientIn(term.ip4Prefix));
        case Mechanism::ip6: return matched(isClientIn(term.ip6Prefix));
        default: break;
    }
    // Ten such terms are allowed, those of included records among them; the eleventh ends the
    // check with a permanent error.
    if (++lookups_ > mostLookups) return SPFResult::permError;
    const std::string target = expand(term.value, domain, Use::domain);
    if (term.mechanism == Mechanism::include) {
        // A counter and not a flag, because an included policy can include others. explain() stays
        // silent until it is back at zero.
        ++openIncludes_;
        const SPFResult other = checkHost(target);
        --openIncludes_;
        // The other policy's result is not taken over: only its pass makes the term match, and
        // then this term's own sign decides. So "-include:example.org" refuses a client that
        // example.org lets pass, and a fail over there just leads on to the next term.
        if (other == SPFResult::tempError) return other;
        if (other == SPFResult::none || other == SPFResult::permError) return SPFResult::permError;
        return matched(other == SPFResult::pass);
    }
    // A bare "a", "mx" or "ptr" means the domain whose record this is.
    const std::string& host = target.empty() ? domain : target;
    if (term.mechanism == Mechanism::ptr) return matched(isNamedUnder(host));
    const Found found = term.mechanism == Mechanism::a    ? findClient(host, term.ip4Prefix, term.ip6Prefix)
                        : term.mechanism == Mechanism::mx ? findClientAsMX(host, term)
                                                          : findAnyAddress(target);
    if (found == Found::unknown) return SPFResult::tempError;
    return found == Found::tooMany ? SPFResult::permError : matched(found == Found::yes);
}

SPFResult SPF::fail(std::string_view reason) {
    reason_ = reason;
    explanation_.clear();
    return SPFResult::fail;
}

// What an included policy would say is not this domain's word (RFC 7208 6.2).
void SPF::explain(const SPFRecord& record, const std::string& domain) {
    if (openIncludes_ > 0 || !record.exp) return;
    const std::string place = expand(*record.exp, domain, Use::domain);
    if (place.empty()) return;
    const DNSAnswer answer = ask(&DNSResolver::queryTXT, place);
    // Several texts leave open which is meant, so none is used. Control characters go last, so
    // that those from macro values, such as a sender's name, become blanks as well.
    if (answer.texts.size() == 1)
        explanation_ = controlCharactersToBlanks(expand(answer.texts.front(), domain, Use::explanation));
}

// Without prefixes from a term the whole address must be equal, as clientName() needs it. With
// "a:example.org/24" any client in the same /24 as an address of that host matches.
SPF::Found SPF::findClient(const std::string& host, int ip4Prefix, int ip6Prefix) {
    const bool isIPv4 = client_.isIPv4();  // addresses of the other kind cannot match
    const auto addresses = lookUp(isIPv4 ? IPLookupMode::ip4 : IPLookupMode::ip6, host);
    if (!addresses) return Found::unknown;
    const auto isClient = [&](const IPAddress& a) { return client_.isInSubnet(a, isIPv4 ? ip4Prefix : ip6Prefix); };
    return std::ranges::any_of(*addresses, isClient) ? Found::yes : Found::no;
}
SPF::Found SPF::findClientAsMX(const std::string& domain, const SPFTerm& term) {
    if (!canBeAsked(domain)) return Found::no;
    const DNSAnswer answer = ask(&DNSResolver::queryMX, domain);
    if (answer.outcome == Outcome::failed) return Found::unknown;
    // Of more than ten hosts the first ten are still tried, and a match among them counts. Only
    // without one does the excess become an error.
    Found all = answer.records.size() > mostHosts ? Found::tooMany : Found::no;
    for (std::size_t i = 0; i < std::min(answer.records.size(), mostHosts); ++i) {
        const Found one = findClient(answer.records[i].text, term.ip4Prefix, term.ip6Prefix);
        if (one == Found::yes) return one;
        // The host that could not be looked up may have been the client, so this outweighs both
        // "no" and "too many", but the remaining hosts can still bring a match.
        if (one == Found::unknown) all = one;
    }
    return all;
}
SPF::Found SPF::findAnyAddress(const std::string& host) {
    const auto addresses = lookUp(IPLookupMode::ip4, host);  // whatever the client has
    return !addresses ? Found::unknown : addresses->empty() ? Found::no : Found::yes;
}
bool SPF::isNamedUnder(const std::string& domain) {
    const std::string& name = clientName();
    // The dots in front make whole labels count: "mail.example.org" and "example.org" itself are
    // under "example.org", "badexample.org" is not.
    return !name.empty() && endsWithNoCase("." + name, "." + domain);
}

std::string SPF::expand(std::string_view text, const std::string& domain, Use use) {
    std::string expanded = expandSPFMacros(text, [&](char macro) { return valueOf(macro, domain, use); });
    if (use == Use::domain && expanded.ends_with('.')) expanded.pop_back();
    return expanded;
}

std::optional<std::string> SPF::valueOf(char macro, const std::string& domain, Use use) {
    switch (macro) {
        case 's': return sender_.getAddress();
        case 'l': return std::string(sender_.getLocalPart());
        case 'o': return std::string(sender_.getDomain());
        case 'd': return domain;
        case 'h': return heloName_;
        case 'i': return inLabels(client_);
        // This is the one macro that may need lookups, so the name is fetched when a policy first
        // uses it.
        case 'p': return clientName().empty() ? "unknown" : clientName();
        case 'v': return client_.isIPv4() ? "in-addr" : "ip6";
        default: break;
    }
    // The letters below have a meaning in explanations only. In a domain the macro stays
    // unreplaced.
    if (use == Use::domain) return std::nullopt;
    switch (macro) {
        case 'c': return toLowerCase(client_.toString());
        case 'r': return isValidMailDomain(receivingHost_) ? receivingHost_ : "unknown";
        case 't': return uintToString(std::uint32_t(platform::now() / 1'000'000'000));
        default: return std::nullopt;
    }
}

// --- Lookups

bool SPF::mayAsk() {
    // Once set, this holds until the next check(), so that no later lookup starts and evaluate()
    // can tell that something was left out.
    if ((stop_ && stop_->isSet()) || platform::steadyNow() >= end_) isCutShort_ = true;
    return !isCutShort_;
}

// The first server that finds something decides. When none does, "no such name" weighs more than other answers.
DNSAnswer SPF::ask(Query query, std::string_view name) {
    DNSAnswer last;
    // The loop runs over a copy because its body reorders the list.
    for (const std::string& server : std::vector(servers_)) {
        if (!mayAsk()) break;
        DNSAnswer answer = (resolver_.*query)(name, server, {.stop = stop_, .limit = longestAnswer});
        if (answer) return answer;
        if (answer.outcome == Outcome::failed) {
            // A server that failed goes to the end, so that later questions need not wait for it
            // first: after A fails, "A, B" becomes "B, A".
            std::erase(servers_, server);
            servers_.push_back(server);
        }
        // A failure gives way to whatever comes next, and "no such name" is not replaced by a
        // later failure or empty answer.
        if (answer.outcome == Outcome::noSuchName || last.outcome == Outcome::failed) last = std::move(answer);
    }
    return last;
}

std::optional<std::vector<IPAddress>> SPF::lookUp(IPLookupMode mode, const std::string& host) {
    // An empty list and not a failure: a name that is missing, or an address in place of a name,
    // makes the term not match, where nothing would mean a temporary error.
    if (host.empty() || IPAddress().parse(host)) return std::vector<IPAddress>();
    if (!mayAsk()) return std::nullopt;
    // The dot keeps the system from trying the name below the machine's own domain too, where anything may exist.
    return tryToResolveName(mode, host.ends_with('.') ? host : host + '.');
}

// Anybody can give his address any name: only one that leads back to it counts (RFC 7208 5.5).
const std::string& SPF::clientName() {
    if (!clientName_) {
        // An empty result is kept too, so "ptr" and "%{p}" together cost one reverse lookup per
        // check. If it was left out for lack of time, mayAsk() has noted that.
        const std::string name = mayAsk() ? reverseLookupName(client_).value_or("") : "";
        clientName_ = findClient(name) == Found::yes ? name : "";
    }
    return *clientName_;
}

}  // namespace ovx
