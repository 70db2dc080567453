#include "filtering/filter_action.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "core/catalogue/message_store.h"
#include "core/files/paths.h"
#include "core/jobs/program_runner.h"
#include "core/time/mail_dates.h"
#include "message/compose/mail_converter.h"
#include "message/email_troubles.h"
#include "message/server_mails.h"
#include "platform/files.h"
#include "platform/random.h"
namespace ovx {
namespace {

using Type = FilterActionType;

constexpr std::size_t mostRecipients = 64;

std::string fourDigits() { return std::to_string(platform::randomBelow(10000)); }

// Its end says what kind of file it is.
std::string pathIn(std::string_view folder, const std::string& prefix, std::string_view name) {
    constexpr std::size_t longestName = 250;
    const std::size_t room = longestName - std::min(longestName, prefix.size());
    name.remove_prefix(name.size() - std::min(name.size(), room));
    while (!name.empty() && (name.front() & 0xC0) == 0x80) name.remove_prefix(1);  // the rest of a character
    return ensureTrailingBackslash(platform::findAnyCase(folder)) + prefix + std::string(name);
}

}  // namespace

FilterAction::Then FilterAction::run(EmailPtr& mail, std::vector<EmailPtr>& newMails) const {
    if (settings_.type == Type::stopFiltering) return Then::stopFiltering;
    if (!mail) return Then::goOn;
    switch (settings_.type) {
        case Type::sendEmail:
        case Type::sendEmailToRecipients:
        case Type::replyToEmail: writeMail(*mail, newMails); break;
        case Type::sendCopyTo: sendCopy(*mail, newMails); break;
        case Type::addTextToFile: log_.logResult(logAction, settings_.describe(), addTextToFile(*mail)); break;
        case Type::executeApplication:
            log_.logResult(logAction, settings_.describe(),
                           startDetached(tags_.fillCommand(*mail, settings_.text1.text, settings_.text2.text)));
            break;
        default: logPerformed(settings_.describe(), perform(mail));
    }
    return Then::goOn;
}

void FilterAction::logPerformed(std::string_view description, bool done) const {
    if (done) return logOutcome(description, true);
    const bool copies = settings_.type == Type::copyAllAttachmentsToDirectory ||
                        settings_.type == Type::copyAllInfectedPartsToDirectory;
    logOutcome(withCause(description,
                         copies ? whyUnwritable(platform::findAnyCase(settings_.text1.text)) : whyNoEmailIsMade()),
               false);
}

bool FilterAction::perform(EmailPtr& mail) const {
    switch (settings_.type) {
        case Type::deleteEmail: mail.reset(); return true;
        case Type::redirectTo: return redirect(*mail);
        case Type::addRecipients: return addRecipients(inPlaceOf({}, filledAddresses(*mail)), *mail);
        case Type::renameRecipients:
        case Type::removeRecipients: return removeRecipients(*mail);
        case Type::removeAllRecipients: clearAllRecipients(*mail); return true;
        case Type::renameSender: return renameSender(*mail);
        case Type::placeInAccountDirectory: mail->setDeliveryFolder(settings_.text1.text); return true;
        case Type::setSpamFlag: mail->setSpamFlag(true); return true;
        case Type::removeSpamFlag: mail->setSpamFlag(false); return true;
        case Type::addCustomEvent: mail->addCustomEvent(fill(*mail, settings_.text1)); return true;
        case Type::removeCustomEvent: return removeCustomEvents(*mail);
        case Type::copyAllAttachmentsToDirectory: return copyAttachments(*mail);
        default: return changeHeaderOrParts(mail);
    }
}

// --- The message written anew ---

bool FilterAction::changeHeaderOrParts(EmailPtr& mail) const {
    MailConverter converter;
    switch (settings_.type) {
        case Type::editHeaderLine: converter.addHeaderEdit(settings_.text1.text, fill(*mail, settings_.text2)); break;
        case Type::addSignature:
            converter.setSignature(fill(*mail, settings_.text1), fill(*mail, settings_.text2));
            break;
        case Type::stripAttachments:
            converter.addStripCondition(tags_.fillTags(*mail, settings_.match));
            leaveNotice(converter);
            break;
        case Type::stripAllAttachments:
            converter.setStripAllAttachments(true);
            leaveNotice(converter);
            break;
        case Type::renameAttachments:
            converter.addRenameRule(tags_.fillTags(*mail, settings_.match), fill(*mail, settings_.text1));
            break;
        case Type::convertTextContentToHtml:
            if (mail->getReader().hasHtmlPart() || !mail->getReader().hasTextPart()) return true;
            converter.setAddHtmlBody(true);
            break;
        default: return false;  // an action that nobody knows
    }
    const bool done = rewrite(mail, converter);
    if (settings_.type == Type::convertTextContentToHtml) logOutcome("Convert To HTML", done);
    return done;
}
bool FilterAction::rewrite(EmailPtr& mail, const MailConverter& converter) const {
    return converter.convertAndReplace(mail, tags_.administrator());
}
void FilterAction::leaveNotice(MailConverter& converter) const {
    converter.setStripNotice(settings_.flag, systems_.messages.getText(MessageId::strippedAttachment),
                             systems_.messages.getText(MessageId::strippedBody));
}

// --- The envelope ---

void FilterAction::clearAllRecipients(Email& mail) {
    EmailEnvelope envelope = mail.getEnvelope();
    envelope.recipients.clear();
    envelope.recipientDomains.clear();
    envelope.recipientGroups.clear();
    mail.setEnvelope(std::move(envelope));
}
std::vector<EmailAddress> FilterAction::filledAddresses(const Email& mail, std::size_t first) const {
    const auto mayBeWrittenTo = [&](const EmailAddress& address, const EmailAddress& setting) {
        const bool isSetting = address.getAddress() == setting.getAddress();
        return isSetting || address.isSameAddress(tags_.administrator()) || maySenderBeTold(mail) ||
               (address.isSameAddress(mail.getEnvelopeSender()) && mayAnswerSender(mail));
    };
    std::vector<EmailAddress> filled;
    for (std::size_t i = first; i < settings_.addresses.size(); ++i) {
        EmailAddress one = tags_.fillAddressTags(mail, settings_.addresses[i]);
        if (one.isValid() && mayBeWrittenTo(one, settings_.addresses[i])) filled.push_back(std::move(one));
    }
    return filled;
}
bool FilterAction::mayAnswerSender(const Email& mail) const {
    return maySenderBeTold(mail) || systems_.automaticAnswers.claim("filters", mail);
}
// A tag can stand for nobody. Then the message stays with those who have it, or it would get to nobody at all.
bool FilterAction::redirect(Email& mail) const {
    const std::vector<Recipient> recipients = inPlaceOf(mail.getRecipients(), filledAddresses(mail));
    if (recipients.empty()) return false;
    clearAllRecipients(mail);
    return addRecipients(recipients, mail);
}
std::vector<Recipient> FilterAction::inPlaceOf(const std::vector<Recipient>& former,
                                               const std::vector<EmailAddress>& next) const {
    Recipient facts;
    facts.concernsSender = former.empty();
    for (const Recipient& one : former) {
        const bool isLocal = systems_.accounts && systems_.accounts->belongsHere(one);
        isLocal ? facts.sentOnBy.add(one.getAddress()) : void(facts.concernsSender = true);
    }
    std::vector<Recipient> all(next.begin(), next.end());
    for (Recipient& one : all) {
        one.sentOnBy = facts.sentOnBy;
        one.concernsSender = facts.concernsSender;
    }
    return all;
}
bool FilterAction::addRecipients(const std::vector<Recipient>& recipients, Email& mail) const {
    for (const Recipient& recipient : recipients) {
        if (mail.addRecipient(recipient, mostRecipients, true)) continue;
        logOutcome("No recipients are added beyond " + std::to_string(mostRecipients) + ".", false);
        return false;
    }
    return recipients.size() == settings_.addresses.size();
}
// Those that match; somebody else may take their place.
bool FilterAction::removeRecipients(Email& mail) const {
    std::vector<EmailAddress> newOne;
    if (settings_.type == Type::renameRecipients) {
        newOne = filledAddresses(mail);
        if (newOne.empty()) return false;
        newOne.resize(1);
    }
    const StringCompare match = tags_.fillTags(mail, settings_.match);
    EmailEnvelope envelope = mail.getEnvelope();
    const auto removed = std::ranges::stable_partition(
        envelope.recipients, [&](const EmailAddress& to) { return !match.matchesAddress(to); });
    if (removed.empty()) return true;
    const std::vector<Recipient> former(removed.begin(), removed.end());
    envelope.recipients.erase(removed.begin(), removed.end());
    mail.setEnvelope(std::move(envelope));
    return std::ranges::all_of(inPlaceOf(former, newOne),
                               [&](const Recipient& to) { return mail.addRecipient(to, noLimit, true); });
}
bool FilterAction::renameSender(Email& mail) const {
    const EmailAddress sender(fill(mail, settings_.text1));
    if (!sender.empty() && !sender.isValid()) return false;
    mail.setEnvelopeSender(sender);
    return true;
}
bool FilterAction::removeCustomEvents(Email& mail) const {
    const StringCompare match = tags_.fillTags(mail, settings_.match);
    const std::vector<std::string> events = mail.getCustomEvents();
    for (const std::string& event : events)
        if (match.matches(event)) mail.removeCustomEvent(event);
    return true;
}

// --- Files ---

// Several messages may write to it at once: each text goes to the end in one piece.
platform::Done FilterAction::addTextToFile(const Email& mail) const {
    platform::File file(platform::findAnyCase(settings_.text1.text), platform::File::Open::append);
    return file.write(fill(mail, settings_.text2));
}

bool FilterAction::copyAttachments(const Email& mail) const {
    const MailReader& reader = mail.getReader();
    std::string id(truncateString(sanitizeRelativePath(reader.getEnvelope().getMessageId()), 60));
    removeInvalidChars(id, {.extra = ".-_@"});
    if (reader.getEnvelope().getMessageId().empty()) id = fourDigits();
    bool done = true;
    for (int part = 0; part < reader.getPartCount(); ++part) {
        const auto name = reader.getPartFileName(part, PartNames::given);
        if (!name) continue;
        const std::string prefix = currentTimeStamp() + "_" + id + "_" + reader.getPartId(part) + "_";
        done = reader.writePartContentToFile(part, pathIn(settings_.text1.text, prefix, *name)) && done;
    }
    return done;
}

// --- Infected parts ---

bool AntivirusFilterAction::performOnInfectedParts(EmailPtr& mail, const std::vector<int>& infectedParts) const {
    bool done = false;
    if (scannerSettings_.type == Type::copyAllInfectedPartsToDirectory) {
        done = copyInfectedParts(*mail, infectedParts);
    } else {
        MailConverter converter;
        for (const int part : infectedParts) converter.addStripPart(part);
        if (infectedParts.empty()) converter.addStripPart(0);
        leaveNotice(converter);
        done = rewrite(mail, converter);
    }
    logPerformed(scannerSettings_.describe(), done);
    return done;
}

bool AntivirusFilterAction::copyInfectedParts(const Email& mail, const std::vector<int>& infectedParts) const {
    const MailReader& reader = mail.getReader();
    const std::string& folder = scannerSettings_.text1.text;
    const std::string start = currentTimeStamp() + fourDigits();
    if (infectedParts.empty()) return mail.copyFileTo(pathIn(folder, start + "0_", "message.eml"));
    bool done = true;
    for (const int part : infectedParts) {
        const std::string name = reader.getPartFileName(part, PartNames::all).value_or("part.dat");
        done = reader.writePartContentToFile(part, pathIn(folder, start + std::to_string(part) + "_", name)) && done;
    }
    return done;
}

}  // namespace ovx
