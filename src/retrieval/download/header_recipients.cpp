#include "retrieval/download/header_recipients.h"

#include <algorithm>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/accounts.h"
#include "message/mime/address_fields.h"
#include "message/recipient_traces.h"
namespace ovx {
namespace {
// The mailbox that the third names is his, or the one that all are collected from. Of "Received" the address behind
// "for" is read.
const std::vector<std::string> traceFields = [] {
    std::vector<std::string> names(recipientTraces.begin(), recipientTraces.end());
    names.push_back("Received");
    return names;
}();
enum TraceField : std::size_t { originalTo, envelopeTo, deliveredTo, received };

using Addresses = std::vector<EmailAddress>;

class HeaderRecipients {
public:
    HeaderRecipients(const AddressFields& header, const POP3RetrAuto& retrieval, const Accounts& accounts)
        : retrieval_(retrieval), accounts_(accounts) {
        for (std::size_t i = 0; i < header.fields.size(); ++i) {
            const AddressFields::Field& field = header.fields[i];
            std::size_t begin = 0;
            for (const std::size_t end : field.lineEnds) {
                Addresses line;
                for (; begin < end; ++begin)
                    if (EmailAddress address(field.addresses[begin].getAddress());
                        retrieval.convertHeaderAddress(address) && address.isValid())
                        line.push_back(std::move(address));
                if (line.empty()) continue;
                if (i < traceFields.size())
                    traces_.push_back({TraceField(i), std::move(line)});
                else
                    named_.insert(named_.end(), line.begin(), line.end());
            }
        }
        for (const EmailAddress& address : named_) namedTexts_.insert(address.getAddress());
    }
    bool canBeTold() const {
        const auto canTell = [&](const EmailAddress& address) { return accounts_.reachOf(address) != Reach::notKnown; };
        return std::ranges::all_of(named_, canTell) &&
               std::ranges::all_of(traces_, [&](const Trace& one) { return std::ranges::all_of(one.whom, canTell); });
    }
    const Addresses& find() const {
        const auto firstTrace = [&](const auto& counts) {
            const auto found = std::ranges::find_if(traces_, [&](const Trace& one) {
                return std::ranges::any_of(one.whom, [&](const auto& address) { return counts(one.field, address); });
            });
            return found == traces_.end() ? nullptr : &found->whom;
        };
        if (const auto* whom = firstTrace([&](TraceField field, const EmailAddress& address) {
                return field != received && isMeant(field, address);
            }))
            return *whom;
        if (std::ranges::any_of(named_, [&](const auto& address) { return isKnown(address); })) return named_;
        // A blind copy, or a mailing list's mail.
        if (const auto* whom =
                firstTrace([&](TraceField, const EmailAddress& address) { return isSomebodys(address); }))
            return *whom;
        // Or its mailbox is called like somebody here.
        const auto* rest = firstTrace([&](TraceField field, const EmailAddress& address) {
            return field != received || (named_.empty() && isKnown(address));
        });
        return rest ? *rest : named_;
    }
    bool isHere(const EmailAddress& address) const {
        const Reach reach = accounts_.reachOf(address);
        return reach != Reach::nobody && reach != Reach::elsewhere;
    }

private:
    struct Trace {
        TraceField field;
        Addresses whom;
    };
    bool isMeant(TraceField field, const EmailAddress& address) const {
        if (field == deliveredTo) return isSomebodys(address);
        // Or somebody who is gone: whoever else is named has a copy of his own.
        return isKnown(address) || namedTexts_.contains(address.getAddress());
    }
    bool isSomebodys(const EmailAddress& address) const {
        return isKnown(address) && !accounts_.isCaught(address) && !isCollected(address);
    }
    bool isKnown(const EmailAddress& address) const {
        const Reach reach = accounts_.reachOf(address);
        return reach != Reach::nobody && (reach != Reach::elsewhere || !retrieval_.useOnlyDeliverToExistentUsers);
    }
    // Providers log people in by their address, by what stands before its "@", or with another sign in its place.
    bool isCollected(const EmailAddress& address) const {
        const std::string_view login = retrieval_.connection.user.str();
        const std::string user(address.getLocalPart()), domain(address.getDomain());
        return equalsNoCase(login, user) || (login.size() == user.size() + 1 + domain.size() &&
                                             startsWithNoCase(login, user) && endsWithNoCase(login, domain));
    }

    const POP3RetrAuto& retrieval_;
    const Accounts& accounts_;
    std::vector<Trace> traces_;  // line by line: each server on the way puts its own on top
    Addresses named_;
    std::set<std::string, LessNoCase> namedTexts_;
};
}  // namespace

std::optional<AddressesInOrder> collectRecipients(const Email& mail, const POP3RetrAuto& retrieval,
                                                  const Accounts& accounts) {
    AddressesInOrder recipients = retrieval.forAddresses;
    if (!retrieval.useHeaderAddresses) return recipients;
    std::vector<std::string> names = traceFields;
    names.insert(names.end(), retrieval.checkHeaders.items().begin(), retrieval.checkHeaders.items().end());
    AddressFields header(names);
    for (std::size_t i = 0; i < traceFields.size(); ++i) header.fields[i].addsUp = true;
    if (!header.readFile(mail.getTempFilePath())) return {};

    const HeaderRecipients found(header, retrieval, accounts);
    if (!found.canBeTold()) return {};
    for (const EmailAddress& address : found.find())
        if (!retrieval.useOnlyDeliverToExistentUsers || found.isHere(address)) recipients.add(address);
    return recipients;
}

}  // namespace ovx
