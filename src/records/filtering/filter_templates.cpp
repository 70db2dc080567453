#include "records/filtering/filter_templates.h"

#include <array>
namespace ovx {
namespace {

using Condition = ContentFilterConditionSettings;

constexpr std::string_view junkFolder = "Junk E-mail";
constexpr std::array<std::string_view, ruleTemplateCount> ruleNames = {
    "Move SPAM to Junk E-mail folder", "Attachment blocking",
    "Add signature to outgoing email", "Send copy of all email",
    "Send copy of all incoming email", "Send copy of all outgoing email",
    "Strip all attachments",           "Copy all attachments to directory",
    "Log all email traffic",
};

// Names that end in a dot count too.
constexpr std::string_view blockedNames =
    ".dat;.exe;.pif;.scr;.com;.ade;.adp;.bas;.bat;.chm;.cmd;.cpl;.hlp;.hta;.inf;.ins;.isp;.js;.jse;.lnk;.mda;.mdb;.mde;"
    ".mdz;.msc;.msi;.msp;.mst;.pcd;.reg;.sct;.shs;.url;.vb;.vbe;.vbs;.wsc;.wsf;.wsh;.";

constexpr std::string_view trafficLog = "config\\logs\\mail_info.txt";
constexpr std::string_view trafficLine =
    "####CURRENTTIME#### -> ####FROMIP#### -> From=[####FROMADDRESS####], To=[####TOADDRESSCOMMALIST####]\r\n";

// What the sender of a stripped message is told.
struct Notification {
    std::string_view subject, whatItHad, removed, outcome;
};
constexpr Notification blockedAttachments = {
    "Email System Error - Blocked Attachments Found", "blocked attachment types", "Removed Attachments",
    "The email was still successfully delivered but the blocked attachments were removed."};
constexpr Notification anyAttachments = {
    "Email System Error - Attachments Found", "blocked attachment types", "Removed Attachments",
    "The mail was still successfully delivered but the blocked attachments were removed."};
constexpr Notification infectedParts = {
    "Email System Error - Infected Email Found", "infected parts", "Removed Parts",
    "The mail was still successfully delivered but the infected parts were removed."};

template <class Action>
Action replyWith(const Notification& about) {
    std::string body = "An email was sent that contained ";
    body.append(about.whatItHad)
        .append(
            "...\r\n\r\nFrom:    ####FROMADDRESS####\r\nTo:      ####TOADDRESSCOMMALIST####\r\n"
            "Sent:    ####SENTTIME####\r\nSubject: ####SUBJECT####\r\n\r\n")
        .append(about.removed)
        .append(":\r\n####STRIPPEDPARTSLIST####\r\n\r\n")
        .append(about.outcome)
        .append("\r\n");
    Action action;
    action.type = FilterActionType::replyToEmail;
    action.addresses = {EmailAddress("####ADMINEMAIL####")};
    action.text1.text = about.subject;
    action.text2.text = body;
    return action;
}
template <class Action>
Action markSubject(std::string_view mark) {
    Action action;
    action.type = FilterActionType::editHeaderLine;
    action.text1.text = "Subject";
    action.text2.text = std::string(mark) + " ####SUBJECT####";
    return action;
}

Condition condition(ConditionType type) {
    Condition made;
    made.type = type;
    return made;
}
Condition accountsExist(Condition::Who who, bool exists) {
    Condition made = condition(ConditionType::accountsExist);
    made.accountQueryWho.value = who;
    made.accountQueryExists = exists;
    return made;
}
Condition attachmentName(unsigned how, std::string_view text, bool isList) {
    Condition made = condition(ConditionType::anyAttachmentName);
    made.match.type.value = how;
    made.match.setText(text);
    made.match.useStringList = isList;
    return made;
}

ContentFilterActionSettings action(FilterActionType type, std::string_view text1 = {}, std::string_view text2 = {}) {
    ContentFilterActionSettings made;
    made.type = type;
    made.text1.text = text1;
    made.text2.text = text2;
    return made;
}
ContentFilterActionSettings strip(const StringCompare& match) {
    ContentFilterActionSettings made = action(FilterActionType::stripAttachments);
    made.match = match;
    made.flag = true;
    return made;
}
ContentFilterActionSettings stripAll() {
    ContentFilterActionSettings made = action(FilterActionType::stripAllAttachments);
    made.flag = true;
    return made;
}
ContentFilterActionSettings sendCopyTo(std::string_view address) {
    ContentFilterActionSettings made = action(FilterActionType::sendCopyTo);
    made.addresses = {EmailAddress(address)};
    return made;
}
ContentFilterActionSettings addSignature(std::string_view signature) {
    const std::string line(76, '_'), text(signature);
    return action(FilterActionType::addSignature, line + "\r\n" + text,
                  "<html><body>\r\n<p>" + line + "<br>\r\n" + text + "</p>\r\n</body></html>");
}

bool fill(ContentFilterRuleSettings& rule, const std::vector<Condition>& conditions,
          const std::vector<ContentFilterActionSettings>& actions) {
    for (const Condition& one : conditions)
        if (!rule.addCondition({one})) return false;
    for (const ContentFilterActionSettings& one : actions)
        if (!rule.addAction(one)) return false;
    return true;
}
bool fillAttachmentBlocking(ContentFilterRuleSettings& rule, bool notify) {
    const Condition blocked = attachmentName(StringCompare::endsWith, blockedNames, true);
    Condition withoutDot = attachmentName(StringCompare::doesNotContain, ".", false);
    withoutDot.isOr = true;
    std::vector actions = {strip(blocked.match), strip(withoutDot.match)};
    if (notify) actions.push_back(replyWith<ContentFilterActionSettings>(blockedAttachments));
    actions.push_back(markSubject<ContentFilterActionSettings>("<BADEXT>"));
    return fill(rule, {blocked, withoutDot}, actions);
}

}  // namespace

std::string_view ruleTemplateName(unsigned index) {
    return index < ruleNames.size() ? ruleNames[index] : "Invalid Rule";
}

bool applyRuleTemplate(unsigned index, ContentFilterRuleSettings& rule, const RuleTemplateAnswers& given) {
    using Type = FilterActionType;
    rule = {};
    rule.name = ruleTemplateName(index);
    const Condition toOthers = accountsExist(Condition::allRecipients, false);
    switch (index) {
        case 0:
            return fill(rule, {condition(ConditionType::spamFlagSet)},
                        {action(Type::placeInAccountDirectory, junkFolder)});
        case 1: return fillAttachmentBlocking(rule, given.notify);
        case 2: return fill(rule, {toOthers}, {addSignature(given.message)});
        case 3: return fill(rule, {condition(ConditionType::allEmails)}, {sendCopyTo(given.address)});
        case 4: return fill(rule, {accountsExist(Condition::anyRecipient, true)}, {sendCopyTo(given.address)});
        case 5: return fill(rule, {toOthers}, {sendCopyTo(given.address)});
        case 6: {
            std::vector actions = {stripAll()};
            if (given.notify) actions.push_back(replyWith<ContentFilterActionSettings>(anyAttachments));
            return fill(rule, {condition(ConditionType::containsAttachments)}, actions);
        }
        case 7:
            return fill(rule, {condition(ConditionType::containsAttachments)},
                        {action(Type::copyAllAttachmentsToDirectory, given.directory)});
        case 8:
            return fill(rule, {condition(ConditionType::allEmails)},
                        {action(Type::addTextToFile, trafficLog, trafficLine)});
        default: return false;
    }
}

std::string_view scannerTemplateName(unsigned index) { return index == 0 ? "Default Scanner" : "Invalid Scanner"; }

bool applyScannerTemplate(unsigned index, AntivirusScannerSettings& scanner, bool notify) {
    using Action = AntivirusFilterActionSettings;
    scanner = {};
    scanner.name = scannerTemplateName(index);
    scanner.useFailureIsVirus = false;
    if (index != 0) return false;
    Action strip;
    strip.type = FilterActionType::stripAllInfectedParts;
    strip.flag = true;
    return scanner.addAction(strip) && (!notify || scanner.addAction(replyWith<Action>(infectedParts))) &&
           scanner.addAction(markSubject<Action>("<VIRUS>"));
}

}  // namespace ovx
