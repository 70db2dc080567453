#include <algorithm>

#include "accounts/lists/mailing_list.h"
#include "core/text/base64.h"
#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_converter.h"
#include "message/compose/mail_creator.h"
#include "message/mime/encoded_words.h"
#include "message/server_mails.h"
#include "platform/letters.h"

// What a list does with a message that is sent to it.
namespace ovx {
namespace {

constexpr std::string_view passedListsField = "X-Passed-Lists";
class PassedLists : public MailHeader {
public:
    std::string value;

private:
    void handleOtherField(const HeaderField& field) override {
        if (equalsNoCase(field.name, passedListsField)) value += field.value;
    }
};

std::string readBody(bool isFile, const std::string& body, const std::string& file) {
    if (!isFile) return body;
    std::string text = readBodyFile(file);
    replaceChar(text, '\0', '#');
    return text;
}

// Takes the part out of the text, in whatever letter case it stands there: a capital can have more bytes.
bool takeOut(std::string& text, std::string_view part) {
    const std::string wanted = platform::foldCase(part);
    std::string folded, rest;
    std::vector<std::size_t> places;  // of each folded byte in the text
    for (std::size_t at = 0, end; at < text.size(); at = end) {
        end = at + 1;
        while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
        folded += platform::foldCase(std::string_view(text).substr(at, end - at));
        places.resize(folded.size(), at);
    }
    places.push_back(text.size());
    std::size_t from = 0;
    for (std::size_t at = 0; !wanted.empty() && (at = folded.find(wanted, at)) != folded.npos;) {
        rest.append(text, from, places[at] - from);
        from = places[at += wanted.size()];
    }
    text = rest.append(text, from);
    return from > 0;
}
}  // namespace

class MailingList::Handling {
public:
    Handling(MailingList& list, const Email& mail, const EmailAddress& listAddress, const Sender& sender,
             bool reachesAnybody, const EmailAddress& admin, AutomaticAnswers& answers, std::vector<EmailPtr>* newMails)
        : list_(list),
          settings_(list.settings),
          today_(list.state_.today),
          mail_(mail),
          from_(sender.address),
          listAddress_(listAddress),
          sender_(sender),
          reachesAnybody_(reachesAnybody),
          admin_(admin),
          answers_(answers),
          newMails_(newMails) {}

    // One message does one thing at the most.
    Handled run() {
        if (!settings_.enabled) return ignored("The list is disabled.");
        if (!mail_.isReadable()) return {Taken::notNow};
        const bool isCopy = isOurCopy() || !sender_.passedLists.empty();
        if (!isCopy && isAutomaticAnswer(mail_)) return ignored("The message is a machine's answer.");
        if (!isCopy && !from_.isValid()) return ignored("The message has no sender.");
        // A list can be among its own members: by its domain, through another list, or a member's redirection.
        if (mail_.getEnvelope().passedLists.contains(listAddress_.getAddress()) ||
            containsTextNoCase(sender_.passedLists, ownMark()))
            return ignored("The message has passed this list before.");
        subject_ = mail_.getReader().getDecodedSubject();
        hasSubject_ = !subject_.empty();
        ensureUtf8(subject_);
        const bool takesAll = settings_.triggerText.empty();
        if (settings_.allowAutoAdd && takesAll)
            return unwanted("People may join by email, but there is no trigger text.");
        const bool mayCommand = sender_.isGenuine && !isCopy;
        if (takesAll && mayCommand && asksToBeRemoved() && list_.hasAddress(from_)) return removeSender();
        const bool triggers = takesAll || takeOut(subject_, settings_.triggerText.str()) || hadTriggerText();
        if (triggers && mayTrigger()) return distribute();
        if (mayCommand && asksToBeRemoved()) return removeSender();
        if (mayCommand && settings_.allowAutoAdd && asksToBeAdded()) return addSender();
        return unwanted(triggers ? "Only members may post." : "The subject lacks the trigger text.");
    }

private:
    bool isOurCopy() const { return mail_.getEnvelope().isListCopy; }
    bool hadTriggerText() const {
        return std::ranges::any_of(sender_.formerTriggers, [this](const std::string& text) {
            return platform::containsInAnyCase(text, settings_.triggerText.str());
        });
    }
    std::string ownMark() const { return "<" + listAddress_.getAddress() + ">"; }

    static Handled ignored(std::string_view why) { return {Taken::no, why}; }
    static Handled unwanted(std::string_view why) { return {Taken::unwanted, why}; }

    bool mayTrigger() const {
        if (!settings_.useOnlyMembersCanTrigger || isOurCopy()) return true;
        if (!sender_.isGenuine) return false;
        return list_.hasAddress(from_) ||
               (sender_.isLocal && (list_.hasGroup(sender_.group) || list_.hasDomain(from_.getDomain())));
    }

    Handled distribute() {
        if (!reachesAnybody_) return {Taken::forNobody, "It reaches nobody."};
        today_.rollDay();
        if (today_.hasReached(settings_.maxTriggersPerDay, sender_.isStranger)) {
            constexpr std::string_view reason = "Reached daily trigger limit.";
            notify(settings_.notifyOnTriggerFail && !sender_.hasWaited, "Failed To Trigger", reason);
            return {Taken::overLimit, reason};
        }
        if (!newMails_) return {};
        today_.countTrigger(sender_.isStranger);
        list_.stateChanged_ = true;
        if (!sendToMembers()) return {Taken::notNow};
        notify(settings_.notifyOnTrigger, "Mailing List Triggered");
        // Who posts after this one is refused before the list sees his message.
        if (today_.hasReached(settings_.maxTriggersPerDay, sender_.isStranger))
            notify(settings_.notifyOnTriggerFail, "Failed To Trigger",
                   "Reached daily trigger limit. The next messages have to wait until tomorrow.");
        return {};
    }

    std::string subjectForMembers() const {
        const std::string& written = mail_.getReader().getEnvelope().getSubject();
        if (findUndecodableWord(written).empty())
            return containsNonAscii(subject_) ? "=?UTF-8?B?" + base64Encode(subject_) + "?=" : subject_;
        // What cannot be decoded keeps its bytes, and a trigger text among them stays.
        std::string subject;
        for (std::string_view rest = written; !rest.empty();) {
            const std::string_view word = findUndecodableWord(rest);
            std::string text(rest.substr(0, word.empty() ? rest.size() : std::size_t(word.data() - rest.data())));
            rest.remove_prefix(text.size() + word.size());
            (void)takeOut(text, settings_.triggerText.str());
            subject.append(text).append(word);
        }
        return subject;
    }
    bool sendToMembers() {
        MailConverter converter;
        converter.addHeaderEdit(passedListsField, "####ORIGHEADERTEXT#### " + ownMark());
        converter.addHeaderEdit("Precedence", "list");  // else vacation messages come back to all members
        // Written anew it would break its sender's signature.
        if (!settings_.triggerText.empty())
            converter.addStandardHeaderEdit(StandardHeader::subject, subjectForMembers());
        if (settings_.useTriggeredReplyTo)
            converter.addStandardHeaderEdit(StandardHeader::replyTo,
                                            "<" + settings_.triggeredReplyTo.getAddress() + ">");
        if (settings_.useTriggeredFrom)
            converter.addStandardHeaderEdit(StandardHeader::from, "<" + settings_.triggeredFrom.getAddress() + ">");
        EmailPtr copy = converter.convert(mail_, admin_);
        if (!copy) return false;
        copy->resetEnvelope(true, mail_.getRemoteIp());
        copy->setHolder(listAddress_.getAddress());
        if (settings_.useSMTPSender)
            copy->setEnvelopeSender(settings_.useTriggeredFrom ? settings_.triggeredFrom : listAddress_);

        EmailEnvelope envelope = copy->getEnvelope();
        envelope.isListCopy = true;
        envelope.isStrangersText = !mail_.mayBeSigned();
        envelope.passedLists = mail_.getEnvelope().passedLists;
        envelope.passedLists.add(listAddress_.getAddress());
        const AddressesInOrder& members = list_.getAddresses();
        envelope.recipients.assign(members.begin(), members.end());
        for (const std::string& domain : list_.getDomains()) envelope.recipientDomains.add(domain);
        for (const std::string& group : list_.getGroups()) envelope.recipientGroups.add(group);
        copy->setEnvelope(std::move(envelope));
        newMails_->push_back(std::move(copy));
        return true;
    }

    bool asksToBeRemoved() const {
        return settings_.allowAutoRemove && platform::containsInAnyCase(subject_, settings_.autoRemoveSubject.str());
    }
    Handled removeSender() {
        if (!newMails_) return {};
        if (!list_.removeAddress(from_)) return ignored("Who wants to leave is no member.");
        today_.rollDay();
        ++today_.removedCount;
        list_.stateChanged_ = true;
        if (settings_.sendRemovedMessage)
            confirm(settings_.removedMessageSubject,
                    readBody(settings_.removedMessageBodyIsFilePath, settings_.removedMessageBody,
                             settings_.removedMessageBodyFilePath));
        notify(settings_.notifyOnRemove, "Email Address Removed");
        return {};
    }

    bool asksToBeAdded() const {
        if (!settings_.useAutoAddSubject) return !hasSubject_;
        return settings_.autoAddSubject.empty() || platform::containsInAnyCase(subject_, settings_.autoAddSubject);
    }
    Handled addSender() {
        if (list_.hasAddress(from_)) return ignored("Who wants to join is a member.");
        today_.rollDay();
        if (const std::string_view reason = findAddLimit(); !reason.empty()) {
            notify(settings_.notifyOnAddFail, "Failed To Add Address", reason);
            // He came in while others were still being added. (Who has logged in gets a notice.)
            if (newMails_ && !maySenderBeTold(mail_)) confirm("Failed To Add Address", std::string(reason));
            return unwanted(reason);
        }
        if (!newMails_) return {};
        if (!list_.addAddress(from_)) return ignored("The address cannot be a member.");
        today_.recordAdd(mail_.getRemoteIp());
        list_.stateChanged_ = true;
        if (settings_.sendAddedMessage)
            confirm(settings_.addedMessageSubject,
                    readBody(settings_.addedMessageBodyIsFilePath, settings_.addedMessageBody,
                             settings_.addedMessageBodyFilePath));
        notify(settings_.notifyOnAdd, "Email Address Added");
        // Who asks after this one is refused before the list sees his message.
        if (const std::string_view reason = findAddLimit(); !reason.empty())
            notify(settings_.notifyOnAddFail, "Failed To Add Address",
                   std::string(reason) + " Whoever asks next is refused.");
        return {};
    }
    // The limit that keeps the sender out; empty when there is none.
    std::string_view findAddLimit() const {
        if (list_.getAddresses().size() >= settings_.maxAddresses) return "Exceeded the maximum address limit.";
        if (today_.addedCount >= settings_.maxAddressesPerDay) return "Exceeded maximum addresses per day limit.";
        for (const MailingListDay::EntryIp& entry : today_.entryIps)
            if (entry.ip.isSameClient(mail_.getRemoteIp()) && entry.count >= settings_.maxAddressesPerIPPerDay)
                return "Exceeded maximum addresses per IP per day limit.";
        return {};
    }

    void confirm(const std::string& subject, const std::string& body) {
        if (maySenderBeTold(mail_) || answers_.claim(listAddress_.getAddress(), mail_))
            sendText({from_}, subject, body);
    }
    void notify(bool wanted, std::string_view action, std::string_view details = "None") {
        if (!settings_.useNotifyAddress || !wanted || !newMails_) return;
        const std::vector<EmailAddress> recipients = settings_.notifyAddresses.resolve(admin_);
        if (recipients.empty()) return;
        sendText(recipients, settings_.notifySubject,
                 readBody(settings_.notifyBodyIsFilePath, settings_.notifyBody, settings_.notifyBodyFilePath),
                 {{"####ACTION####", action}, {"####DETAILS####", details}});
    }

    using Tags = std::initializer_list<std::pair<std::string_view, std::string_view>>;
    void sendText(const std::vector<EmailAddress>& recipients, std::string subject, std::string body, Tags own = {}) {
        FailureTagProcessor tags;
        tags.setContextFromEmail(mail_.getRemoteIp(), admin_, &mail_);
        addListTags(tags);
        for (const auto& [tag, value] : own) tags.addTag(tag, value);
        tags.replaceTags(subject);
        tags.replaceTags(body);
        MailCreator creator;
        creator.setFrom(listAddress_, settings_.useSMTPSender);
        for (const EmailAddress& recipient : recipients) creator.addTo(recipient);
        creator.setSubject(subject);
        creator.setBodyText(body);
        creator.setInReplyTo(mail_.getReader().getEnvelope().getMessageId());
        creator.addHeader("Auto-Submitted", "auto-replied");
        creator.setReceivedFromHost({}, "Mailing List");
        if (auto made = creator.createEmail(true, mail_.getRemoteIp())) newMails_->push_back(std::move(*made));
    }
    void addListTags(FailureTagProcessor& tags) const {
        const std::pair<std::string_view, std::size_t> counts[] = {
            {"####ADDRESSCOUNT####", list_.getAddresses().size()},
            {"####DOMAINCOUNT####", list_.getDomains().size()},
            {"####GROUPCOUNT####", list_.getGroups().size()},
            {"####ADDRESSESADDEDTODAYCOUNT####", today_.addedCount},
            {"####ADDRESSESREMOVEDTODAYCOUNT####", today_.removedCount},
            {"####TRIGGEREDTODAYCOUNT####", today_.triggerCount},
        };
        tags.addTag("####MAILINGLISTADDRESS####", listAddress_.getAddress());
        for (const auto& [tag, count] : counts) tags.addTag(tag, std::to_string(count));
    }

    MailingList& list_;
    const MailingListSettings& settings_;
    MailingListDay& today_;
    const Email& mail_;
    const EmailAddress from_;
    const EmailAddress& listAddress_;
    const Sender& sender_;
    const bool reachesAnybody_;
    const EmailAddress& admin_;
    AutomaticAnswers& answers_;
    std::vector<EmailPtr>* const newMails_;
    std::string subject_;  // the trigger text is taken out of it
    bool hasSubject_ = false;
};

MailingList::Handled MailingList::handleMessage(const Email& mail, const EmailAddress& listAddress,
                                                const Sender& sender, bool reachesAnybody,
                                                const EmailAddress& adminAddress, AutomaticAnswers& answers,
                                                std::vector<EmailPtr>* newMails) {
    return Handling(*this, mail, listAddress, sender, reachesAnybody, adminAddress, answers, newMails).run();
}
std::string MailingList::readPassedLists(const Email& mail) {
    PassedLists passed;
    (void)passed.readFile(mail.getTempFilePath());
    return passed.value;
}

}  // namespace ovx
