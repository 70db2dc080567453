#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/settings/checks.h"
#include "core/text/extension_list.h"
#include "net/ip_gate.h"
#include "records/smtp/spam_actions.h"
#include "records/smtp/spam_rbl.h"
namespace ovx {

// A key that says nothing but that the file is not older than it.
struct IsWritten {
    bool operator==(const IsWritten&) const = default;
};
inline void readValue(const SettingsFileIni&, std::string_view, IsWritten&) {}
inline void writeValue(SettingsFileIni& file, std::string_view key, IsWritten, const WriteOptions&) {
    file.setValue(key, "1");
}

// Every anti-spam option of the SMTP service; part of its settings and of their file.
// clang-format off
struct SPAMSettings {
    static constexpr unsigned maxBayesTokens = 1500000;

    bool          useSpam = false;  // the master switch
    bool          useDNS  = false;  // look-ups ask the servers in `dns`, not those of the system
    ExtensionList dns;
    bool          useNeverSpamWhenRelaying = true;  // clients that may relay are exempt

    bool                 useSpamRBL = false;
    std::vector<SPAMRBL> spamRBLs;                   // asked in this order; change it through the operations below
    unsigned             spamRBLTriggerCount = 1;    // that many lists must name the client
    bool                 useSpamRBLBlock     = false;  // a listed client is blocked for a time
    unsigned             spamRBLBlockTimeMins = 60;

    bool        useSpamWhiteList = false;
    IPGate      spamWhiteList;  // clients that are exempt
    CustomEvent spamWhiteListEvent{false, "SPAM-WHITE"};

    bool        useSpamBlackList = false;
    IPGate      spamBlackList;  // clients, senders and recipients
    SpamActions spamBlackListActions{true, "This mail was Black Listed.", true, {false, "SPAM-BLACK"}};

    // A mailing list's footer breaks signatures, so a broken one counts as none (RFC 6376 6.1) unless somebody chooses
    // otherwise.
    bool        useDKIM = false;
    IsWritten   brokenDKIMIsNone;  // older files, which lack it, have another usual value for what follows
    CustomEvent dkimPassEvent{false, "SPAM-DKIM-PASS"};
    SpamActions dkimFail{false, "DKIM failed: ####DKIMRESULTDETAIL####", false, {false, "SPAM-DKIM-FAIL"}};
    SpamActions dkimPermError{false, "DKIM failed: ####DKIMRESULTDETAIL####", false, {false, "SPAM-DKIM-PERMERROR"}};
    CustomEvent dkimTempErrorEvent{false, "SPAM-DKIM-TEMPERROR"};
    CustomEvent dkimNoneEvent{false, "SPAM-DKIM-NONE"};

    // A policy with a mistake, or with more look-ups than are made for one, says nothing against its honest senders.
    bool        useSPF         = false;
    bool        useSPFWhiteIPs = false;
    IPGate      spfWhiteIPs;  // clients that are not checked
    CustomEvent spfPassEvent{false, "SPAM-SPF-PASS"};
    SpamActions spfFail{true, "SPF failed: ####SPFREASON####", true, {false, "SPAM-SPF-FAIL"}};
    SpamActions spfPermError{false, "SPF failed: Invalid domain or DNS record.", true, {false, "SPAM-SPF-PERMERROR"}};
    CustomEvent spfSoftFailEvent{false, "SPAM-SPF-SOFTFAIL"};
    CustomEvent spfNoneEvent{false, "SPAM-SPF-NONE"};
    CustomEvent spfNeutralEvent{false, "SPAM-SPF-NEUTRAL"};
    CustomEvent spfTempErrorEvent{false, "SPAM-SPF-TEMPERROR"};

    bool        useGreyList               = false;
    unsigned    greyListTempFailTimeMins  = 1;
    unsigned    greyListTempAllowTimeMins = 360;
    unsigned    greyListLifeTimeDays      = 36;
    bool        useGreyListWhiteIPs       = false;
    IPGate      greyListWhiteIPs;  // clients that are not checked
    std::string greyListTempRefuseMailMsg = "Temporary email refusal, please try again shortly.";

    bool     useTransactionDelays        = false;
    unsigned transactionDelaySecsConnect = 0;
    unsigned transactionDelaySecsHELO    = 0;
    unsigned transactionDelaySecsMAIL    = 10;
    unsigned transactionDelaySecsRCPT    = 10;

    bool     useTarpitting          = false;  // blocks clients that try recipients who do not exist
    unsigned tarpittingTriggerCount = 30;
    unsigned tarpittingBlockTimeMins = 30;

    bool          useSpamTrap = false;
    ExtensionList spamTrapAddresses;  // with "*" for any text
    std::string   spamTrapFilePath = "config\\spam\\spamtrap.txt";
    SpamActions   spamTrapActions{true, "Your IP has triggered the SPAM Trap.", true, {false, "SPAM-TRAP"}};

    bool        useSenderDomainCheck          = false;  // of senders with one of the server's own domains
    bool        senderDomainCheckAuthReq      = true;
    bool        senderDomainCheckUserExistReq = true;
    SpamActions senderDomainCheckActions{true,
                                         "The sender's domain requires authentication or is not a valid user.",
                                         true,
                                         {false, "SPAM-SENDERDOMAIN"}};

    bool          useBayes                = false;
    unsigned      bayesMaxTokens          = 1000000;
    unsigned      bayesTokenExpireTime    = 60;  // days without use
    unsigned      bayesSpamDetectedScore  = 60;  // all scores are percentages
    SpamActions   bayesSpamDetectedActions{false, "The email scored a high SPAM probability.", true,
                                         {false, "SPAM-BAYES"}};
    bool          useBayesLearnSpamByScore = false;
    unsigned      bayesLearnSpamByScore    = 90;
    bool          useBayesLearnGoodByScore = false;
    unsigned      bayesLearnGoodByScore    = 10;
    bool          useBayesLearnByUsers     = false;  // from their folders
    bool          useBayesPollModeInterval = false;  // else once a day
    unsigned      bayesPollIntervalMins    = 1440;
    std::string   bayesPollTimeHHMM        = "02:30";
    unsigned      bayesLearnByMailsOnlyOfAgeDays = 7;
    ExtensionList bayesLearnFromGroups;
    ExtensionList bayesLearnFromUsers;
    bool          useBayesObtainSpamFromDirs = true;
    ExtensionList bayesObtainSpamFromDirs{"Junk;Junk Items;Junk E-mail;Junk Mail;Junk Email;SPAM"};
    bool          bayesDeleteSpamMailsAfterLearn = false;
    bool          useBayesObtainGoodFromApprDirs = true;  // all but the ignored ones; else only those named below
    bool          useBayesIgnoreGoodDirs         = true;
    ExtensionList bayesIgnoreGoodDirs{
        "Sent;Sent Items;Sent Messages;Sent E-mail;Sent Mail;Sent Email;Deleted;Deleted Items;Deleted Messages;"
        "Deleted E-mail;Deleted Mail;Deleted Email;Trash;Trash Items;Trash E-mail;Trash Mail;Trash Email;Trash Can;"
        "Bin;Drafts;Draft;Templates;Outbox"};
    ExtensionList bayesObtainGoodFromDirs;

    bool          useHost = false;  // blocks clients that call themselves by one of these names
    ExtensionList hostNames{"ylmf-pc"};
    unsigned      hostBlockTimeMins = 1440;

    bool operator==(const SPAMSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("usespam",                  r.useSpam);
        field("usedns",                   r.useDNS);
        field("dns",                      r.dns);
        field("useneverspamwhenrelaying", r.useNeverSpamWhenRelaying);

        field("usespamrbl",           r.useSpamRBL);
        field("spamrbls",             r.spamRBLs);
        field("spamrbltriggercount",  r.spamRBLTriggerCount);
        field("usespamrblblock",      r.useSpamRBLBlock);
        field("spamrblblocktimemins", r.spamRBLBlockTimeMins);

        field("usespamwhitelist", r.useSpamWhiteList);
        field("spamwhitelist",    r.spamWhiteList);
        CustomEvent::eachField(r.spamWhiteListEvent, "spamwhitelist", field);

        field("usespamblacklist", r.useSpamBlackList);
        field("spamblacklist",    r.spamBlackList);
        SpamActions::eachField(r.spamBlackListActions, "spamblacklist", field);

        field("usedkim",          r.useDKIM);
        field("dkimbrokenisnone", r.brokenDKIMIsNone);
        CustomEvent::eachField(r.dkimPassEvent,      "dkimpass",      field);
        SpamActions::eachField(r.dkimFail,           "dkimfail",      field);
        SpamActions::eachField(r.dkimPermError,      "dkimpermerror", field);
        CustomEvent::eachField(r.dkimTempErrorEvent, "dkimtemperror", field);
        CustomEvent::eachField(r.dkimNoneEvent,      "dkimnone",      field);

        field("usespf",         r.useSPF);
        field("usespfwhiteips", r.useSPFWhiteIPs);
        field("spfwhiteips",    r.spfWhiteIPs);
        CustomEvent::eachField(r.spfPassEvent,      "spfpass",        field);
        SpamActions::eachField(r.spfFail,           "spffail",        field);
        SpamActions::eachField(r.spfPermError,      "spfpermerror",   field);
        CustomEvent::eachField(r.spfSoftFailEvent,  "spfsoftfail",    field);
        CustomEvent::eachField(r.spfNoneEvent,      "spfnoneonly",    field);
        CustomEvent::eachField(r.spfNeutralEvent,   "spfneutralonly", field);
        CustomEvent::eachField(r.spfTempErrorEvent, "spftemperror",   field);

        field("usegreylist",               r.useGreyList);
        field("greylisttempfailtimemins",  r.greyListTempFailTimeMins);
        field("greylisttempallowtimemins", r.greyListTempAllowTimeMins);
        field("greylistlifetimedays",      r.greyListLifeTimeDays);
        field("usegreylistwhiteips",       r.useGreyListWhiteIPs);
        field("greylistwhiteips",          r.greyListWhiteIPs);
        field("greylisttemprefusemailmsg", r.greyListTempRefuseMailMsg);

        field("usetransactiondelays",        r.useTransactionDelays);
        field("transactiondelaysecsconnect", r.transactionDelaySecsConnect);
        field("transactiondelaysecshelo",    r.transactionDelaySecsHELO);
        field("transactiondelaysecsmail",    r.transactionDelaySecsMAIL);
        field("transactiondelaysecsrcpt",    r.transactionDelaySecsRCPT);

        field("usetarpitting",           r.useTarpitting);
        field("tarpittingtriggercount",  r.tarpittingTriggerCount);
        field("tarpittingblocktimemins", r.tarpittingBlockTimeMins);

        field("usespamtrap",       r.useSpamTrap);
        field("spamtrapaddresses", r.spamTrapAddresses);
        field("spamtrapfilepath",  r.spamTrapFilePath);
        SpamActions::eachField(r.spamTrapActions, "spamtrap", field);

        field("usesenderdomaincheck",          r.useSenderDomainCheck);
        field("senderdomaincheckauthreq",      r.senderDomainCheckAuthReq);
        field("senderdomaincheckuserexistreq", r.senderDomainCheckUserExistReq);
        SpamActions::eachField(r.senderDomainCheckActions, "senderdomaincheck", field);

        field("usebayes",               r.useBayes);
        field("bayesmaxtokens",         r.bayesMaxTokens);
        field("bayestokenexpiretime",   r.bayesTokenExpireTime);
        field("bayesspamdetectedscore", r.bayesSpamDetectedScore);
        SpamActions::eachField(r.bayesSpamDetectedActions, "bayesspamdetected", field);
        field("usebayeslearnspambyscore",       r.useBayesLearnSpamByScore);
        field("bayeslearnspambyscore",          r.bayesLearnSpamByScore);
        field("usebayeslearngoodbyscore",       r.useBayesLearnGoodByScore);
        field("bayeslearngoodbyscore",          r.bayesLearnGoodByScore);
        field("usebayeslearnbyusers",           r.useBayesLearnByUsers);
        field("usebayespollmodeinterval",       r.useBayesPollModeInterval);
        field("bayespollintervalmins",          r.bayesPollIntervalMins);
        field("bayespolltimehhmm",              r.bayesPollTimeHHMM);
        field("bayeslearnbymailsonlyofagedays", r.bayesLearnByMailsOnlyOfAgeDays);
        field("bayeslearnfromgroups",           r.bayesLearnFromGroups);
        field("bayeslearnfromusers",            r.bayesLearnFromUsers);
        field("usebayesobtainspamfromdirs",     r.useBayesObtainSpamFromDirs);
        field("bayesobtainspamfromdirs",        r.bayesObtainSpamFromDirs);
        field("bayesdeletespammailsafterlearn", r.bayesDeleteSpamMailsAfterLearn);
        field("usebayesobtaingoodfromapprdirs", r.useBayesObtainGoodFromApprDirs);
        field("usebayesignoregooddirs",         r.useBayesIgnoreGoodDirs);
        field("bayesignoregooddirs",            r.bayesIgnoreGoodDirs);
        field("bayesobtaingoodfromdirs",        r.bayesObtainGoodFromDirs);

        field("usehost",           r.useHost);
        field("hostnames",         r.hostNames);
        field("hostblocktimemins", r.hostBlockTimeMins);
    }
    void readValues(const SettingsFileIni& file);  // the keys of earlier versions; drops unusable black lists

    void check(Checks& checks);  // valid while `useSpam` is off
    Status validate() const { return firstFault(*this); }
    std::vector<std::string> describe() const;

    // --- The real-time black lists. An index must be valid.
    Status addSpamRBL(const SPAMRBL& entry) { return storeSpamRBL({}, entry); }
    // In the place of the one named `oldName`, else at the end.
    Status storeSpamRBL(std::string_view oldName, const SPAMRBL& entry);
    Status storeSpamRBLAt(std::size_t index, const SPAMRBL& entry);
    void removeSpamRBL(std::size_t index);
    bool containsSpamRBLName(std::string_view name) const;
    // Each answers where the entry is now. From the first place it moves up to the last, and the other way round.
    std::size_t moveSpamRBLUp(std::size_t index);
    std::size_t moveSpamRBLDown(std::size_t index);
    void moveSpamRBLToTop(std::size_t index);
    void moveSpamRBLToBottom(std::size_t index);

    // --- Levels of protection: each sets the main features and replaces the black lists; the rest stays.
    void applyLevelDisabled();
    void applyLevelMinimal();
    void applyLevelGood();
    void applyLevelMaximum();

private:
    void addSpamRBLPreset(unsigned index);
};
// clang-format on

// What each level promises, as people choose it.
std::string_view spamLevelTextDisabled();
std::string_view spamLevelTextMinimal();
std::string_view spamLevelTextGood();
std::string_view spamLevelTextMaximum();

}  // namespace ovx
