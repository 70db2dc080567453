#include "records/smtp/spam_settings.h"

#include <algorithm>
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

// What was usual while a broken signature still marked a mail.
constexpr std::string_view formerIgnoredDirs =
    "Sent;Sent Items;Sent E-mail;Sent Mail;Sent Email;Deleted;Deleted Items;Deleted E-mail;Deleted Mail;Deleted Email;"
    "Trash;Trash Items;Trash E-mail;Trash Mail;Trash Email;Trash Can";

bool isTimeOfDay(std::string_view text) {
    return text.size() == 5 && text[2] == ':' && isAllDigits(text.substr(0, 2)) && isAllDigits(text.substr(3));
}

// What happens to mail that a check has caught. An event that is added has a name; a text that is too long to be sent
// counts as usual.
void checkEvent(Checks& checks, CustomEvent& event, MessageId error) {
    checks.orOff(event.add, event.text, !event.text.empty(), error);
}
void checkActions(Checks& checks, SpamActions& actions, MessageId badText, MessageId badEvent) {
    checks.orUsual(actions.refuseText, actions.isRefuseTextUsable(), badText);
    checkEvent(checks, actions.event, badEvent);
}

void checkRBLs(Checks& checks, SPAMSettings& s) {
    for (SPAMRBL& entry : s.spamRBLs) checks.orEntryOff(s.spamRBLs, entry.name, entry.enabled, entry.validate());
    checks.orUsual(s.spamRBLTriggerCount, s.spamRBLTriggerCount > 0, MessageId::rblTriggerCountIsZero);
    checks.orOff(s.useSpamRBLBlock, s.spamRBLBlockTimeMins, s.spamRBLBlockTimeMins > 0, MessageId::rblBlockTimeIsZero);
}

void checkDKIM(Checks& checks, SPAMSettings& s) {
    checkEvent(checks, s.dkimPassEvent, MessageId::invalidDkimPassEvent);
    checkActions(checks, s.dkimFail, MessageId::invalidDkimFailRefuseMessage, MessageId::invalidDkimFailEvent);
    checkActions(checks, s.dkimPermError, MessageId::invalidDkimPermErrorRefuseMessage,
                 MessageId::invalidDkimPermErrorEvent);
    checkEvent(checks, s.dkimTempErrorEvent, MessageId::invalidDkimTempErrorEvent);
    checkEvent(checks, s.dkimNoneEvent, MessageId::invalidDkimNoneEvent);
}

void checkSPF(Checks& checks, SPAMSettings& s) {
    checkEvent(checks, s.spfPassEvent, MessageId::invalidSpfPassEvent);
    checkActions(checks, s.spfFail, MessageId::invalidSpfFailRefuseMessage, MessageId::invalidSpfFailEvent);
    checkActions(checks, s.spfPermError, MessageId::invalidSpfPermErrorRefuseMessage,
                 MessageId::invalidSpfPermErrorEvent);
    checkEvent(checks, s.spfTempErrorEvent, MessageId::invalidSpfTempErrorEvent);
    checkEvent(checks, s.spfSoftFailEvent, MessageId::invalidSpfSoftFailEvent);
    checkEvent(checks, s.spfNoneEvent, MessageId::invalidSpfNoneEvent);
    checkEvent(checks, s.spfNeutralEvent, MessageId::invalidSpfNeutralEvent);
}

void checkGreyList(Checks& checks, SPAMSettings& s) {
    checks.orUsual(s.greyListTempFailTimeMins, s.greyListTempFailTimeMins > 0 && s.greyListTempFailTimeMins <= 240,
                   MessageId::invalidGreyListFailTime);
    checks.orUsual(s.greyListTempAllowTimeMins, s.greyListTempAllowTimeMins >= 30,
                   MessageId::greyListAllowTimeTooShort);
    checks.orUsual(s.greyListTempRefuseMailMsg, s.greyListTempRefuseMailMsg.size() <= maxRefuseTextLength,
                   MessageId::invalidGreyListRefuseMessage);
}

void checkSenderDomain(Checks& checks, SPAMSettings& s) {
    checks.orOff(s.useSenderDomainCheck, s.senderDomainCheckAuthReq,
                 s.senderDomainCheckAuthReq || s.senderDomainCheckUserExistReq, MessageId::senderDomainNeedsCheck);
    checkActions(checks, s.senderDomainCheckActions, MessageId::invalidSenderDomainRefuseMessage,
                 MessageId::invalidSenderDomainEvent);
}

void checkDelays(Checks& checks, SPAMSettings& s) {
    const std::pair<unsigned&, MessageId> delays[] = {{s.transactionDelaySecsConnect, MessageId::connectDelayTooLong},
                                                      {s.transactionDelaySecsHELO, MessageId::heloDelayTooLong},
                                                      {s.transactionDelaySecsMAIL, MessageId::mailFromDelayTooLong},
                                                      {s.transactionDelaySecsRCPT, MessageId::rcptToDelayTooLong}};
    for (const auto& [seconds, error] : delays) checks.orUsual(seconds, seconds <= 30, error);
}

void checkSpamTrap(Checks& checks, SPAMSettings& s) {
    checks.orUsual(s.spamTrapFilePath, !s.spamTrapFilePath.empty(), MessageId::noSpamTrapFile);
    checks.orOff(s.useSpamTrap, s.spamTrapAddresses, !s.spamTrapAddresses.empty(), MessageId::noSpamTrapAddresses);
    checkActions(checks, s.spamTrapActions, MessageId::invalidSpamTrapRefuseMessage, MessageId::invalidSpamTrapEvent);
}

void checkLearningByUsers(Checks& checks, SPAMSettings& s) {
    if (s.useBayesPollModeInterval)
        checks.orUsual(s.bayesPollIntervalMins, s.bayesPollIntervalMins >= 5, MessageId::bayesianPollIntervalTooShort);
    else
        checks.orUsual(s.bayesPollTimeHHMM, isTimeOfDay(s.bayesPollTimeHHMM), MessageId::invalidBayesianPollTime);
    checks.orOff(s.useBayesLearnByUsers, s.bayesLearnFromUsers,
                 !s.bayesLearnFromGroups.empty() || !s.bayesLearnFromUsers.empty(), MessageId::noBayesianLearnUsers);
    checks.orOff(s.useBayesObtainSpamFromDirs, s.bayesObtainSpamFromDirs, !s.bayesObtainSpamFromDirs.empty(),
                 MessageId::noBayesianSpamDirectories);
    if (s.useBayesObtainGoodFromApprDirs)
        checks.orOff(s.useBayesIgnoreGoodDirs, s.bayesIgnoreGoodDirs, !s.bayesIgnoreGoodDirs.empty(),
                     MessageId::noBayesianIgnoreDirectories);
    else
        checks.orAsItIs(s.bayesObtainGoodFromDirs, !s.bayesObtainGoodFromDirs.empty(),
                        MessageId::noBayesianNonSpamDirectories);
}

void checkBayes(Checks& checks, SPAMSettings& s) {
    checks.orUsual(s.bayesSpamDetectedScore, s.bayesSpamDetectedScore <= 100, MessageId::invalidBayesianScore);
    checkActions(checks, s.bayesSpamDetectedActions, MessageId::invalidBayesianRefuseMessage,
                 MessageId::invalidBayesianEvent);
    checks.orUsual(s.bayesMaxTokens, s.bayesMaxTokens >= 5000 && s.bayesMaxTokens <= SPAMSettings::maxBayesTokens,
                   MessageId::invalidBayesianMaxTokens);
    checks.orUsual(s.bayesTokenExpireTime, s.bayesTokenExpireTime > 0, MessageId::bayesianExpireTimeIsZero);
    const bool bySpam = s.useBayesLearnSpamByScore, byGood = s.useBayesLearnGoodByScore;
    checks.orUsual(s.bayesLearnSpamByScore, !bySpam || s.bayesLearnSpamByScore <= 100,
                   MessageId::invalidBayesianLearnSpamScore);
    checks.orUsual(s.bayesLearnGoodByScore, !byGood || s.bayesLearnGoodByScore <= 100,
                   MessageId::invalidBayesianLearnNonSpamScore);
    checks.orOff(s.useBayesLearnGoodByScore, s.bayesLearnGoodByScore,
                 !bySpam || s.bayesLearnSpamByScore >= s.bayesLearnGoodByScore,
                 MessageId::bayesianNonSpamScoreNotBelowSpamScore);
    if (s.useBayesLearnByUsers) checkLearningByUsers(checks, s);
}

std::string_view orDisabled(bool enabled) { return enabled ? "Enabled" : "Disabled"; }

}  // namespace

void SPAMSettings::check(Checks& checks) {
    if (!useSpam) return;
    checks.orOff(useDNS, dns, !dns.empty(), MessageId::noSmtpDNS);
    if (useSpamWhiteList) checkEvent(checks, spamWhiteListEvent, MessageId::invalidWhiteListEvent);
    if (useSpamRBL) checkRBLs(checks, *this);
    if (useDKIM) checkDKIM(checks, *this);
    if (useSPF) checkSPF(checks, *this);
    if (useSpamBlackList)
        checkActions(checks, spamBlackListActions, MessageId::invalidBlackListRefuseMessage,
                     MessageId::invalidBlackListEvent);
    if (useGreyList) checkGreyList(checks, *this);
    checks.orOff(useTarpitting, tarpittingTriggerCount, tarpittingTriggerCount > 0,
                 MessageId::tarpitTriggerCountIsZero);
    if (useSenderDomainCheck) checkSenderDomain(checks, *this);
    if (useTransactionDelays) checkDelays(checks, *this);
    checks.orOff(useHost, hostNames, !hostNames.empty(), MessageId::noHostNames);
    if (useSpamTrap) checkSpamTrap(checks, *this);
    if (useBayes) checkBayes(checks, *this);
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
    // A server writes all keys, also what nobody has chosen.
    if (file.contains("dkimnoneaddcustomevent") && !file.contains("dkimbrokenisnone")) {
        if (bayesIgnoreGoodDirs == ExtensionList(formerIgnoredDirs))
            bayesIgnoreGoodDirs = SPAMSettings().bayesIgnoreGoodDirs;
        for (SpamActions* actions : {&dkimFail, &dkimPermError})
            if (!actions->refuse && !actions->event.add) actions->setSpamFlag = false;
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
        if (!entry.name.empty() && !containsSpamRBLName(entry.name)) spamRBLs.push_back(std::move(entry));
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
