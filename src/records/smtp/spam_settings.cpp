#include "records/smtp/spam_settings.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "core/text/list_moves.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

// Black lists that have stopped; some of their zones now name every address.
constexpr std::string_view retiredZones[] = {"relays.ordb.org", "list.dsbl.org", "dnsbl.njabl.org", "dnsbl.ahbl.org",
                                             "bl.spamcannibal.org"};
constexpr std::string_view terminated = "(SERVICE TERMINATED)";

void switchOffIfRetired(SPAMRBL& entry) {
    const bool retired = std::ranges::any_of(retiredZones, [&](std::string_view zone) {
        return endsWithNoCase(entry.dnsLookupStr, "." + std::string(zone));
    });
    if (!retired) return;
    entry.enabled = false;
    if (!containsTextNoCase(entry.name, terminated)) entry.name.append(" ").append(terminated);
}

bool isTimeOfDay(std::string_view text) {
    return text.size() == 5 && text[2] == ':' && isAllDigits(text.substr(0, 2)) && isAllDigits(text.substr(3));
}

using SpamFault = std::pair<bool, MessageId>;
Status firstOf(std::initializer_list<SpamFault> faults) {
    for (const auto& [isFault, error] : faults)
        if (isFault) return error;
    return {};
}

Status checkRBLs(const SPAMSettings& s) {
    if (!s.useSpamRBL) return {};
    for (const SPAMRBL& entry : s.spamRBLs)
        if (const Status status = entry.validate(); !status) return status;
    return firstOf({{s.spamRBLTriggerCount == 0, MessageId::rblTriggerCountIsZero},
                    {s.useSpamRBLBlock && s.spamRBLBlockTimeMins == 0, MessageId::rblBlockTimeIsZero}});
}

Status checkDKIM(const SPAMSettings& s) {
    if (!s.useDKIM) return {};
    return firstOf({{!s.dkimPassEvent.isUsable(), MessageId::invalidDkimPassEvent},
                    {!s.dkimFail.isRefuseTextUsable(), MessageId::invalidDkimFailRefuseMessage},
                    {!s.dkimFail.event.isUsable(), MessageId::invalidDkimFailEvent},
                    {!s.dkimPermError.isRefuseTextUsable(), MessageId::invalidDkimPermErrorRefuseMessage},
                    {!s.dkimPermError.event.isUsable(), MessageId::invalidDkimPermErrorEvent},
                    {!s.dkimTempErrorEvent.isUsable(), MessageId::invalidDkimTempErrorEvent},
                    {!s.dkimNoneEvent.isUsable(), MessageId::invalidDkimNoneEvent}});
}

Status checkSPF(const SPAMSettings& s) {
    if (!s.useSPF) return {};
    return firstOf({{!s.spfPassEvent.isUsable(), MessageId::invalidSpfPassEvent},
                    {!s.spfFail.isRefuseTextUsable(), MessageId::invalidSpfFailRefuseMessage},
                    {!s.spfFail.event.isUsable(), MessageId::invalidSpfFailEvent},
                    {!s.spfPermError.isRefuseTextUsable(), MessageId::invalidSpfPermErrorRefuseMessage},
                    {!s.spfPermError.event.isUsable(), MessageId::invalidSpfPermErrorEvent},
                    {!s.spfTempErrorEvent.isUsable(), MessageId::invalidSpfTempErrorEvent},
                    {!s.spfSoftFailEvent.isUsable(), MessageId::invalidSpfSoftFailEvent},
                    {!s.spfNoneEvent.isUsable(), MessageId::invalidSpfNoneEvent},
                    {!s.spfNeutralEvent.isUsable(), MessageId::invalidSpfNeutralEvent}});
}

Status checkBlackList(const SPAMSettings& s) {
    if (!s.useSpamBlackList) return {};
    return firstOf({{!s.spamBlackListActions.isRefuseTextUsable(), MessageId::invalidBlackListRefuseMessage},
                    {!s.spamBlackListActions.event.isUsable(), MessageId::invalidBlackListEvent}});
}

Status checkGreyList(const SPAMSettings& s) {
    if (!s.useGreyList) return {};
    return firstOf(
        {{s.greyListTempFailTimeMins == 0 || s.greyListTempFailTimeMins > 240, MessageId::invalidGreyListFailTime},
         {s.greyListTempAllowTimeMins < 30, MessageId::greyListAllowTimeTooShort},
         {s.greyListTempRefuseMailMsg.size() > maxRefuseTextLength, MessageId::invalidGreyListRefuseMessage}});
}

Status checkSenderDomain(const SPAMSettings& s) {
    if (!s.useSenderDomainCheck) return {};
    return firstOf(
        {{!s.senderDomainCheckAuthReq && !s.senderDomainCheckUserExistReq, MessageId::senderDomainNeedsCheck},
         {!s.senderDomainCheckActions.isRefuseTextUsable(), MessageId::invalidSenderDomainRefuseMessage},
         {!s.senderDomainCheckActions.event.isUsable(), MessageId::invalidSenderDomainEvent}});
}

Status checkDelays(const SPAMSettings& s) {
    constexpr unsigned longest = 30;
    if (!s.useTransactionDelays) return {};
    return firstOf({{s.transactionDelaySecsConnect > longest, MessageId::connectDelayTooLong},
                    {s.transactionDelaySecsHELO > longest, MessageId::heloDelayTooLong},
                    {s.transactionDelaySecsMAIL > longest, MessageId::mailFromDelayTooLong},
                    {s.transactionDelaySecsRCPT > longest, MessageId::rcptToDelayTooLong}});
}

Status checkSpamTrap(const SPAMSettings& s) {
    if (!s.useSpamTrap) return {};
    return firstOf({{s.spamTrapFilePath.empty(), MessageId::noSpamTrapFile},
                    {s.spamTrapAddresses.empty(), MessageId::noSpamTrapAddresses},
                    {!s.spamTrapActions.isRefuseTextUsable(), MessageId::invalidSpamTrapRefuseMessage},
                    {!s.spamTrapActions.event.isUsable(), MessageId::invalidSpamTrapEvent}});
}

Status checkLearningByUsers(const SPAMSettings& s) {
    if (!s.useBayesLearnByUsers) return {};
    const bool byInterval = s.useBayesPollModeInterval, allFolders = s.useBayesObtainGoodFromApprDirs;
    return firstOf(
        {{byInterval && s.bayesPollIntervalMins < 5, MessageId::bayesianPollIntervalTooShort},
         {!byInterval && !isTimeOfDay(s.bayesPollTimeHHMM), MessageId::invalidBayesianPollTime},
         {s.bayesLearnFromGroups.empty() && s.bayesLearnFromUsers.empty(), MessageId::noBayesianLearnUsers},
         {s.useBayesObtainSpamFromDirs && s.bayesObtainSpamFromDirs.empty(), MessageId::noBayesianSpamDirectories},
         {allFolders && s.useBayesIgnoreGoodDirs && s.bayesIgnoreGoodDirs.empty(),
          MessageId::noBayesianIgnoreDirectories},
         {!allFolders && s.bayesObtainGoodFromDirs.empty(), MessageId::noBayesianNonSpamDirectories}});
}

Status checkBayes(const SPAMSettings& s) {
    if (!s.useBayes) return {};
    const bool bySpam = s.useBayesLearnSpamByScore, byGood = s.useBayesLearnGoodByScore;
    const Status status =
        firstOf({{s.bayesSpamDetectedScore > 100, MessageId::invalidBayesianScore},
                 {!s.bayesSpamDetectedActions.isRefuseTextUsable(), MessageId::invalidBayesianRefuseMessage},
                 {!s.bayesSpamDetectedActions.event.isUsable(), MessageId::invalidBayesianEvent},
                 {s.bayesMaxTokens < 5000 || s.bayesMaxTokens > SPAMSettings::maxBayesTokens,
                  MessageId::invalidBayesianMaxTokens},
                 {s.bayesTokenExpireTime == 0, MessageId::bayesianExpireTimeIsZero},
                 {bySpam && s.bayesLearnSpamByScore > 100, MessageId::invalidBayesianLearnSpamScore},
                 {byGood && s.bayesLearnGoodByScore > 100, MessageId::invalidBayesianLearnNonSpamScore},
                 {bySpam && byGood && s.bayesLearnSpamByScore < s.bayesLearnGoodByScore,
                  MessageId::bayesianNonSpamScoreNotBelowSpamScore}});
    return status ? checkLearningByUsers(s) : status;
}

std::string_view orDisabled(bool enabled) { return enabled ? "Enabled" : "Disabled"; }

}  // namespace

Status SPAMSettings::validate() const {
    if (!useSpam) return {};
    const Status general =
        firstOf({{useDNS && dns.empty(), MessageId::noSmtpDNS},
                 {useSpamWhiteList && !spamWhiteListEvent.isUsable(), MessageId::invalidWhiteListEvent}});
    if (!general) return general;
    for (const auto check : {checkRBLs, checkDKIM, checkSPF, checkBlackList, checkGreyList})
        if (const Status status = check(*this); !status) return status;
    if (useTarpitting && tarpittingTriggerCount == 0) return MessageId::tarpitTriggerCountIsZero;
    for (const auto check : {checkSenderDomain, checkDelays})
        if (const Status status = check(*this); !status) return status;
    if (useHost && hostNames.empty()) return MessageId::noHostNames;
    for (const auto check : {checkSpamTrap, checkBayes})
        if (const Status status = check(*this); !status) return status;
    return {};
}

std::vector<std::string> SPAMSettings::describe() const {
    std::vector<std::string> lines;
    const auto add = [&](std::string_view feature, bool enabled) {
        lines.push_back("SPAM Filtering " + std::string(feature) + ": " + std::string(orDisabled(enabled)));
    };
    add("DKIM", useDKIM);
    add("SPF", useSPF);
    add("RBL", useSpamRBL && !spamRBLs.empty());
    add("Grey List", useGreyList);
    add("Bayesian", useBayes);
    return lines;
}

void SPAMSettings::readValues(const SettingsFileIni& file) {
    // The master switch is younger than this key.
    if (!file.contains("usespam") && file.contains("useneverspamwhenrelaying")) useSpam = true;
    if (const auto ownServers = file.getBool("usespfdns")) {
        useDNS = *ownServers;
        dns.addFromText(file.getValue("spfdns").value_or(""), ';');
    }
    // One event was for both results.
    if (const auto add = file.getBool("usespfnoneaddcustomevent")) {
        spfNoneEvent = {*add, std::string(file.getValue("spfnoneaddcustomevent").value_or("SPAM-SPF-NONE-NEUTRAL"))};
        spfNeutralEvent = spfNoneEvent;
        const auto readAgain = [&](std::string_view key, auto& value) { readValue(file, key, value); };
        CustomEvent::eachField(spfNoneEvent, "spfnoneonly", readAgain);
        CustomEvent::eachField(spfNeutralEvent, "spfneutralonly", readAgain);
    }
    // The actions were once the same for all black lists.
    const auto setFlag = file.getBool("usespamrblsetflagspam"), addEvent = file.getBool("usespamrblsetflagrbl"),
               refuse = file.getBool("usespamrblrefusemails");
    for (SPAMRBL& entry : std::exchange(spamRBLs, {})) {
        if (setFlag && addEvent && refuse) {
            entry.setSpamFlag = *setFlag;
            entry.refuseEmails = *refuse;
            entry.event = {*addEvent, "SPAM-RBL-" + entry.name};
        }
        switchOffIfRetired(entry);
        (void)addSpamRBL(entry);  // those that cannot be used, or come twice, are left out
    }
}

bool SPAMSettings::containsSpamRBLName(std::string_view name) const {
    return std::ranges::any_of(spamRBLs, [&](const SPAMRBL& e) { return equalsNoCase(e.name, name); });
}

Status SPAMSettings::storeSpamRBL(std::string_view oldName, const SPAMRBL& entry) {
    if (const Status status = entry.validate(); !status) return status;
    if ((oldName.empty() || !equalsNoCase(entry.name, oldName)) && containsSpamRBLName(entry.name))
        return MessageId::rblAlreadyExists;
    const auto old = std::ranges::find_if(spamRBLs, [&](const SPAMRBL& e) { return equalsNoCase(e.name, oldName); });
    if (!oldName.empty() && old != spamRBLs.end())
        *old = entry;
    else
        spamRBLs.push_back(entry);
    return {};
}
Status SPAMSettings::storeSpamRBLAt(std::size_t index, const SPAMRBL& entry) {
    return storeSpamRBL(std::string(spamRBLs.at(index).name), entry);
}
void SPAMSettings::removeSpamRBL(std::size_t index) { spamRBLs.erase(spamRBLs.begin() + std::ptrdiff_t(index)); }

std::size_t SPAMSettings::moveSpamRBLUp(std::size_t index) { return moveItemUp(spamRBLs, index); }
std::size_t SPAMSettings::moveSpamRBLDown(std::size_t index) { return moveItemDown(spamRBLs, index); }
void SPAMSettings::moveSpamRBLToTop(std::size_t index) { moveItemToTop(spamRBLs, index); }
void SPAMSettings::moveSpamRBLToBottom(std::size_t index) { moveItemToBottom(spamRBLs, index); }

}  // namespace ovx
