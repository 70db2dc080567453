#include "message/spam_findings.h"

#include "core/text/strings.h"
#include "message/compose/failure_tag_processor.h"
#include "message/dkim/dkim_processor.h"
#include "service/connection_monitoring.h"
namespace ovx {

void mark(Email& mail, const CustomEvent& event) {
    if (event.add) mail.addCustomEvent(event.text);
}
void mark(Email& mail, const SpamActions& actions) {
    if (actions.setSpamFlag) mail.setSpamFlag(true);
    mark(mail, actions.event);
}
std::optional<std::string> refuseOrMark(Email& mail, const SpamActions& actions) {
    if (actions.refuse) return actions.refuseText;
    mark(mail, actions);
    return {};
}

std::string fillRefuseText(std::string_view text, const Email& mail, const EmailAddress& administrator) {
    std::string out(text);
    FailureTagProcessor tags;
    tags.setContextFromEmail(mail.getRemoteIp(), administrator, &mail);
    tags.replaceTags(out);
    return withoutLineBreaks(out);
}

std::optional<std::string> checkDKIM(Email& mail, const SPAMSettings& settings, DNSResolver& dns,
                                     const platform::WakeUp& stop, const Logging& log) {
    if (!settings.useDKIM) return {};
    using Outcome = DKIMResult::Outcome;
    const ClientWaiting waiting;
    DKIMResult result = DKIMProcessor(dns, settings.useDNS, settings.dns, &stop).verifyEmail(mail.getTempFilePath());
    if (result.getOutcome() == Outcome::fail && mail.hasChangedLines()) result.code = DKIMResult::changedLines;
    mail.setDKIMResult(result);

    const Outcome outcome = result.getOutcome();
    const auto counts = [](const SpamActions& actions) { return actions.refuse || actions.setSpamFlag; };
    if (outcome == Outcome::tempError || (outcome == Outcome::permError && counts(settings.dkimPermError)) ||
        (outcome == Outcome::fail && counts(settings.dkimFail)))
        letClientWait(stop, std::chrono::seconds(5));
    std::optional<std::string> refuseText;
    switch (outcome) {
        case Outcome::none: mark(mail, settings.dkimNoneEvent); break;
        case Outcome::tempError: mark(mail, settings.dkimTempErrorEvent); break;
        case Outcome::permError: refuseText = refuseOrMark(mail, settings.dkimPermError); break;
        case Outcome::fail: refuseText = refuseOrMark(mail, settings.dkimFail); break;
        case Outcome::pass: mark(mail, settings.dkimPassEvent); break;
    }
    log.logResult("DKIM",
                  "Result=" + std::string(result.getOutcomeText()) + ", Detail=" + std::string(result.getDetailText()) +
                      ", Selector=" + result.selector + ", Domain=" + result.domain,
                  !refuseText);
    return refuseText;
}

}  // namespace ovx
