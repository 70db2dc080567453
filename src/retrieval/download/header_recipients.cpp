#include "retrieval/download/header_recipients.h"

#include "accounts/accounts.h"
#include "message/mime/address_fields.h"
namespace ovx {
namespace {
// Added by servers at the delivery; the one that tells most comes first.
const std::vector<std::string> deliveryFields = {"X-Original-To", "Envelope-To", "Delivered-To"};

std::vector<EmailAddress> findDeliveredTo(const AddressFields& header, const POP3RetrAuto& retrieval) {
    for (std::size_t i = 0; i < deliveryFields.size(); ++i)
        for (const EmailAddress& named : header.fields[i].addresses)
            if (EmailAddress address(named.getAddress()); retrieval.convertHeaderAddress(address) && address.isValid())
                return {address};
    return {};
}
std::vector<EmailAddress> findNamed(const AddressFields& header, const POP3RetrAuto& retrieval) {
    std::vector<EmailAddress> found;
    for (std::size_t i = deliveryFields.size(); i < header.fields.size(); ++i)
        for (const EmailAddress& named : header.fields[i].addresses)
            if (EmailAddress address(named.getAddress()); retrieval.convertHeaderAddress(address) && address.isValid())
                found.push_back(std::move(address));
    return found;
}
}  // namespace

std::optional<AddressesInOrder> collectRecipients(const Email& mail, const POP3RetrAuto& retrieval,
                                                  const Accounts& accounts) {
    AddressesInOrder recipients = retrieval.forAddresses;
    if (!retrieval.useHeaderAddresses) return recipients;
    std::vector<std::string> names = deliveryFields;
    names.insert(names.end(), retrieval.checkHeaders.items().begin(), retrieval.checkHeaders.items().end());
    AddressFields header(names);
    // Above a server's note may stand that of the mailbox from which this one is fetched.
    for (std::size_t i = 0; i < deliveryFields.size(); ++i) header.fields[i].addsUp = true;
    if (!header.readFile(mail.getTempFilePath())) return {};

    std::vector<EmailAddress> named = findDeliveredTo(header, retrieval);
    if (named.empty()) named = findNamed(header, retrieval);
    const bool onlyExistent = retrieval.useOnlyDeliverToExistentUsers;
    for (EmailAddress& address : named) {
        const Reach reach = accounts.reachOf(address);
        if (onlyExistent && reach == Reach::notKnown) return {};
        const bool exists = reach != Reach::nobody && reach != Reach::elsewhere;
        if (!onlyExistent || exists) recipients.add(std::move(address));
    }
    return recipients;
}

}  // namespace ovx
