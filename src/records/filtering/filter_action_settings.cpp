#include "records/filtering/filter_action_settings.h"

#include <algorithm>
#include <array>
#include <span>

#include "address/failure_tags.h"
#include "address/standard_headers.h"
#include "platform/files.h"
#include "records/filtering/type_code.h"
namespace ovx {
namespace {

using Type = FilterActionType;

struct TypeName {
    Type type;
    std::string_view name;
};
// In the order of their display indexes; those of scanners alone come last.
// clang-format off
constexpr std::array<TypeName, antivirusActionCount> types{{
    {Type::redirectTo,                      "Redirect To"},
    {Type::addRecipients,                   "Add Recipients"},
    {Type::renameRecipients,                "Rename Recipients"},
    {Type::removeRecipients,                "Remove Recipients"},
    {Type::removeAllRecipients,             "Remove All Recipients"},
    {Type::renameSender,                    "Rename Sender"},
    {Type::setSpamFlag,                     "Set SPAM Flag"},
    {Type::removeSpamFlag,                  "Remove SPAM Flag"},
    {Type::addCustomEvent,                  "Add Custom Event"},
    {Type::removeCustomEvent,               "Remove Custom Event"},
    {Type::placeInAccountDirectory,         "Place in Account Directory"},
    {Type::editHeaderLine,                  "Edit Header Line"},
    {Type::addSignature,                    "Add Signature"},
    {Type::stripAttachments,                "Strip Attachments"},
    {Type::renameAttachments,               "Rename Attachments"},
    {Type::stripAllAttachments,             "Strip All Attachments"},
    {Type::sendEmail,                       "Send Email"},
    {Type::sendEmailToRecipients,           "Send Email to Recipients"},
    {Type::sendCopyTo,                      "Send Copy To"},
    {Type::replyToEmail,                    "Reply to Email"},
    {Type::addTextToFile,                   "Add Text to File"},
    {Type::copyAllAttachmentsToDirectory,   "Copy All Attachments to Directory"},
    {Type::executeApplication,              "Execute Application"},
    {Type::stopFiltering,                   "Stop Filtering"},
    {Type::deleteEmail,                     "Delete Email"},
    {Type::convertTextContentToHtml,        "Convert Text Content to HTML"},
    {Type::copyAllInfectedPartsToDirectory, "Copy All Infected Parts to Directory"},
    {Type::stripAllInfectedParts,           "Strip All Infected Parts"},
}};
// clang-format on
constexpr std::span contentTypes = std::span(types).first(filterActionCount);

unsigned indexOf(Type type, std::span<const TypeName> list) {
    return unsigned(std::ranges::find(list, type, &TypeName::type) - list.begin());
}
Type typeAt(unsigned index, std::span<const TypeName> list) {
    return index < list.size() ? list[index].type : Type::invalidAction;
}
std::string_view nameAt(unsigned index, std::span<const TypeName> list) {
    return index < list.size() ? list[index].name : "Invalid Action";
}

std::string inQuotes(std::string_view text) { return '"' + std::string(text) + '"'; }
std::string listText(std::span<const EmailAddress> addresses) {
    std::string out;
    for (std::size_t i = 0; i < addresses.size(); ++i) {
        if (i > 0) out += i + 1 == addresses.size() ? " and " : ", ";
        out += inQuotes(addresses[i].getAddress());
    }
    return out;
}

Status checkAddresses(const std::vector<EmailAddress>& addresses) {
    const auto isValid = [](const EmailAddress& address) { return isAddressOrAddressTag(address.getAddress()); };
    return std::ranges::all_of(addresses, isValid) ? Status() : Status(MessageId::invalidAddress);
}
Status checkFile(const std::string& path, MissingFiles missing) {
    const bool isThere = missing == MissingFiles::accepted || !platform::fileIsAbsent(platform::findAnyCase(path));
    return !path.empty() && isThere ? Status() : Status(MessageId::fileDoesNotExist);
}
Status checkFolder(const std::string& path, MissingFiles missing) {
    const bool isThere = missing == MissingFiles::accepted || !platform::folderIsAbsent(platform::findAnyCase(path));
    return !path.empty() && isThere ? Status() : Status(MessageId::directoryDoesNotExist);
}
Status checkText(bool isGiven) { return isGiven ? Status() : Status(MessageId::invalidString); }

}  // namespace

void readValue(const SettingsFileIni& file, std::string_view key, FilterActionType& value) {
    value = FilterActionType(getTypeCode(file, key).value_or(unsigned(FilterActionType::invalidAction)));
}
void writeValue(SettingsFileIni& file, std::string_view key, FilterActionType value, const WriteOptions&) {
    file.setUInt(key, unsigned(value));
}

std::string_view getFilterActionName(unsigned displayIndex) { return nameAt(displayIndex, contentTypes); }
std::string_view getAntivirusActionName(unsigned displayIndex) { return nameAt(displayIndex, types); }
FilterActionType filterActionTypeFromDisplayIndex(unsigned displayIndex) { return typeAt(displayIndex, contentTypes); }
FilterActionType antivirusActionTypeFromDisplayIndex(unsigned displayIndex) { return typeAt(displayIndex, types); }

// --- Any action ---

bool FilterActionSettings::isReadable(const SettingsFileIni& section) {
    const bool isExtraHeader =
        section.getUInt("type") == unsigned(Type::editHeaderLine) && section.getUInt("headertype") == 4u;
    return !isExtraHeader || section.contains("headerxfield");
}

void FilterActionSettings::readValues(const SettingsFileIni& section) {
    if (type == Type::editHeaderLine) {
        if (const auto header = section.getUInt("headertype")) {
            static constexpr std::array headers = {StandardHeader::to, StandardHeader::from, StandardHeader::replyTo,
                                                   StandardHeader::subject};
            if (*header < headers.size()) text1.text = standardHeaderName(headers[*header]);
            if (*header == 4) text1.text = "X-" + std::string(section.getValue("headerxfield").value_or(""));
        }
        if (const auto text = section.getValue("headertext")) text2.text = *text;
    }
    // Six types once had these codes.
    if (unsigned(type) >= 100 && unsigned(type) <= 105)
        type = Type(unsigned(type) - 100 + unsigned(Type::stopFiltering));
}

Status FilterActionSettings::validate(MissingFiles missing) const {
    switch (type) {
        case Type::redirectTo:
        case Type::addRecipients:
        case Type::sendCopyTo:
            if (addresses.empty()) return MessageId::noAddresses;
            return checkAddresses(addresses);
        case Type::renameRecipients:
            if (const Status valid = match.validate(); !valid) return valid;
            if (addresses.empty()) return MessageId::noAddresses;
            return checkAddresses({addresses.front()});
        case Type::removeRecipients:
        case Type::stripAttachments:
        case Type::removeCustomEvent: return match.validate();
        case Type::addTextToFile:
        case Type::addSignature: return checkText(!text1.text.empty() && !text2.text.empty());
        case Type::sendEmail:
        case Type::replyToEmail:
        case Type::sendEmailToRecipients: {
            const bool rightCount = type == Type::sendEmail ? addresses.size() >= 2 : addresses.size() == 1;
            if (!rightCount) return MessageId::incorrectNumberOfAddresses;
            if (const Status valid = checkAddresses(addresses); !valid) return valid;
            return flag ? checkFile(text3.text, missing) : Status();
        }
        case Type::editHeaderLine:
        case Type::placeInAccountDirectory:
        case Type::addCustomEvent: return checkText(!text1.text.empty());
        case Type::executeApplication: return checkFile(text1.text, missing);
        case Type::copyAllAttachmentsToDirectory: return checkFolder(text1.text, missing);
        case Type::renameAttachments:
            if (const Status valid = match.validate(); !valid) return valid;
            return checkText(!text1.text.empty());
        case Type::renameSender:
            if (text1.text.empty()) return MessageId::invalidString;
            return checkAddresses({EmailAddress(text1.text)});
        default: return {};
    }
}

std::string FilterActionSettings::describe() const {
    const std::string first = addresses.empty() ? inQuotes("") : inQuotes(addresses.front().getAddress());
    const std::string all = listText(addresses), text = inQuotes(text1.text);
    switch (type) {
        case Type::deleteEmail: return "Delete email.";
        case Type::redirectTo: return "Redirect to " + all + '.';
        case Type::addRecipients: return (addresses.size() == 1 ? "Add recipient " : "Add recipients ") + all + '.';
        case Type::renameRecipients: return "Rename recipient to " + first + " if it " + match.describe();
        case Type::removeRecipients: return "Remove recipient if it " + match.describe();
        case Type::removeAllRecipients: return "Remove all recipients.";
        case Type::addTextToFile: return "Add text to file " + text + '.';
        case Type::sendEmail:
            return "Send email from " + first + " to " +
                   listText(std::span(addresses).subspan(std::min<std::size_t>(addresses.size(), 1))) +
                   " with subject " + text + '.';
        case Type::replyToEmail: return "Reply from " + first + " with subject " + text + '.';
        case Type::sendEmailToRecipients:
            return "Send email to recipients from " + first + " with subject " + text + '.';
        case Type::editHeaderLine: return "Edit " + text + " header line to " + inQuotes(text2.text) + '.';
        case Type::executeApplication:
            return "Execute application " + text + " with parameters " + inQuotes(text2.text) + '.';
        case Type::placeInAccountDirectory: return "Place in " + text + " account directory.";
        case Type::stopFiltering: return "Stop filtering.";
        case Type::setSpamFlag: return "Set SPAM flag.";
        case Type::copyAllAttachmentsToDirectory: return "Copy all attachments to directory " + text + '.';
        case Type::stripAttachments: return "Strip attachment if it " + match.describe();
        case Type::renameAttachments: return "Rename attachment to " + text + " if it " + match.describe();
        case Type::stripAllAttachments: return "Strip all attachments.";
        case Type::sendCopyTo: return "Send copy to " + all + '.';
        case Type::addCustomEvent: return "Add " + text + " custom event.";
        case Type::addSignature: return "Add signature.";
        case Type::removeSpamFlag: return "Remove SPAM flag.";
        case Type::removeCustomEvent: return "Remove custom event if it " + match.describe();
        case Type::renameSender: return "Rename sender to " + text + '.';
        case Type::convertTextContentToHtml: return "Convert Text Content To HTML.";
        default: return "Invalid action.";
    }
}

unsigned FilterActionSettings::displayIndex() const { return indexOf(type, contentTypes); }
void FilterActionSettings::setTypeFromDisplayIndex(unsigned index) { type = filterActionTypeFromDisplayIndex(index); }
void FilterActionSettings::applyTypeDefaults() {
    if (type == Type::editHeaderLine) {
        text1.text = standardHeaderName(StandardHeader::subject);
        text2.text.clear();
    }
    if (type == Type::stripAttachments || type == Type::stripAllAttachments) flag = true;
}

// --- A scanner's ---

Status AntivirusFilterActionSettings::validate(MissingFiles missing) const {
    if (type == Type::copyAllInfectedPartsToDirectory) return checkFolder(text1.text, missing);
    return FilterActionSettings::validate(missing);
}
std::string AntivirusFilterActionSettings::describe() const {
    if (type == Type::copyAllInfectedPartsToDirectory)
        return "Copy all infected parts to directory " + inQuotes(text1.text) + '.';
    if (type == Type::stripAllInfectedParts) return "Strip all infected parts.";
    return FilterActionSettings::describe();
}
unsigned AntivirusFilterActionSettings::displayIndex() const { return indexOf(type, types); }
void AntivirusFilterActionSettings::setTypeFromDisplayIndex(unsigned index) {
    type = antivirusActionTypeFromDisplayIndex(index);
}
void AntivirusFilterActionSettings::applyTypeDefaults() {
    FilterActionSettings::applyTypeDefaults();
    if (type == Type::stripAllInfectedParts) flag = true;
}

}  // namespace ovx
