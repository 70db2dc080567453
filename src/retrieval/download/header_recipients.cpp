#include "retrieval/download/header_recipients.h"

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "message/mime/address_list.h"
#include "message/mime/mail_header.h"
namespace ovx {
namespace {

// The addresses in the fields of some names, however long the header is: a message's own reader keeps only its first
// fields, and none of a message that it cannot understand.
class AddressFields : public MailHeader {
public:
    struct Field {
        std::string name;  // in lower case
        bool isOpen = true;
        std::vector<EmailAddress> addresses;
    };
    std::vector<Field> fields;

    explicit AddressFields(const ExtensionList& names) {
        for (const std::string& name : names.items()) std::erase(fields.emplace_back().name = toLowerCase(name), ':');
    }

private:
    // Fields of recipients add up. Of others the first counts: each server on the way puts its own on top.
    void handleOtherField(std::string_view text) override {
        const auto colon = text.find(':');
        if (colon == text.npos) return;
        for (Field& field : fields) {
            if (!field.isOpen || !equalsNoCase(trim(text.substr(0, colon)), trim(field.name))) continue;
            parseAddressList(trim(text.substr(colon + 1)), field.addresses);
            field.isOpen = field.name == "to" || field.name == "cc" || field.name == "bcc";
        }
    }
};

}  // namespace

std::optional<AddressesInOrder> collectRecipients(const Email& mail, const POP3RetrAuto& retrieval,
                                                  const Accounts& accounts) {
    AddressesInOrder recipients = retrieval.forAddresses;
    if (!retrieval.useHeaderAddresses) return recipients;
    const bool onlyExistent = retrieval.useOnlyDeliverToExistentUsers;
    AddressFields header(retrieval.checkHeaders);
    if (!header.readFile(mail.getTempFilePath())) return {};
    for (const AddressFields::Field& field : header.fields) {
        for (const EmailAddress& named : field.addresses) {
            EmailAddress address(named.getAddress());
            if (!retrieval.convertHeaderAddress(address) || !address.isValid()) continue;
            if (onlyExistent && !accounts.canTellIfLocal(address)) return {};
            if (!onlyExistent || accounts.isLocalAddress(address)) recipients.add(std::move(address));
        }
    }
    return recipients;
}

}  // namespace ovx
