// The field tables of a rule and of a scanner, with their conditions and actions.
#include <algorithm>
#include <span>

#include "records/filtering/antivirus_scanner_settings.h"
#include "records/filtering/content_filter_rule_settings.h"
#include "remoteadmin/settings/settings_tables.h"
namespace ovx {
namespace {
using Condition = ContentFilterConditionSettings;
using Action = FilterActionSettings;

// A type of condition or action: its name, and the keys that come with it.
template <class Record>
struct Kind {
    std::string_view name;
    decltype(Record::type) type;
    void (*fields)(Fields&, Record&) = nullptr;
};

// False for a type that has no name and a name that is no type's: nothing is written then, and nothing read.
template <class Record>
bool typeFields(Fields& field, Record& r, std::span<const Kind<Record>> kinds) {
    field.posted("type", [&](const PostedValue& name) {
        const auto named = std::ranges::find(kinds, name.text(), &Kind<Record>::name);
        if (named != kinds.end()) r.type = named->type;
    });
    if (field.outlines()) {
        for (const Kind<Record>& kind : kinds)
            if (kind.fields) kind.fields(field, r);
        r.type = kinds.front().type;
    }
    const auto kind = std::ranges::find(kinds, r.type, &Kind<Record>::type);
    if (kind == kinds.end()) return false;
    field.shown("type", [&] { return kind->name; });
    if (kind->fields) kind->fields(field, r);
    return true;
}

void matchFields(Fields& field, StringCompare& m) {
    field.choice("matchType", m.type.value, {"matches", "contains", "startsWith", "endsWith", "doesNotContain"});
    field.shown("value", [&] { return m.getEditText(); });
    field.posted("value", [&](const PostedValue& lines) { m.setEditText(lines.text()); });
    field("caseSensitive", m.caseSensitive);
    field.shown("list", [&] { return m.useStringList; });
}
template <class Record>
void match(Fields& field, Record& r) {
    field.nested("match", r.match, matchFields);
}

// --- Conditions ---

void count(Fields& field, std::string_view key, unsigned& number) {  // a text is none
    field.shown(key, [&] { return number; });
    field.posted(key, [&](const PostedValue& value) { number = value.json().isInt() ? value.number() : 0; });
}
void size(Fields& field, Condition& c) {
    field("larger", c.sizeLarger);
    count(field, "size", c.sizeValue);
}
void accountQuery(Fields& field, Condition& c) {
    field.choice("who", c.accountQueryWho.value, {"sender", "anyRecipients", "allRecipients"});
    field("accountExists", c.accountQueryExists);
}
void headerLine(Fields& field, Condition& c) {
    field("headerName", c.headerField);
    match(field, c);
}
void applicationResult(Fields& field, Condition& c) {
    field("application", c.application);
    field("arguments", c.arguments);
    field("returnValue", c.returnValue);
    field("hideWindow", c.hideWindow);
}

// clang-format off
constexpr Kind<Condition> conditionKinds[] = {
    {"all",                 ConditionType::allEmails},
    {"smtpSender",          ConditionType::smtpSender,          match},
    {"smtpRecipients",      ConditionType::anySmtpRecipient,    match},
    {"accountExists",       ConditionType::accountsExist,       accountQuery},
    {"hostname",            ConditionType::smtpHostname,        match},
    {"ipAddress",           ConditionType::remoteIPAddress,     match},
    {"rdns",                ConditionType::reverseDnsLookup,    match},
    {"spam",                ConditionType::spamFlagSet},
    {"customEvent",         ConditionType::anyCustomEvent,      match},
    {"bayesScore",          ConditionType::bayesianScore,       size},
    {"containsAttachments", ConditionType::containsAttachments},
    {"attachmentName",      ConditionType::anyAttachmentName,   match},
    {"charset",             ConditionType::anyCharset,          match},
    {"headerLine",          ConditionType::headerLine,          headerLine},
    {"header",              ConditionType::anyHeaderLine,       match},
    {"xHeader",             ConditionType::anyXHeaderLine,      match},
    {"body",                ConditionType::anyBodyTextLine,     match},
    {"message",             ConditionType::anyMessageTextLine,  match},
    {"size",                ConditionType::emailSize,           size},
    {"application",         ConditionType::applicationResult,   applicationResult},
};
// clang-format on

void conditionFields(Fields& field, ContentFilterConditionSettingsEx& c) {
    count(field, "openBrackets", c.openBracketCount);
    count(field, "closeBrackets", c.closeBracketCount);
    if (!typeFields<Condition>(field, c.condition, conditionKinds)) return;
    field.choice("joiner", c.condition.isOr, {"and", "or"});
    field("not", c.condition.negate);
}

// --- Actions ---

// An action keeps the one address that has a key of its own in front of the others.
void firstAddress(Fields& field, std::string_view key, Action& a) {
    if (a.addresses.empty()) a.addresses.emplace_back();
    field(key, a.addresses.front());
}
void addresses(Fields& field, Action& a) { field.texts("addresses", a.addresses); }
void directory(Fields& field, Action& a) { field("directory", a.text1); }
void notice(Fields& field, Action& a) { field("insertBlockedAttachmentMessage", a.flag); }
void sender(Fields& field, Action& a) { field("sender", a.text1); }
void event(Fields& field, Action& a) { field("event", a.text1); }
void newRecipient(Fields& field, Action& a) {
    match(field, a);
    firstAddress(field, "renameTo", a);
}
void header(Fields& field, Action& a) {
    field("headerLine", a.text1);
    field("value", a.text2);
}
void signature(Fields& field, Action& a) {
    field("textSignature", a.text1);
    field("htmlSignature", a.text2);
}
void matchAndNotice(Fields& field, Action& a) {
    match(field, a);
    notice(field, a);
}
void newFileName(Fields& field, Action& a) {
    match(field, a);
    field("renameTo", a.text1);
}
void mail(Fields& field, Action& a) {
    firstAddress(field, "from", a);
    field("subject", a.text1);
    field("body", a.text2);
    field("bodyFile", a.text3);
    field("bodyFromFile", a.flag);
}
void mailAndRecipients(Fields& field, Action& a) {
    mail(field, a);
    field.texts("recipients", std::span(a.addresses).subspan(1), ListForm::array,
                [&](const std::vector<std::string>& recipients) {
                    a.addresses.resize(1);
                    for (const std::string& address : recipients) a.addresses.emplace_back(address);
                });
}
void textForFile(Fields& field, Action& a) {
    field("file", a.text1);
    field("text", a.text2);
}
void application(Fields& field, Action& a) {
    field("application", a.text1);
    field("parameters", a.text2);
    field("hideWindow", a.flag);
}

// clang-format off
constexpr Kind<Action> actionKinds[] = {
    {"redirectTo",                FilterActionType::redirectTo,                      addresses},
    {"addRecipients",             FilterActionType::addRecipients,                   addresses},
    {"renameRecipients",          FilterActionType::renameRecipients,                newRecipient},
    {"removeRecipients",          FilterActionType::removeRecipients,                match},
    {"removeAllRecipients",       FilterActionType::removeAllRecipients},
    {"renameSender",              FilterActionType::renameSender,                    sender},
    {"markAsSpam",                FilterActionType::setSpamFlag},
    {"unmarkAsSpam",              FilterActionType::removeSpamFlag},
    {"addCustomEvent",            FilterActionType::addCustomEvent,                  event},
    {"removeCustomEvent",         FilterActionType::removeCustomEvent,               match},
    {"placeInDirectory",          FilterActionType::placeInAccountDirectory,         directory},
    {"editHeader",                FilterActionType::editHeaderLine,                  header},
    {"addSignature",              FilterActionType::addSignature,                    signature},
    {"stripAttachments",          FilterActionType::stripAttachments,                matchAndNotice},
    {"renameAttachments",         FilterActionType::renameAttachments,               newFileName},
    {"stripAllAttachments",       FilterActionType::stripAllAttachments,             notice},
    {"sendMailTo",                FilterActionType::sendEmail,                       mailAndRecipients},
    {"sendMailToRecipients",      FilterActionType::sendEmailToRecipients,           mail},
    {"sendCopyTo",                FilterActionType::sendCopyTo,                      addresses},
    {"replyWith",                 FilterActionType::replyToEmail,                    mail},
    {"addTextToFile",             FilterActionType::addTextToFile,                   textForFile},
    {"copyAllAttachmentsToDir",   FilterActionType::copyAllAttachmentsToDirectory,   directory},
    {"executeApplication",        FilterActionType::executeApplication,              application},
    {"stopFiltering",             FilterActionType::stopFiltering},
    {"deleteMail",                FilterActionType::deleteEmail},
    {"convertToHtml",             FilterActionType::convertTextContentToHtml},
    // Of scanners alone.
    {"copyAllInfectedPartsToDir", FilterActionType::copyAllInfectedPartsToDirectory, directory},
    {"stripAllInfectedParts",     FilterActionType::stripAllInfectedParts,           notice},
};
// clang-format on

void contentActionFields(Fields& field, ContentFilterActionSettings& a) {
    typeFields<Action>(field, a, std::span(actionKinds).first(filterActionCount));
}

bool hasType(const ContentFilterConditionSettingsEx& c) { return c.condition.type != ConditionType::invalid; }
bool hasType(const Action& a) { return a.type != FilterActionType::invalidAction; }

// Conditions or actions: they stay unless a list is posted. Without one of them a rule would do more than it says.
template <class Part>
void parts(Fields& field, std::string_view key, std::vector<Part>& list, void (*table)(Fields&, Part&)) {
    field.shownRecords(key, list, table);
    field.posted(key, [&](const PostedValue& posted) {
        if (!field.isPosted(key) || !(posted.json().isList() || posted.json().isNull())) return Status();
        list.clear();
        for (const JsonValue* element : posted.items()) {
            if (const Status read = fieldsFromJson(*element, list.emplace_back(), table); !read) return read;
            if (!hasType(list.back())) return refuseEntry(key, writeCompactJson(*element));
        }
        return Status();
    });
}

}  // namespace

void ruleFields(Fields& field, ContentFilterRuleSettings& r) {
    field("enabled", r.enabled);
    field("name", r.name);
    field.shown("originalName", [&] { return r.name; });
    parts(field, "conditions", r.conditions, conditionFields);
    parts(field, "actions", r.actions, contentActionFields);
}

// --- Scanners ---

void antivirusActionFields(Fields& field, AntivirusFilterActionSettings& a) {
    typeFields<Action>(field, a, actionKinds);
}

void scannerProgramFields(Fields& field, AntivirusScannerSettings& s) {
    field("application", s.application);
    field("arguments", s.arguments);
    field.choice("threadPriority", s.scanPriority, {"lower", "normal", "higher"}, s.normal);
    field.choice("returnValueMode", s.checkForFileDeletion, {"returnValue", "fileDeletion"});
    field.shown("returnValue", [&] { return s.getReturnValueText(); });
    field.posted("returnValue", [&](const PostedValue& codes) { (void)s.setReturnValueText(codes.text()); });
    field("hideWindow", s.hideWindow);
    field("failIsVirus", s.useFailureIsVirus);
}

void scannerSetupFields(Fields& field, AntivirusScannerSettings& s) {
    field.choice("scanOrigin", s.scanOrigin, {"incoming", "outgoing", "all"}, s.all);
    field("scanRawEmailData", s.scanEntireMail);
    field("scanBodyParts", s.scanBodyParts);
    scannerProgramFields(field, s);
}

void scannerFields(Fields& field, AntivirusScannerSettings& s) {
    field("enabled", s.enabled);
    field("name", s.name);
    scannerSetupFields(field, s);
    parts(field, "actions", s.actions, antivirusActionFields);
}

}  // namespace ovx
