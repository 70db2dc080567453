#include "message/mail_fate.h"

#include "message/compose/undeliverable_notice.h"
#include "message/server_mails.h"
namespace ovx {

Fate fateOf(const Recipient& recipient, Obstacle obstacle, bool maySenderBeTold) {
    if (recipient.isLastReader)
        return {.waits = obstacle != Obstacle::final, .isSetAside = obstacle == Obstacle::final};
    Fate end{.goesBack = !recipient.sentOnBy.empty(), .isTold = maySenderBeTold && recipient.concernsSender};
    // A copy that an account or a mailing list has sent is not the only one.
    end.isKept = end.ends() && recipient.isBackedUp && recipient.concernsSender && !recipient.isMember;
    const bool canWait = obstacle == Obstacle::busy || obstacle == Obstacle::passing ||
                         (obstacle == Obstacle::lasting && !end.isTold) ||
                         (obstacle == Obstacle::overdue && end.ends() && recipient.concernsSender);
    return canWait ? Fate{.waits = true} : end;
}

std::string describeFate(const EmailAddress& sender, const Unserved& unserved, const Fate& fate) {
    std::string text =
        "From=" + sender.getAddress() + ", To=" + unserved.recipient.getAddress() + ": " + unserved.reason;
    if (unserved.obstacle == Obstacle::overdue) text += " Given up after many tries.";
    if (fate.goesBack) text += " Back to " + unserved.recipient.sentOnBy.join() + ".";
    if (fate.isTold) text += " The sender is told.";
    if (fate.isKept) text += " The administrator gets it.";
    if (fate.waits) text += " It waits.";
    if (fate.ends()) text += " Nobody is told.";
    return text;
}

NameList addressToOwners(const std::vector<Recipient>& recipients, EmailEnvelope& envelope) {
    NameList owners;
    for (const Recipient& recipient : recipients) owners.addAll(recipient.sentOnBy);
    envelope.recipients.clear();
    for (const std::string& owner : owners.items()) envelope.recipients.emplace_back(owner);
    envelope.passedAccounts.addAll(owners);
    return owners;
}

std::vector<Recipient> settle(Email& mail, const std::vector<Unserved>& unserved, const GenSystems& systems,
                              const Logging& log, std::vector<EmailPtr>& newMails, bool isFirstTry) {
    const bool mayTell = maySenderBeTold(mail);
    std::vector<Recipient> waiting, returning;
    std::vector<std::string> lines;
    std::string told, kept;
    for (const Unserved& one : unserved) {
        const Fate fate = fateOf(one.recipient, one.obstacle, mayTell && one.isNoticeWanted);
        if (fate.waits) waiting.push_back(one.recipient);
        if (fate.goesBack) returning.push_back(one.recipient);
        if (fate.isTold || fate.isKept)
            (fate.isTold ? told : kept) += one.recipient.getAddress() + " - " + one.reason + "\r\n";
        const bool isNews = isFirstTry && one.obstacle == Obstacle::lasting;
        if (!fate.waits || isNews) lines.push_back(describeFate(mail.getEnvelopeSender(), one, fate));
    }

    EmailPtr notice, keepsake, returned;
    const auto general = systems.general.get();
    if (!told.empty()) notice = composeUndeliverableNotice(mail, told, *general, systems.messages);
    if (!kept.empty()) keepsake = composeForAdministrator(mail, kept, *general, systems.messages);
    if (!returning.empty()) returned = copyEmail(mail);
    if ((!told.empty() && !notice) || (!kept.empty() && !keepsake) || (!returning.empty() && !returned)) {
        waiting.clear();
        for (const Unserved& one : unserved) waiting.push_back(one.recipient);
        return waiting;
    }
    for (const std::string& line : lines) log.logResult("Deliver Email", line, false);
    if (notice) newMails.push_back(std::move(notice));
    if (keepsake) newMails.push_back(std::move(keepsake));
    if (returned) {
        EmailEnvelope envelope = mail.getEnvelope();
        const NameList owners = addressToOwners(returning, envelope);
        returned->setEnvelope(std::move(envelope));
        newMails.push_back(std::move(returned));
        // Once is enough, whoever else does not take it.
        mail.forgetOwners(owners);
        for (Recipient& one : waiting) one.forgetOwners(owners);
    }
    return waiting;
}

}  // namespace ovx
