#include "delivery/sorting/mail_loop_protection.h"

#include <algorithm>
#include <cstring>

#include "accounts/accounts.h"
#include "core/catalogue/message_store.h"
#include "core/crypto/digests.h"
#include "core/text/strings.h"
#include "message/compose/failure_tag_processor.h"
#include "message/compose/mail_creator.h"
#include "message/compose/undeliverable_notice.h"
#include "message/server_mails.h"
#include "platform/clock.h"
#include "store/account_control.h"
namespace ovx {
namespace {
constexpr std::size_t mostPairs = 500'000, mostSubjects = 1000, mostSubjectsOfAll = 1'000'000;
constexpr std::chrono::hours countingTime{24};
constexpr int mostNotices = 5;
constexpr std::string_view clientName = "Email Loop Protection";
}  // namespace

std::string MailLoopDatabase::normalizeSubject(std::string_view subject) {
    std::string text = toLowerCase(subject);
    for (const std::string_view part : {"re:", "read:", "fwd:", " "}) replaceAll(text, part, "");
    std::ranges::replace_if(
        text, [](char c) { return c >= '0' && c <= '9'; }, '1');
    return text;
}

MailLoopDatabase::Fingerprint MailLoopDatabase::fingerprintOf(std::string_view text) {
    const std::string bytes = digest(DigestType::sha256, text);
    Fingerprint first = 0;
    std::memcpy(&first, bytes.data(), sizeof first);
    return first;
}

// When there are too many pairs or subjects to track, further ones are not counted.
MailLoopDatabase::Answer MailLoopDatabase::check(std::string_view sender, std::string_view recipient,
                                                 const std::string& subject, const Limits& limits) {
    const Fingerprint key = fingerprintOf(toLowerCase(std::string(sender) + ":" + std::string(recipient)));
    auto found = pairs_.find(key);
    if (found == pairs_.end()) {
        if (pairs_.size() >= mostPairs) return {};
        found = pairs_.emplace(key, Pair()).first;
    }
    Pair& pair = found->second;
    ++pair.count;
    const auto refuse = [&](MessageId code) { return Answer{code, true, !std::exchange(pair.reported, true)}; };
    const Fingerprint about = fingerprintOf(subject);
    if (pair.subjects.size() < mostSubjects && subjectCount_ < mostSubjectsOfAll)
        subjectCount_ += pair.subjects.try_emplace(about).second;
    if (const auto similar = pair.subjects.find(about);
        similar != pair.subjects.end() && ++similar->second > limits.similarMails)
        return refuse(MessageId::tooManySimilarMails);
    if (pair.count > limits.mailsPerPair) return refuse(MessageId::tooManyMailsPerPair);
    return {};
}

MailLoopProtection::MailLoopProtection(GenSystems& systems) : systems_(systems), lastReset_(platform::steadyNow()) {}

std::vector<MailLoopHit> MailLoopProtection::checkEmail(Email& mail) {
    const auto settings = systems_.general.get();
    if (!settings->useMailLoopProtection) return {};
    EmailAddress sender = mail.getEnvelopeSender();
    if (sender.empty()) sender = mail.getReader().getFromAddress();
    if (sender.empty()) sender = EmailAddress("unknown@unknown");
    const std::string subject = MailLoopDatabase::normalizeSubject(mail.getReader().getDecodedSubject());

    std::vector<MailLoopHit> refused;
    EmailEnvelope passed = mail.getEnvelope();
    passed.recipients.clear();
    {
        const std::scoped_lock hold(lock_);
        if (platform::steadyNow() - lastReset_ > countingTime) {
            lastReset_ = platform::steadyNow();
            database_.clear();
            noticeCounts_.clear();
        }
        for (const EmailAddress& recipient : mail.getRecipients()) {
            const auto answer = database_.check(sender.getAddress(), recipient.getAddress(), subject,
                                                {settings->maxSimilarMails, settings->maxMailsPerPair});
            if (answer.isRefused)
                refused.push_back({sender, recipient, answer.refusal, answer.isFirst});
            else
                passed.recipients.push_back(recipient);
        }
    }
    if (refused.empty()) return refused;
    if (settings->useInsertCopyOfLoopedMailsInto && std::ranges::all_of(refused, &MailLoopHit::isFirst))
        for (const EmailAddress& address : settings->insertCopyOfLoopedMailsInto.resolve(settings->adminEmail))
            insertCopy(address, mail);
    if (settings->useMailLoopFailure) {
        sendSenderNotice(mail, refused);
        sendRecipientNotice(mail, refused);
    }
    mail.setEnvelope(std::move(passed));
    return refused;
}

bool MailLoopProtection::noticeAllowed(const EmailAddress& address) {
    if (address.empty() || !systems_.accounts->lookupRecipient(address)) return false;
    const std::scoped_lock hold(lock_);
    int& count = noticeCounts_[address.getAddress()];
    return count < mostNotices && ++count > 0;
}

void MailLoopProtection::insertCopy(const EmailAddress& address, const Email& mail) const {
    const auto account = systems_.accounts->openAccount(clientName, address.getLocalPart(), address.getDomain(), true);
    if (!account) return;
    const std::string& folder = mail.getDeliveryFolder();
    (void)(*account)->insertEmail(clientName, mail, folder.empty() ? inboxName : folder, {});
}

void MailLoopProtection::sendSenderNotice(const Email& mail, const std::vector<MailLoopHit>& refused) {
    const EmailAddress& sender = mail.getEnvelopeSender();
    if (!maySenderBeTold(mail) || !noticeAllowed(sender)) return;
    std::string list;
    for (const MailLoopHit& hit : refused)
        list += hit.to.getAddress() + " - " + systems_.messages.getText(hit.code) + "\r\n";
    const EmailPtr notice = composeUndeliverableNotice(mail, list, *systems_.general.get(), systems_.messages);
    if (notice) insertCopy(sender, *notice);
}

void MailLoopProtection::sendRecipientNotice(const Email& mail, const std::vector<MailLoopHit>& refused) {
    std::vector<EmailAddress> recipients;
    for (const MailLoopHit& hit : refused)
        if (hit.isFirst && noticeAllowed(hit.to)) recipients.push_back(hit.to);
    if (recipients.empty()) return;
    const auto settings = systems_.general.get();
    const MessageStore& texts = systems_.messages;
    std::string subject = texts.getText(MessageId::failureLoopProtectionSubject);
    std::string body = texts.getText(MessageId::failureLoopProtectionBody);
    FailureTagProcessor tags;
    tags.setContextFromEmail(mail.getRemoteIp(), settings->adminEmail, &mail);
    tags.replaceTags(body);
    tags.replaceTags(subject);
    replaceAll(subject, "\r\n", "");

    MailCreator notice;
    notice.setFrom(settings->adminEmail, false);
    for (const EmailAddress& recipient : recipients) notice.addTo(recipient);
    notice.setBodyText(body);
    notice.setSubject(subject);
    notice.setReceivedFromHost(settings->primaryDomain, texts.getFullServerName());
    const auto created = notice.createEmail(true, mail.getRemoteIp());
    if (!created) return;
    for (const EmailAddress& recipient : recipients) insertCopy(recipient, **created);
}

}  // namespace ovx
