#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey spamErrors[] = {
    {MessageId::noSmtpDNS,                             "errorSpamNoDNS"},
    {MessageId::invalidWhiteListEvent,                 "errorSpamWhiteListCustomEvent"},
    {MessageId::rblTriggerCountIsZero,                 "errorSpamRblTriggerCount"},
    {MessageId::rblBlockTimeIsZero,                    "errorSpamRblBlockTime"},
    {MessageId::invalidDkimPassEvent,                  "errorSpamDkimPASSCustomEvent"},
    {MessageId::invalidDkimFailRefuseMessage,          "errorSpamDkimFAILRejectMsg"},
    {MessageId::invalidDkimPermErrorRefuseMessage,     "errorSpamDkimPERMERRORRejectMsg"},
    {MessageId::invalidDkimPermErrorEvent,             "errorSpamDkimPERMERRORCustomEvent"},
    {MessageId::invalidDkimTempErrorEvent,             "errorSpamDkimTEMPERRORCustomEvent"},
    {MessageId::invalidDkimNoneEvent,                  "errorSpamDkimNONECustomEvent"},
    {MessageId::invalidSpfPassEvent,                   "errorSpamSpfPASSCustomEvent"},
    {MessageId::invalidSpfFailRefuseMessage,           "errorSpamSpfFAILRejectMsg"},
    {MessageId::invalidSpfFailEvent,                   "errorSpamSpfFAILCustomEvent"},
    {MessageId::invalidSpfPermErrorRefuseMessage,      "errorSpamSpfPERMERRORRejectMsg"},
    {MessageId::invalidSpfPermErrorEvent,              "errorSpamSpfPERMERRORCustomEvent"},
    {MessageId::invalidSpfTempErrorEvent,              "errorSpamSpfTEMPERRORCustomEvent"},
    {MessageId::invalidSpfSoftFailEvent,               "errorSpamSpfSOFTFAILCustomEvent"},
    {MessageId::invalidSpfNoneEvent,                   "errorSpamSpfNONECustomEvent"},
    {MessageId::invalidSpfNeutralEvent,                "errorSpamSpfNEUTRALCustomEvent"},
    {MessageId::invalidBlackListRefuseMessage,         "errorSpamBlackListRejectMsg"},
    {MessageId::invalidBlackListEvent,                 "errorSpamBlackListCustomEvent"},
    {MessageId::invalidGreyListFailTime,               "errorSpamGreyFailTime"},
    {MessageId::greyListAllowTimeTooShort,             "errorSpamGreyAllowTime"},
    {MessageId::invalidGreyListRefuseMessage,          "errorSpamGreyRejectMsg"},
    {MessageId::tarpitTriggerCountIsZero,              "errorSpamTarpitTriggerCount"},
    {MessageId::senderDomainNeedsCheck,                "errorSpamSenderDomainNoChecks"},
    {MessageId::invalidSenderDomainRefuseMessage,      "errorSpamSenderDomainRejectMsg"},
    {MessageId::invalidSenderDomainEvent,              "errorSpamSenderDomainCustomEvent"},
    {MessageId::connectDelayTooLong,                   "errorSpamDelayOnConnect"},
    {MessageId::heloDelayTooLong,                      "errorSpamDelayOnHELO"},
    {MessageId::mailFromDelayTooLong,                  "errorSpamDelayOnMAIL"},
    {MessageId::rcptToDelayTooLong,                    "errorSpamDelayOnRCPT"},
    {MessageId::noHostNames,                           "errorSpamHostNoHosts"},
    {MessageId::noSpamTrapFile,                        "errorSpamTrapFilePath"},
    {MessageId::noSpamTrapAddresses,                   "errorSpamTrapAddresses"},
    {MessageId::invalidSpamTrapRefuseMessage,          "errorSpamTrapRejectMsg"},
    {MessageId::invalidSpamTrapEvent,                  "errorSpamTrapCustomEvent"},
    {MessageId::invalidBayesianScore,                  "errorSpamBayesScore"},
    {MessageId::invalidBayesianRefuseMessage,          "errorSpamBayesRejectMsg"},
    {MessageId::invalidBayesianEvent,                  "errorSpamBayesCustomEvent"},
    {MessageId::invalidBayesianMaxTokens,              "errorSpamBayesMaxTokens"},
    {MessageId::bayesianExpireTimeIsZero,              "errorSpamBayesTokenExpireTime"},
    {MessageId::invalidBayesianLearnSpamScore,         "errorSpamBayesSpamLearnScore"},
    {MessageId::invalidBayesianLearnNonSpamScore,      "errorSpamBayesGoodLearnScore"},
    {MessageId::bayesianNonSpamScoreNotBelowSpamScore, "errorSpamBayesGoodScoreTooHigh"},
    {MessageId::invalidBayesianPollTime,               "errorSpamBayesPollTime"},
    {MessageId::bayesianPollIntervalTooShort,          "errorSpamBayesPollInterval"},
    {MessageId::noBayesianLearnUsers,                  "errorSpamBayesNoUsersOrGroups"},
    {MessageId::noBayesianSpamDirectories,             "errorSpamBayesSpamAccountDirs"},
    {MessageId::noBayesianIgnoreDirectories,           "errorSpamBayesIgnoreGoodAccountDirs"},
    {MessageId::noBayesianNonSpamDirectories,          "errorSpamBayesGoodAccountDirs"},
};
// clang-format on

// A check has its name in the keys of its actions twice: after "use", and in front.
struct CheckName {
    std::string afterUse, inFront;
};
void eventFields(Fields& field, const CheckName& check, CustomEvent& event) {
    field("use" + check.afterUse + "AddCustomEvent", event.add);
    field(check.inFront + "AddCustomEvent", event.text);
}
void actionFields(Fields& field, const CheckName& check, SpamActions& actions) {
    field("use" + check.afterUse + "RefuseMail", actions.refuse);
    field(check.inFront + "RefuseMailMsg", actions.refuseText);
    field(check.inFront + "SetFlagSPAM", actions.setSpamFlag);
    eventFields(field, check, actions.event);
}

// clang-format off
void listFields(Fields& field, SPAMSettings& s) {
    field("useSPAMWhiteList",                 s.useSpamWhiteList);
    field.ipListWithPatterns("spamWhiteList", s.spamWhiteList);
    eventFields(field, {"SPAMWhiteList", "spamWhiteList"}, s.spamWhiteListEvent);

    field("useSPAMBlackList",                 s.useSpamBlackList);
    field.ipListWithPatterns("spamBlackList", s.spamBlackList);
    actionFields(field, {"SPAMBlackList", "spamBlackList"}, s.spamBlackListActions);

    field("useSPAMRBL",           s.useSpamRBL);
    field("spamRBLTriggerCount",  s.spamRBLTriggerCount);
    field("useSPAMRBLBlock",      s.useSpamRBLBlock);
    field("spamRBLBlockTimeMins", s.spamRBLBlockTimeMins);
    field.records("spamRBLs", s.spamRBLs, rblFields, [&](const JsonValue& element, const auto&) {
        const auto list = recordFromJson<SPAMRBL>(element, rblFields);
        const bool isThere = s.containsSpamRBLName(list.name) || s.addSpamRBL(list);
        return isThere ? Status() : refuseEntry("spamRBLs", list.name);
    });
}

void senderFields(Fields& field, SPAMSettings& s) {
    field("useDKIM", s.useDKIM);
    eventFields(field,  {"DKIMPASS",      "dkimPASS"},      s.dkimPassEvent);
    actionFields(field, {"DKIMFAIL",      "dkimFAIL"},      s.dkimFail);
    actionFields(field, {"DKIMPERMERROR", "dkimPERMERROR"}, s.dkimPermError);
    eventFields(field,  {"DKIMTEMPERROR", "dkimTEMPERROR"}, s.dkimTempErrorEvent);
    eventFields(field,  {"DKIMNONE",      "dkimNONE"},      s.dkimNoneEvent);

    field("useSPF",                          s.useSPF);
    field("useSPFWhiteList",                 s.useSPFWhiteIPs);
    field.ipListWithPatterns("spfWhiteList", s.spfWhiteIPs);
    eventFields(field,  {"SPFPASS",      "spfPASS"},      s.spfPassEvent);
    actionFields(field, {"SPFFAIL",      "spfFAIL"},      s.spfFail);
    actionFields(field, {"SPFPERMERROR", "spfPERMERROR"}, s.spfPermError);
    eventFields(field,  {"SPFTEMPERROR", "spfTEMPERROR"}, s.spfTempErrorEvent);
    eventFields(field,  {"SPFSOFTFAIL",  "spfSOFTFAIL"},  s.spfSoftFailEvent);
    eventFields(field,  {"SPFNONE",      "spfNONE"},      s.spfNoneEvent);
    eventFields(field,  {"SPFNEUTRAL",   "spfNEUTRAL"},   s.spfNeutralEvent);

    field("useSenderDomainCheck",          s.useSenderDomainCheck);
    field("senderDomainCheckAuthReq",      s.senderDomainCheckAuthReq);
    field("senderDomainCheckUserExistReq", s.senderDomainCheckUserExistReq);
    actionFields(field, {"SenderDomainCheck", "senderDomainCheck"}, s.senderDomainCheckActions);
}

void behaviourFields(Fields& field, SPAMSettings& s) {
    field("useGreyList",                         s.useGreyList);
    field("greyListTempFailTimeMins",            s.greyListTempFailTimeMins);
    field("greyListTempAllowTimeMins",           s.greyListTempAllowTimeMins);
    field("greyListLifeTimeDays",                s.greyListLifeTimeDays);
    field("greyListTempRefuseMailMsg",           s.greyListTempRefuseMailMsg);
    field("useGreyListWhiteIPs",                 s.useGreyListWhiteIPs);
    field.ipListWithPatterns("greyListWhiteIPs", s.greyListWhiteIPs);

    field("useTarpitting",           s.useTarpitting);
    field("tarpittingTriggerCount",  s.tarpittingTriggerCount);
    field("tarpittingBlockTimeMins", s.tarpittingBlockTimeMins);

    field("useTransactionDelays",        s.useTransactionDelays);
    field("transactionDelaySecsConnect", s.transactionDelaySecsConnect);
    field("transactionDelaySecsHELO",    s.transactionDelaySecsHELO);
    field("transactionDelaySecsMAIL",    s.transactionDelaySecsMAIL);
    field("transactionDelaySecsRCPT",    s.transactionDelaySecsRCPT);

    field("useHost",               s.useHost);
    field.listedLines("hostNames", s.hostNames);
    field("hostBlockTimeMins",     s.hostBlockTimeMins);

    field("useSPAMTrap",                   s.useSpamTrap);
    field.listedLines("spamTrapAddresses", s.spamTrapAddresses);
    field("spamTrapFilePath",              s.spamTrapFilePath);
    actionFields(field, {"SPAMTrap", "spamTrap"}, s.spamTrapActions);
}

void bayesFields(Fields& field, SPAMSettings& s) {
    field("useBayes",               s.useBayes);
    field("bayesMaxTokens",         s.bayesMaxTokens);
    field("bayesTokenExpireTime",   s.bayesTokenExpireTime);
    field("bayesSPAMDetectedScore", s.bayesSpamDetectedScore);
    actionFields(field, {"BayesSPAMDetected", "bayesSPAMDetected"}, s.bayesSpamDetectedActions);

    field("useBayesLearnSPAMByScore",            s.useBayesLearnSpamByScore);
    field("bayesLearnSPAMByScore",               s.bayesLearnSpamByScore);
    field("useBayesLearnGoodByScore",            s.useBayesLearnGoodByScore);
    field("bayesLearnGoodByScore",               s.bayesLearnGoodByScore);
    field("useBayesLearnByUsers",                s.useBayesLearnByUsers);
    field("useBayesPollModeInterval",            s.useBayesPollModeInterval);
    field("bayesPollIntervalMins",               s.bayesPollIntervalMins);
    field("bayesPollTimeHHMM",                   s.bayesPollTimeHHMM);
    field("bayesLearnByMailsOnlyOfAgeDays",      s.bayesLearnByMailsOnlyOfAgeDays);
    field.listedLines("bayesLearnFromGroups",    s.bayesLearnFromGroups);
    field.listedLines("bayesLearnFromUsers",     s.bayesLearnFromUsers);
    field("useBayesObtainSPAMFromDirs",          s.useBayesObtainSpamFromDirs);
    field.listedLines("bayesObtainSPAMFromDirs", s.bayesObtainSpamFromDirs);
    field("bayesDeleteSPAMMailsAfterLearn",      s.bayesDeleteSpamMailsAfterLearn);
    field("useBayesObtainGoodFromApprDirs",      s.useBayesObtainGoodFromApprDirs);
    field("useBayesIgnoreGoodDirs",              s.useBayesIgnoreGoodDirs);
    field.listedLines("bayesIgnoreGoodDirs",     s.bayesIgnoreGoodDirs);
    field.listedLines("bayesObtainGoodFromDirs", s.bayesObtainGoodFromDirs);
}
// clang-format on

}  // namespace

// clang-format off
void rblFields(Fields& field, SPAMRBL& r) {
    field("enabled",           r.enabled);
    field("name",              r.name);
    field("useIP4",            r.useIP4);
    field("dnsLookupStr",      r.dnsLookupStr);
    field("useIP6",            r.useIP6);
    field("ip6DnsLookupStr",   r.ip6DNSLookupStr);
    field("rejectMsg",         r.rejectMsg);
    field("useSetFlagSPAM",    r.setSpamFlag);
    field("useRefuseMails",    r.refuseEmails);
    field("useAddCustomEvent", r.event.add);
    field("addCustomEvent",    r.event.text);
}

void spamFields(Fields& field, SPAMSettings& s) {
    field("useSPAM",                  s.useSpam);
    field("useDNS",                   s.useDNS);
    field("dns",                      s.dns);
    field("useNeverSPAMWhenRelaying", s.useNeverSpamWhenRelaying);
    listFields(field, s);
    senderFields(field, s);
    behaviourFields(field, s);
    bayesFields(field, s);
}
// clang-format on

static void spamTable(Fields& field, SMTPSettings& s) { spamFields(field, s.spam); }
BaseVM getSPAM(RAApi& api) { return showSettings<SMTPSettings>(api, spamTable); }
BaseVM postSPAM(RAApi& api) {
    return answerSave(api, "Update SPAM Settings", updateFromForm<SMTPSettings>(api, spamTable), spamErrors);
}

}  // namespace ovx
