// What others hear of a queued message: its sender, the accounts that sent it on, the administrator. It stays in the
// queue until their mails are safe.
#include <algorithm>

#include "accounts/accounts.h"
#include "delivery/out_mail.h"
#include "delivery/outgoing/recipient_fail_application.h"
#include "message/mail_fate.h"
namespace ovx {

EmailPtr OutMail::compose(OutMailNotice kind, const ClaimedOutMail& about,
                          const std::vector<QueuedMail::Waiting>& failed) const {
    const auto settings = this->settings().get();
    const bool attach = (kind == OutMailNotice::delay && settings->attachOriginalMailToWarningMail) ||
                        (kind == OutMailNotice::failure && settings->attachOriginalMailToFailureMail);
    const auto make = [&](bool attachOriginal) {
        return composeOutMailNotice(kind, *about.mail, failed, about.limits, attachOriginal, *systems().general.get(),
                                    systems().messages);
    };
    if (kind == OutMailNotice::keepsake) return make(true);
    EmailPtr notice = make(attach);
    return notice || !attach ? std::move(notice) : make(false);
}

void OutMail::tellSender(OutMailNotice kind, ClaimedOutMail about) {
    OutMailReturn done{kind, std::move(about)};
    const QueuedMail& mail = *done.about.mail;
    const bool isLate = kind == OutMailNotice::delay;
    const auto missing = isLate ? mail.getPutOff() : mail.getStatus().givenUp;
    if (!mail.getEnvelope().tellsSender || (isLate && missing.empty())) return othersKnow(std::move(done));
    if (isLate) logStep(mail, "Send delivery failure warning.");
    done.mails.push_back(compose(kind, done.about, missing));
    handOver(std::move(done));
}

void OutMail::giveUp(QueuedMail::GivenUp who, ClaimedOutMail about) {
    OutMailReturn done{OutMailNotice::failure, std::move(about)};
    QueuedMail& mail = *done.about.mail;
    done.givenUp = mail.giveUp(who);
    if (done.givenUp.empty()) return putBack(done.about);
    const bool mayTell = mail.getEnvelope().tellsSender && settings().get()->useSendFailureMails;
    std::vector<QueuedMail::Waiting> told, kept;
    std::vector<Recipient> returning, local;
    std::erase_if(done.givenUp, [&](const QueuedMail::Waiting& one) {
        const bool isLocal = systems().accounts->belongsHere(one.address);
        if (isLocal) local.push_back(one.address);
        return isLocal;
    });
    for (QueuedMail::Waiting& one : done.givenUp)
        one.address.isBackedUp |= systems().accounts->isBackupDomain(one.address.getDomain());  // older files lack it
    if (std::ranges::any_of(done.givenUp, [&](const QueuedMail::Waiting& one) {
            return fateOf(one.address, Obstacle::final, mayTell).isKept;
        })) {
        const bool isNobodyThere = systems().general.get()->adminEmail.empty();
        const bool isKnown = lacksAdministrator_.exchange(isNobodyThere);
        if (isNobodyThere && !isKnown)
            log().logResult("Process Email", "Mail for the administrator waits, since he has no address.", false);
        if (isNobodyThere) {
            mail.endGivingUp(false);
            const platform::FileTime delay = done.about.limits.resendDelayMins * (60 * second);
            return putBack(done.about, platform::now() + std::max(delay, retryDelay));
        }
    }
    for (const QueuedMail::Waiting& one : done.givenUp) {
        const Fate fate = fateOf(one.address, Obstacle::final, mayTell);
        if (fate.isSetAside) {
            (void)mail.save();
            mail.setAside();
            log().logResult("Set Aside Email",
                            mail.getFileName() + ", To=" + one.address.getAddress() + ": " + one.outcome.text.str(),
                            false);
            const Lock hold(lock_);
            return queue_.remove(done.about.number);
        }
        if (fate.isKept) kept.push_back(one);
        if (fate.isTold) told.push_back(one);
        if (fate.goesBack) returning.push_back(one.address);
        log().logResult(
            "Process Email",
            describeFate(mail.getEnvelope().from, {one.address, Obstacle::final, one.outcome.text.str()}, fate), false);
    }
    if (!told.empty()) done.mails.push_back(compose(done.kind, done.about, told));
    if (!kept.empty()) done.mails.push_back(compose(OutMailNotice::keepsake, done.about, kept));
    if (!returning.empty()) done.mails.push_back(composeReturnedMail(mail, returning));
    logStep(mail, mail.hasWaiting()    ? "Some recipients were refused."
                  : done.mails.empty() ? "Remove from queue."
                                       : "Send delivery failure and remove from queue.");
    if (!local.empty()) done.mails.push_back(composeLocalMail(mail, local));
    handOver(std::move(done));
}

void OutMail::handOver(OutMailReturn mails) {
    if (mails.mails.empty()) return othersKnow(std::move(mails));
    if (!std::ranges::all_of(mails.mails, [](const EmailPtr& one) { return one != nullptr; }))
        return keepForLater(mails);
    const Lock hold(lock_);
    mails.run = run_;
    returns_.push_back(std::move(mails));
    returnsSignal_.set();
}
std::vector<OutMailReturn> OutMail::takeReturns() {
    const Lock hold(lock_);
    returnsSignal_.clear();
    return std::exchange(returns_, {});
}
void OutMail::finishReturn(OutMailReturn done, bool isSafe) {
    const std::scoped_lock service(serviceLock_);
    Lock hold(lock_);
    const bool isSameRun = done.run == run_;
    hold.unlock();
    if (isSameRun && isSafe)
        othersKnow(std::move(done));
    else if (isSameRun)
        keepForLater(done);
    else if (isSafe && done.kind != OutMailNotice::delay && !done.about.mail->hasWaiting())
        (void)done.about.mail->remove();  // the queue was read anew and will not find it
}

void OutMail::othersKnow(OutMailReturn done) {
    const auto settings = this->settings().get();
    QueuedMail& mail = *done.about.mail;
    switch (done.kind) {
        case OutMailNotice::delay: mail.noteWarning(); return putBack(done.about);
        case OutMailNotice::success: return remove(done.about);
        case OutMailNotice::failure:
        case OutMailNotice::keepsake: break;
    }
    for (const QueuedMail::Waiting& one : done.givenUp) runRecipientFailApplication(*settings, one.address);
    if (settings->useSendTransmissionConfirmation) mail.noteGivenUp(done.givenUp);
    mail.endGivingUp(true);
    mail.isServed() ? finish(done.about) : putBack(done.about);
}
void OutMail::keepForLater(const OutMailReturn& undone) {
    using Action = OutMailQueue::Action;
    undone.about.mail->endGivingUp(false);
    putBackForLater(undone.about, undone.kind == OutMailNotice::delay     ? Action::warn
                                  : undone.kind == OutMailNotice::success ? Action::finish
                                                                          : Action::tell);
}

}  // namespace ovx
