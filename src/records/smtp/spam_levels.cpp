// The four levels of protection. Each builds on the one below it.
#include "records/smtp/spam_settings.h"
namespace ovx {

void SPAMSettings::addSpamRBLPreset(unsigned index) {
    SPAMRBL entry;
    applySpamRBLPreset(index, entry);
    (void)addSpamRBL(entry);
}

void SPAMSettings::applyLevelDisabled() {
    useSpam = useSpamBlackList = useSpamRBL = useDKIM = useSPF = useGreyList = false;
    useTransactionDelays = useTarpitting = useHost = useSpamTrap = useSenderDomainCheck = false;
    spamRBLs.clear();
    spamRBLTriggerCount = 1;
}

void SPAMSettings::applyLevelMinimal() {
    applyLevelDisabled();
    useSpam = useSpamBlackList = useSpamRBL = useDKIM = useSPF = useTarpitting = useHost = true;
    dkimFail.refuse = dkimFail.setSpamFlag = dkimPermError.refuse = dkimPermError.setSpamFlag = false;
    spfPermError.refuse = false;
    spfPermError.setSpamFlag = true;
    for (const unsigned preset : {1, 2, 3, 4, 5, 6, 7, 9}) addSpamRBLPreset(preset);
    spamRBLTriggerCount = 3;
    tarpittingTriggerCount = 50;
    tarpittingBlockTimeMins = 30;
}

void SPAMSettings::applyLevelGood() {
    applyLevelMinimal();
    addSpamRBLPreset(8);
    spamRBLTriggerCount = 2;
    useGreyList = true;
    greyListTempFailTimeMins = 1;
    greyListTempAllowTimeMins = 360;
    greyListLifeTimeDays = 36;
    tarpittingTriggerCount = 30;
}

void SPAMSettings::applyLevelMaximum() {
    applyLevelGood();
    spamRBLTriggerCount = 1;
    greyListTempFailTimeMins = 60;
    greyListTempAllowTimeMins = 180;
    useTransactionDelays = true;
    transactionDelaySecsConnect = transactionDelaySecsHELO = 2;
    transactionDelaySecsMAIL = transactionDelaySecsRCPT = 10;
    tarpittingBlockTimeMins = 60;
    useSpamTrap = !spamTrapAddresses.empty();  // without an address it would be refused
    useSenderDomainCheck = senderDomainCheckAuthReq = senderDomainCheckUserExistReq = true;
}

std::string_view spamLevelTextDisabled() { return "All SPAM features are disabled."; }
std::string_view spamLevelTextMinimal() { return "Minimal protection intended for a very low false positive rate."; }
std::string_view spamLevelTextGood() { return "Good protection with a low false positive rate."; }
std::string_view spamLevelTextMaximum() {
    return "Maximum protection but with an increased risk of high false positives (consider setting 'SPAM Flag' for "
           "Content Filtering).";
}

}  // namespace ovx
