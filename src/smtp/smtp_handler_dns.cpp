#include "core/text/strings.h"
#include "smtp/antispam/spf.h"
#include "smtp/smtp_handler.h"
namespace ovx {

// Each recipient asks anew: a client that is listed once counts as often as it names one.
bool SMTPHandler::checkRBL() {
    if (!spam_.useSpamRBL || remoteIp() == localIp()) {
        rblRefuse_ = false;
        return true;
    }
    if (!rblQueries_) rblQueries_.emplace(systems().pool, spam_.spamRBLs, remoteIp());
    bool isRefusingListed = false;
    for (std::size_t i = 0; i < spam_.spamRBLs.size(); ++i) {
        const SPAMRBL& list = spam_.spamRBLs[i];
        if (!list.enabled) continue;
        const auto answer = rblQueries_->get(i, stopSignal());
        if (answer.isListed) {
            rblListings_.push_back(i);
            logSpam("SPAM detected by RBL '" + list.name + "'.");
            isRefusingListed = isRefusingListed || list.refuseEmails;
            if (isRefusingListed && rblListings_.size() >= spam_.spamRBLTriggerCount) rblRefuse_ = true;
        }
        if (answer.time > std::chrono::seconds(10))
            log().logResult("RBL Check Delayed",
                            "Querying of RBL '" + list.name + "' caused an excessive delay, please check settings.",
                            false);
        if (rblRefuse_) return false;
    }
    return !rblRefuse_;
}

// Once for the whole connection: later mails keep the verdict of the first.
bool SMTPHandler::checkSPF() {
    if (spfDone_) return !spfRefuseText_;
    spfDone_ = true;
    email_->setSPFReason({});
    if (!spam_.useSPF) return true;
    if (spam_.useSPFWhiteIPs &&
        (spam_.spfWhiteIPs.matchesHostName(heloHost_) ||
         spam_.spfWhiteIPs.matchesIP(systems().dns, remoteIp(), localIp(), GatePurpose::allows))) {
        log().logResult("SPF", "IP is white listed.", true);
        return true;
    }

    SPF spf(systems().dns, spam_.useDNS, spam_.dns, serverHost_, &stopSignal());
    const SPFResult result = spf.check(remoteIp(), heloHost_, email_->getEnvelopeSender());
    email_->setSPFResult(result);
    const auto apply = [&](const SpamActions& actions) {
        if (actions.refuse)
            spfRefuseText_ = actions.refuseText;
        else
            mark(actions);
    };
    const auto slowDown = [&] { pause(std::chrono::seconds(5)); };
    switch (result) {
        case SPFResult::neutral: mark(spam_.spfNeutralEvent); break;
        case SPFResult::pass: mark(spam_.spfPassEvent); break;
        case SPFResult::softFail: mark(spam_.spfSoftFailEvent); break;
        case SPFResult::none: mark(spam_.spfNoneEvent); break;
        case SPFResult::fail: {
            slowDown();
            std::string reason = spf.getReason();
            if (!spf.getExplanation().empty())
                reason.append(" Your domain said: ").append(truncateString(spf.getExplanation(), 100));
            email_->setSPFReason(controlCharactersToBlanks(reason));
            apply(spam_.spfFail);
            break;
        }
        case SPFResult::tempError:
            slowDown();
            mark(spam_.spfTempErrorEvent);
            break;
        case SPFResult::permError:
            slowDown();
            apply(spam_.spfPermError);
            break;
    }
    log().logResult("SPF", "Domain=" + spf.getDomain() + ", Result=" + std::string(spfResultName(result)),
                    !spfRefuseText_);
    return !spfRefuseText_;
}

}  // namespace ovx
