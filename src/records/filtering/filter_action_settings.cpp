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

struct ActionName {
    FilterActionType type;
    std::string_view name;
};
// In the order of their display indexes; those of scanners alone come last.
// clang-format off
constexpr std::array<ActionName, antivirusActionCount> actionTypes{{
    {FilterActionType::redirectTo,                      "Redirect To"},
    {FilterActionType::addRecipients,                   "Add Recipients"},
    {FilterActionType::renameRecipients,                "Rename Recipients"},
    {FilterActionType::removeRecipients,                "Remove Recipients"},
    {FilterActionType::removeAllRecipients,             "Remove All Recipients"},
    {FilterActionType::renameSender,                    "Rename Sender"},
    {FilterActionType::setSpamFlag,                     "Set SPAM Flag"},
    {FilterActionType::removeSpamFlag,                  "Remove SPAM Flag"},
    {FilterActionType::addCustomEvent,                  "Add Custom Event"},
    {FilterActionType::removeCustomEvent,               "Remove Custom Event"},
    {FilterActionType::placeInAccountDirectory,         "Place in Account Directory"},
    {FilterActionType::editHeaderLine,                  "Edit Header Line"},
    {FilterActionType::addSignature,                    "Add Signature"},
    {FilterActionType::stripAttachments,                "Strip Attachments"},
    {FilterActionType::renameAttachments,               "Rename Attachments"},
    {FilterActionType::stripAllAttachments,             "Strip All Attachments"},
    {FilterActionType::sendEmail,                       "Send Email"},
    {FilterActionType::sendEmailToRecipients,           "Send Email to Recipients"},
    {FilterActionType::sendCopyTo,                      "Send Copy To"},
    {FilterActionType::replyToEmail,                    "Reply to Email"},
    {FilterActionType::addTextToFile,                   "Add Text to File"},
    {FilterActionType::copyAllAttachmentsToDirectory,   "Copy All Attachments to Directory"},
    {FilterActionType::executeApplication,              "Execute Application"},
    {FilterActionType::stopFiltering,                   "Stop Filtering"},
    {FilterActionType::deleteEmail,                     "Delete Email"},
    {FilterActionType::convertTextContentToHtml,        "Convert Text Content to HTML"},
    {FilterActionType::copyAllInfectedPartsToDirectory, "Copy All Infected Parts to Directory"},
    {FilterActionType::stripAllInfectedParts,           "Strip All Infected Parts"},
}};
// clang-format on
constexpr std::span contentActionTypes = std::span(actionTypes).first(filterActionCount);

unsigned indexOf(FilterActionType type, std::span<const ActionName> list) {
    return unsigned(std::ranges::find(list, type, &ActionName::type) - list.begin());
}
FilterActionType typeAt(unsigned index, std::span<const ActionName> list) {
    return index < list.size() ? list[index].type : FilterActionType::invalidAction;
}
std::string_view nameAt(unsigned index, std::span<const ActionName> list) {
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

std::string_view getFilterActionName(unsigned displayIndex) { return nameAt(displayIndex, contentActionTypes); }
std::string_view getAntivirusActionName(unsigned displayIndex) { return nameAt(displayIndex, actionTypes); }
FilterActionType filterActionTypeFromDisplayIndex(unsigned displayIndex) {
    return typeAt(displayIndex, contentActionTypes);
}
FilterActionType antivirusActionTypeFromDisplayIndex(unsigned displayIndex) {
    return typeAt(displayIndex, actionTypes);
}

// --- Any action ---

bool FilterActionSettings::isReadable(const SettingsFileIni& section) {
    const bool isExtraHeader =
        section.getUInt("type") == unsigned(FilterActionType::editHeaderLine) && section.getUInt("headertype") == 4u;
    return !isExtraHeader || section.contains("headerxfield");
}

void FilterActionSettings::readValues(const SettingsFileIni& section) {
    if (type == FilterActionType::editHeaderLine) {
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
        type = FilterActionType(unsigned(type) - 100 + unsigned(FilterActionType::stopFiltering));
}

Status FilterActionSettings::validate(MissingFiles missing) const {
    switch (type) {
        case FilterActionType::redirectTo:
        case FilterActionType::addRecipients:
        case FilterActionType::sendCopyTo:
            if (addresses.empty()) return MessageId::noAddresses;
            return checkAddresses(addresses);
        case FilterActionType::renameRecipients:
            if (const Status valid = match.validate(); !valid) return valid;
            if (addresses.empty()) return MessageId::noAddresses;
            return checkAddresses({addresses.front()});
        case FilterActionType::removeRecipients:
        case FilterActionType::stripAttachments:
        case FilterActionType::removeCustomEvent: return match.validate();
        case FilterActionType::addTextToFile:
        case FilterActionType::addSignature: return checkText(!text1.text.empty() && !text2.text.empty());
        case FilterActionType::sendEmail:
        case FilterActionType::replyToEmail:
        case FilterActionType::sendEmailToRecipients: {
            const bool rightCount = type == FilterActionType::sendEmail ? addresses.size() >= 2 : addresses.size() == 1;
            if (!rightCount) return MessageId::incorrectNumberOfAddresses;
            if (const Status valid = checkAddresses(addresses); !valid) return valid;
            return flag ? checkFile(text3.text, missing) : Status();
        }
        case FilterActionType::editHeaderLine:
        case FilterActionType::placeInAccountDirectory:
        case FilterActionType::addCustomEvent: return checkText(!text1.text.empty());
        case FilterActionType::executeApplication: return checkFile(text1.text, missing);
        case FilterActionType::copyAllAttachmentsToDirectory: return checkFolder(text1.text, missing);
        case FilterActionType::renameAttachments:
            if (const Status valid = match.validate(); !valid) return valid;
            return checkText(!text1.text.empty());
        case FilterActionType::renameSender:
            if (text1.text.empty()) return MessageId::invalidString;
            return checkAddresses({EmailAddress(text1.text)});
        default: return {};
    }
}

std::string FilterActionSettings::describe() const {
    const std::string first = addresses.empty() ? inQuotes("") : inQuotes(addresses.front().getAddress());
    const std::string all = listText(addresses), text = inQuotes(text1.text);
    switch (type) {
        case FilterActionType::deleteEmail: return "Delete email.";
        case FilterActionType::redirectTo: return "Redirect to " + all + '.';
        case FilterActionType::addRecipients:
            return (addresses.size() == 1 ? "Add recipient " : "Add recipients ") + all + '.';
        case FilterActionType::renameRecipients: return "Rename recipient to " + first + " if it " + match.describe();
        case FilterActionType::removeRecipients: return "Remove recipient if it " + match.describe();
        case FilterActionType::removeAllRecipients: return "Remove all recipients.";
        case FilterActionType::addTextToFile: return "Add text to file " + text + '.';
        case FilterActionType::sendEmail:
            return "Send email from " + first + " to " +
                   listText(std::span(addresses).subspan(std::min<std::size_t>(addresses.size(), 1))) +
                   " with subject " + text + '.';
        case FilterActionType::replyToEmail: return "Reply from " + first + " with subject " + text + '.';
        case FilterActionType::sendEmailToRecipients:
            return "Send email to recipients from " + first + " with subject " + text + '.';
        case FilterActionType::editHeaderLine: return "Edit " + text + " header line to " + inQuotes(text2.text) + '.';
        case FilterActionType::executeApplication:
            return "Execute application " + text + " with parameters " + inQuotes(text2.text) + '.';
        case FilterActionType::placeInAccountDirectory: return "Place in " + text + " account directory.";
        case FilterActionType::stopFiltering: return "Stop filtering.";
        case FilterActionType::setSpamFlag: return "Set SPAM flag.";
        case FilterActionType::copyAllAttachmentsToDirectory: return "Copy all attachments to directory " + text + '.';
        case FilterActionType::stripAttachments: return "Strip attachment if it " + match.describe();
        case FilterActionType::renameAttachments: return "Rename attachment to " + text + " if it " + match.describe();
        case FilterActionType::stripAllAttachments: return "Strip all attachments.";
        case FilterActionType::sendCopyTo: return "Send copy to " + all + '.';
        case FilterActionType::addCustomEvent: return "Add " + text + " custom event.";
        case FilterActionType::addSignature: return "Add signature.";
        case FilterActionType::removeSpamFlag: return "Remove SPAM flag.";
        case FilterActionType::removeCustomEvent: return "Remove custom event if it " + match.describe();
        case FilterActionType::renameSender: return "Rename sender to " + text + '.';
        case FilterActionType::convertTextContentToHtml: return "Convert Text Content To HTML.";
        default: return "Invalid action.";
    }
}

unsigned FilterActionSettings::displayIndex() const { return indexOf(type, contentActionTypes); }
void FilterActionSettings::setTypeFromDisplayIndex(unsigned index) { type = filterActionTypeFromDisplayIndex(index); }
void FilterActionSettings::applyTypeDefaults() {
    if (type == FilterActionType::editHeaderLine) {
        text1.text = standardHeaderName(StandardHeader::subject);
        text2.text.clear();
    }
    if (type == FilterActionType::stripAttachments || type == FilterActionType::stripAllAttachments) flag = true;
}

// --- A scanner's ---

Status AntivirusFilterActionSettings::validate(MissingFiles missing) const {
    if (type == FilterActionType::copyAllInfectedPartsToDirectory) return checkFolder(text1.text, missing);
    return FilterActionSettings::validate(missing);
}
std::string AntivirusFilterActionSettings::describe() const {
    if (type == FilterActionType::copyAllInfectedPartsToDirectory)
        return "Copy all infected parts to directory " + inQuotes(text1.text) + '.';
    if (type == FilterActionType::stripAllInfectedParts) return "Strip all infected parts.";
    return FilterActionSettings::describe();
}
unsigned AntivirusFilterActionSettings::displayIndex() const { return indexOf(type, actionTypes); }
void AntivirusFilterActionSettings::setTypeFromDisplayIndex(unsigned index) {
    type = antivirusActionTypeFromDisplayIndex(index);
}
void AntivirusFilterActionSettings::applyTypeDefaults() {
    FilterActionSettings::applyTypeDefaults();
    if (type == FilterActionType::stripAllInfectedParts) flag = true;
}

}  // namespace ovx
