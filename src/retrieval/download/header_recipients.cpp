#include "retrieval/download/header_recipients.h"

#include "accounts/accounts.h"
#include "message/mime/address_fields.h"
namespace ovx {

std::optional<AddressesInOrder> collectRecipients(const Email& mail, const POP3RetrAuto& retrieval,
                                                  const Accounts& accounts) {
    AddressesInOrder recipients = retrieval.forAddresses;
    if (!retrieval.useHeaderAddresses) return recipients;
    const bool onlyExistent = retrieval.useOnlyDeliverToExistentUsers;
    AddressFields header(retrieval.checkHeaders.items());
    if (!header.readFile(mail.getTempFilePath())) return {};
    for (const AddressFields::Field& field : header.fields) {
        for (const EmailAddress& named : field.addresses) {
            EmailAddress address(named.getAddress());
            if (!retrieval.convertHeaderAddress(address) || !address.isValid()) continue;
            if (onlyExistent && !accounts.canTellIfLocal(address)) return {};
            const Reach reach = accounts.reachOf(address);
            const bool exists = reach == Reach::here || reach == Reach::notNow || accounts.isLocalAddress(address);
            if (!onlyExistent || exists) recipients.add(std::move(address));
        }
    }
    return recipients;
}

}  // namespace ovx
