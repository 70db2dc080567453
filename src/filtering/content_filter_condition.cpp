#include "filtering/content_filter_condition.h"

#include <algorithm>
#include <chrono>

#include "accounts/accounts.h"
#include "core/jobs/program_runner.h"
#include "core/text/number_list.h"
#include "net/dns/name_resolution.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::string_view action = "Trigger Condition";
constexpr std::chrono::minutes longestRun{5};

template <class List>
bool anyMatches(const List& texts, const StringCompare& match) {
    return std::ranges::any_of(texts, [&](const std::string& text) { return match.matches(text); });
}

bool testAttachmentNames(const MailReader& reader, const StringCompare& match) {
    for (int part = 0; part < reader.getPartCount(); ++part)
        if (anyMatches(reader.collectPartFileNames(part, PartNames::given), match)) return true;
    return false;
}

bool testCharsets(const MailReader& reader, const StringCompare& match) {
    const auto test = [&](const MailHeader& header) {
        for (const auto* parameters : {&header.getContentTypeParameters(), &header.getDispositionParameters()})
            for (const HeaderParameter& parameter : *parameters)
                if (equalsNoCase(parameter.name, "charset") && match.matches(parameter.value)) return true;
        return false;
    };
    if (test(reader.getEnvelope())) return true;
    for (int part = 0; part < reader.getPartCount(); ++part)
        if (test(reader.getPartHeader(part))) return true;
    return false;
}

std::string inHeaderForm(const std::vector<EmailAddress>& addresses) {
    std::string out;
    for (const EmailAddress& address : addresses) out += (out.empty() ? "" : ", ") + address.formatForHeader();
    return out;
}
// As people read it.
std::string headerValue(const MailReader& reader, std::string_view name) {
    if (equalsNoCase(name, "Date")) return reader.getEnvelope().getDate();
    if (equalsNoCase(name, "Reply-To")) return reader.getReplyToAddress().formatForHeader();
    if (equalsNoCase(name, "Sender")) return reader.getSenderAddress().formatForHeader();
    return inHeaderForm(reader.readRecipients(name));
}
// Of a sender and a subject that stand there twice, mail programs may show any.
bool testHeader(const MailReader& reader, std::string_view name, const StringCompare& match) {
    std::vector<std::string> values;
    if (equalsNoCase(name, "Subject"))
        values = reader.collectSubjects();
    else if (equalsNoCase(name, "From"))
        for (const EmailAddress& from : reader.collectFromAddresses()) values.push_back(from.formatForHeader());
    else
        values.push_back(headerValue(reader, name));
    const auto matches = [&](const std::string& value) { return match.matches(value); };
    return match.type.value == StringCompare::doesNotContain ? std::ranges::all_of(values, matches)
                                                             : std::ranges::any_of(values, matches);
}

bool isBeyond(const ContentFilterConditionSettings& condition, std::uint64_t value, std::uint64_t limit) {
    return condition.sizeLarger ? value > limit : value < limit;
}

}  // namespace

bool isAboutRecipients(const ContentFilterConditionSettings& condition) {
    return condition.type == ConditionType::anySmtpRecipient ||
           (condition.type == ConditionType::accountsExist &&
            condition.accountQueryWho.value != ContentFilterConditionSettings::sender);
}

bool isAboutParts(const ContentFilterConditionSettings& condition) {
    return condition.type == ConditionType::containsAttachments || condition.type == ConditionType::anyAttachmentName ||
           condition.type == ConditionType::anyCharset;
}

std::optional<bool> ContentFilterCondition::test(const ContentFilterConditionSettings& condition, const Email& mail,
                                                 const FilterTagContext& tags) const {
    const MailReader& reader = mail.getReader();
    const StringCompare match = tags.fillTags(mail, condition.match);
    switch (condition.type) {
        case ConditionType::allEmails: return true;
        case ConditionType::smtpSender: return match.matches(mail.getEnvelopeSender().getAddress());
        case ConditionType::anySmtpRecipient: return false;  // it has none
        case ConditionType::accountsExist:
            if (isAboutRecipients(condition))
                return condition.accountQueryWho.value == ContentFilterConditionSettings::allRecipients;
            return exists(mail.getEnvelopeSender(), condition);
        case ConditionType::smtpHostname: return match.matches(mail.getSMTPFromHost());
        case ConditionType::remoteIPAddress: return match.matches(mail.getRemoteIp().toString());
        case ConditionType::reverseDnsLookup: return testReverseName(condition, match, mail);
        case ConditionType::spamFlagSet: return mail.isSpamFlagged();
        case ConditionType::anyCustomEvent: return anyMatches(mail.getCustomEvents(), match);
        case ConditionType::bayesianScore:
            return isBeyond(condition, std::uint64_t(std::max(mail.getBayesianScore(), 0.0F) + 0.5F),
                            condition.sizeValue);
        case ConditionType::containsAttachments: return reader.hasAttachments(PartNames::given, false);
        case ConditionType::anyAttachmentName: return testAttachmentNames(reader, match);
        case ConditionType::anyCharset: return testCharsets(reader, match);
        case ConditionType::headerLine: return testHeader(reader, condition.headerField, match);
        case ConditionType::emailSize:
            return isBeyond(condition, mail.getSizeBytes(), std::uint64_t(condition.sizeValue) * 1024);
        case ConditionType::applicationResult: return testApplication(condition, mail, tags);
        default: return false;
    }
}

std::vector<bool> ContentFilterCondition::testRecipients(const ContentFilterConditionSettings& condition,
                                                         const Email& mail, const FilterTagContext& tags) const {
    const StringCompare match = tags.fillTags(mail, condition.match);
    std::vector<bool> answers;
    for (const EmailAddress& to : mail.getRecipients())
        answers.push_back(condition.type == ConditionType::anySmtpRecipient ? match.matches(to.getAddress())
                                                                            : exists(to, condition));
    return answers;
}
bool ContentFilterCondition::exists(const EmailAddress& address,
                                    const ContentFilterConditionSettings& condition) const {
    return systems_.accounts && systems_.accounts->belongsHere(address) == condition.accountQueryExists;
}

bool ContentFilterCondition::testReverseName(const ContentFilterConditionSettings& condition,
                                             const StringCompare& match, const Email& mail) const {
    const auto name = reverseLookupName(mail.getRemoteIp());
    log_.logResult(action, condition.describe(), name.has_value());
    return name && match.matches(*name);
}

std::optional<bool> ContentFilterCondition::testApplication(const ContentFilterConditionSettings& condition,
                                                            const Email& mail, const FilterTagContext& tags) const {
    const std::string description = condition.describe();
    const auto fail = [&](const Status& error) {
        log_.logError(action, description, error);
        return false;
    };
    if (platform::fileIsAbsent(platform::findAnyCase(condition.application)))
        return fail(MessageId::applicationDoesNotExist);
    ProgramStart program = tags.fillCommand(mail, condition.application, condition.arguments, mail.getTempFilePath());
    program.limit = longestRun;
    program.stop = &stop_;
    const ProgramRun run = runProgram(program);
    switch (run.end) {
        case ProgramRun::End::stopped: return {};
        case ProgramRun::End::notStarted: return fail({MessageId::notEnoughResources, run.describeEnd()});
        case ProgramRun::End::timeout:
        case ProgramRun::End::killed: return fail({MessageId::accessFailed, run.describeEnd()});
        case ProgramRun::End::finished: break;
    }
    log_.logResult(action, description, true);  // it ran, whatever it found
    NumberList wanted;
    return wanted.parse(condition.returnValue) && wanted.contains(std::uint32_t(run.exitCode));
}

// --- Joining ---

namespace {

class Joining {
public:
    Joining(const std::vector<ContentFilterConditionSettingsEx>& conditions, const std::vector<bool>& answers)
        : conditions_(conditions), answers_(answers) {
        for (const auto& entry : conditions)
            brackets_.push_back(std::int64_t(entry.openBracketCount) - entry.closeBracketCount);
    }
    // From the current condition to the bracket that closes the group.
    bool joinGroup() {
        bool any = false, all = joinOperand();
        while (brackets_[at_] >= 0 && ++at_ < conditions_.size()) {
            if (conditions_[at_].condition.isOr) {
                any = any || all;
                all = true;
            }
            all = joinOperand() && all;
        }
        return any || all;
    }

private:
    bool joinOperand() {
        if (brackets_[at_] <= 0) return answers_[at_] != conditions_[at_].condition.negate;
        --brackets_[at_];
        const bool result = joinGroup();
        ++brackets_[at_];  // the bracket that ended it
        return result;
    }

    const std::vector<ContentFilterConditionSettingsEx>& conditions_;
    const std::vector<bool>& answers_;
    std::vector<std::int64_t> brackets_;  // still to open, or to close below zero
    std::size_t at_ = 0;
};

}  // namespace

bool joinConditions(const std::vector<ContentFilterConditionSettingsEx>& conditions, const std::vector<bool>& answers) {
    return Joining(conditions, answers).joinGroup();
}

}  // namespace ovx
