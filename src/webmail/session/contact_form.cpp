#include "webmail/session/contact_form.h"

#include "core/text/strings.h"
#include "http/shown_forms.h"
namespace ovx {
namespace {

using Card = AddressBookEntry;

template <auto member>
constexpr ContactField textField(std::string_view key, MessageId refusal, std::string_view error,
                                 std::string_view errorInGB = {}) {
    const auto get = [](const Card& card) { return (card.*member).str(); };
    const auto set = [](Card& card, std::string_view text) { card.*member = text; };
    return {key, get, set, refusal, error, errorInGB};
}

std::string getAddress(const Card& card) { return card.getEmailAddress().getAddress(); }
void setAddress(Card& card, std::string_view text) { card.setEmailAddress(EmailAddress(text)); }

// clang-format off
using enum MessageId;
constexpr ContactField fields[] = {
    textField<&Card::commonName>        ("displayName", invalidContactDisplayName, "errorDisplayName"),
    {"emailAddress", getAddress, setAddress,            invalidContactEmailUser,   "errorEmailAddress"},
    textField<&Card::givenName>         ("firstName",   invalidContactFirstName,   "errorFirstName"),
    textField<&Card::surname>           ("surname",     invalidContactSurname,     "errorSurname"),
    textField<&Card::organization>      ("company",     invalidContactCompany,     "errorCompany"),
    textField<&Card::organizationalUnit>("department",  invalidContactDepartment,  "errorDepartment"),
    textField<&Card::street>            ("street",      invalidContactStreet,      "errorStreet"),
    textField<&Card::locality>          ("city",        invalidContactCity,        "errorCity"),
    textField<&Card::state>             ("state",       invalidContactRegion,      "errorState", "errorCounty"),
    textField<&Card::postalCode>        ("postcode",    invalidContactPostalCode,  "errorPostCode", "errorZipCode"),
    textField<&Card::countryCode>       ("country",     invalidContactCountry,     "errorCountry"),
    textField<&Card::telephoneNumber>   ("telephone",   invalidContactTelephone,   "errorTelephone"),
    textField<&Card::description>       ("description", invalidContactDescription, "errorDescription"),
};
// clang-format on

}  // namespace

std::string_view ContactField::errorFor(const AddressBookEntry& card) const {
    return !errorInGB.empty() && card.countryCode.str() == "GB" ? errorInGB : error;
}

std::span<const ContactField> contactFields() { return fields; }

const ContactField* findContactField(std::string_view key) {
    for (const ContactField& field : fields)
        if (equalsNoCase(field.key, key)) return &field;
    return nullptr;
}

JsonValue::Object contactToJson(const AddressBookEntry& card) {
    JsonValue::Object json;
    for (const ContactField& field : fields) json.emplace(field.key, field.get(card));
    return json;
}

void readContactFields(const POSTReader& posted, AddressBookEntry& card) {
    for (const ContactField& field : fields)
        if (ShownForms::isToldBy(posted, field.key)) field.set(card, posted.getField(field.key));
}

std::string_view contactErrorKey(MessageId refusal, const AddressBookEntry& card, std::string_view otherwise) {
    if (refusal == invalidContactEmailDomain || refusal == invalidAddressBookEmail) refusal = invalidContactEmailUser;
    for (const ContactField& field : fields)
        if (field.refusal == refusal) return field.errorFor(card);
    return otherwise;
}

}  // namespace ovx
