#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "message/mime/mail_header.h"
namespace ovx {

// The addresses in the fields of some names, where `MailHeaderEnvelope` keeps only the first of many and nothing of a
// message that it cannot understand. Of "Received" the one behind "for" is meant. Read a header with it.
class AddressFields : public MailHeader {
public:
    static constexpr std::size_t mostAddresses = 10240;  // of a name

    struct Field {
        std::string name;
        std::vector<EmailAddress> addresses = {};
        std::vector<std::size_t> lineEnds =
            {};  // for each time that it stands there, how many it and those before name
        bool isOpen = true;
        bool addsUp = false;  // else the first of several counts: each server on the way puts its own on top
    };
    std::vector<Field> fields;  // in the order of the names

    explicit AddressFields(const std::vector<std::string>& names);  // "To" or "to:"; recipients add up

private:
    void handleOtherField(const HeaderField& field) override;
};

}  // namespace ovx
