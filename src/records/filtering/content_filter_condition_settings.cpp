#include "records/filtering/content_filter_condition_settings.h"

#include <algorithm>
#include <array>

#include "address/standard_headers.h"
#include "platform/files.h"
#include "records/filtering/type_code.h"
namespace ovx {
namespace {

struct ConditionTexts {
    ConditionType type;
    std::string_view name, sentence;
    bool hasMatch;  // the sentence goes on with it
};
// In the order of their display indexes.
// clang-format off
constexpr std::array<ConditionTexts, conditionTypeCount> conditionTypes{{
    {ConditionType::allEmails,           "All Emails",                    "All emails.",               false},
    {ConditionType::smtpSender,          "SMTP Sender Matches",           "SMTP sender ",              true},
    {ConditionType::anySmtpRecipient,    "Any SMTP Recipient Matches",    "Any SMTP recipient ",       true},
    {ConditionType::accountsExist,       "Sender / Recipients Exist",     "",                          false},
    {ConditionType::smtpHostname,        "SMTP Hostname Matches",         "SMTP hostname ",            true},
    {ConditionType::remoteIPAddress,     "Remote IP Address Matches",     "Remote IP address ",        true},
    {ConditionType::reverseDnsLookup,    "Reverse DNS Lookup Matches",    "Reverse DNS lookup ",       true},
    {ConditionType::spamFlagSet,         "SPAM Flag Set",                 "SPAM flag set.",            false},
    {ConditionType::anyCustomEvent,      "Any Custom Event Matches",      "Any custom event ",         true},
    {ConditionType::bayesianScore,       "Bayesian Score",                "Bayesian score is ",        false},
    {ConditionType::containsAttachments, "Contains Attachments",          "Contains attachments.",     false},
    {ConditionType::anyAttachmentName,   "Any Attachment Name Matches",   "Any attachment name ",      true},
    {ConditionType::anyCharset,          "Any Charset Matches",           "Any charset ",              true},
    {ConditionType::headerLine,          "Header Line Matches",           " header line ",             true},
    {ConditionType::anyHeaderLine,       "Any Header Line Matches",       "Any header line ",          true},
    {ConditionType::anyXHeaderLine,      "Any X-Header Line Matches",     "Any x-header line ",        true},
    {ConditionType::anyBodyTextLine,     "Any Body Text Line Matches",    "Any body text line ",       true},
    {ConditionType::anyMessageTextLine,  "Any Message Text Line Matches", "Any message text line ",    true},
    {ConditionType::emailSize,           "Email Size",                    "Email size is ",            false},
    {ConditionType::applicationResult,   "Application Result",            "",                          false},
}};
// clang-format on

const ConditionTexts* find(ConditionType type) {
    const auto found = std::ranges::find(conditionTypes, type, &ConditionTexts::type);
    return found == conditionTypes.end() ? nullptr : &*found;
}

std::string describeAccounts(unsigned who, bool exists) {
    const bool one = who == ContentFilterConditionSettings::sender;
    std::string out = one                                                   ? "Sender "
                      : who == ContentFilterConditionSettings::anyRecipient ? "Any recipients "
                                                                            : "All recipients ";
    if (!exists) out += one ? "does not " : "do not ";
    return out + (one && exists ? "exists locally." : "exist locally.");
}

}  // namespace

void readValue(const SettingsFileIni& file, std::string_view key, ConditionType& value) {
    const auto code = getTypeCode(file, key);
    const bool isOlder = code >= 11u && code <= 19u;
    const bool isKnown = code && (isOlder || find(ConditionType(*code)));
    value = isKnown ? ConditionType(*code) : ConditionType::invalid;
}
void writeValue(SettingsFileIni& file, std::string_view key, ConditionType value, const WriteOptions&) {
    file.setUInt(key, unsigned(value));
}

std::string_view conditionTypeName(unsigned displayIndex) {
    return displayIndex < conditionTypes.size() ? conditionTypes[displayIndex].name : "Invalid Condition";
}
ConditionType conditionTypeFromDisplayIndex(unsigned displayIndex) {
    return displayIndex < conditionTypes.size() ? conditionTypes[displayIndex].type : ConditionType::invalid;
}

void ContentFilterConditionSettings::readValues(const SettingsFileIni&) {
    static constexpr std::array olderHeaders = {
        StandardHeader::date, StandardHeader::to,  StandardHeader::from,   StandardHeader::subject,
        StandardHeader::cc,   StandardHeader::bcc, StandardHeader::sender, StandardHeader::replyTo,
    };
    const unsigned code = unsigned(type);
    if (code == 11) {
        type = ConditionType::anyCustomEvent;
        match = {};
        match.type.value = StringCompare::startsWith;
        match.setText("SPAM-RBL-");
    } else if (code >= 12 && code <= 19) {
        type = ConditionType::headerLine;
        headerField = standardHeaderName(olderHeaders[code - 12]);
    }
}

Status ContentFilterConditionSettings::validate(MissingFiles missing) const {
    switch (type) {
        case ConditionType::invalid: return MessageId::noConditionSet;
        case ConditionType::applicationResult:
            if (application.empty() ||
                (missing == MissingFiles::refused && platform::fileIsAbsent(platform::findAnyCase(application))))
                return MessageId::applicationDoesNotExist;
            return returnValue.empty() ? Status(MessageId::invalidApplicationReturnValue) : Status();
        case ConditionType::headerLine:
            if (headerField.empty()) return MessageId::invalidString;
            return match.validate();
        default: {
            const ConditionTexts* texts = find(type);
            return texts && texts->hasMatch ? match.validate() : Status();
        }
    }
}

std::string ContentFilterConditionSettings::describe() const {
    const ConditionTexts* texts = find(type);
    if (!texts) return "Invalid condition.";
    const std::string sentence(texts->sentence);
    switch (type) {
        case ConditionType::accountsExist: return describeAccounts(accountQueryWho.value, accountQueryExists);
        case ConditionType::emailSize:
            return sentence + (sizeLarger ? "larger than " : "smaller than ") + std::to_string(sizeValue) + " KB.";
        case ConditionType::bayesianScore:
            return sentence + (sizeLarger ? "higher than " : "lower than ") + std::to_string(sizeValue) + "%.";
        case ConditionType::applicationResult:
            return "Application \"" + application + "\" with arguments \"" + arguments + "\" returns \"" + returnValue +
                   "\".";
        case ConditionType::headerLine: return '"' + headerField + '"' + sentence + match.describe();
        default: return texts->hasMatch ? sentence + match.describe() : sentence;
    }
}

unsigned ContentFilterConditionSettings::getDisplayIndex() const {
    return unsigned(std::ranges::find(conditionTypes, type, &ConditionTexts::type) - conditionTypes.begin());
}
void ContentFilterConditionSettings::resetToDisplayIndex(unsigned index) {
    *this = {};
    setTypeFromDisplayIndex(index);
    if (type == ConditionType::headerLine) headerField = standardHeaderName(StandardHeader::subject);
}

Status ContentFilterConditionSettingsEx::assignCondition(const ContentFilterConditionSettings& other) {
    const Status valid = other.validate();
    if (valid) condition = other;
    return valid;
}

}  // namespace ovx
