#include "remoteadmin/fields.h"

#include <algorithm>
#include <climits>

#include "core/settings/password_mask.h"
#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "http/shown_forms.h"
namespace ovx {
namespace {
using IPType = IPGateEntry::Type;

JsonValue ipEntryToJson(const IPGateEntry& entry) {
    constexpr std::string_view typeNames[] = {"ip",      "range",  "ipOfHost",  "reverse",
                                              "localIP", "sender", "recipient", "host"};
    const bool isRange = entry.type == IPType::range;
    return JsonValue::Object{{"type", typeNames[std::size_t(entry.type)]},
                             {"ip", isRange || entry.type == IPType::address ? entry.lower.toString() : ""},
                             {"ipUpper", isRange ? entry.upper.toString() : ""},
                             {"host", entry.host},
                             {"display", entry.getDisplayText()}};
}

void ipList(Fields& field, std::string_view key, IPGate& list, IPType lastShown) {
    field.shown(key, [&] {
        JsonValue array = JsonValue::List();
        if (field.outlines()) array.append(ipEntryToJson({}));
        for (std::size_t i = 0; i < list.getEntryCount(); ++i)
            if (list.getEntry(i).type <= lastShown) array.append(ipEntryToJson(list.getEntry(i)));
        return array;
    });
    field.posted(key, [&](const PostedValue& posted) {
        std::string lines = stripCarriageReturns(posted.text());
        replaceChar(lines, '\n', ';');
        std::string entries;
        for (const std::string& line : splitString(lines, ';')) {
            const std::string_view text = trim(line);
            if (text.empty()) continue;
            if (IPGateEntry entry; !entry.parse(text) || !entry.validate().empty()) return refuseEntry(key, text);
            entries.append(text).append(";");
        }
        list = IPGate(entries);
        return Status();
    });
}

}  // namespace

// --- What was posted ---

// How the log tells them, and the reply.
struct EntryFault {
    MessageId id;
    std::string_view behindKey;
    std::string_view error;
};
constexpr EntryFault isFaulty{MessageId::invalidString, ": ", "errorListEntry"};
constexpr EntryFault isTooMany{MessageId::anErrorOccurred, " has no room for: ", "errorListFull"};

static Status refuse(const EntryFault& fault, std::string_view key, std::string_view entry) {
    constexpr std::size_t longestShown = 200;
    const std::string shown = controlCharactersToBlanks(truncateString(entry, longestShown));
    return {fault.id, std::string(key).append(fault.behindKey).append(toUtf8(shown))};
}
Status refuseEntry(std::string_view key, std::string_view entry) { return refuse(isFaulty, key, entry); }
Status refuseExcess(std::string_view key, std::string_view entry) { return refuse(isTooMany, key, entry); }

constexpr std::string_view outdatedList = "a list was shown before the last login, and may have changed since";
Status refuseOutdatedList() { return {MessageId::anErrorOccurred, std::string(outdatedList)}; }

std::optional<RefusedEntry> refusedEntryIn(const Status& refusal) {
    if (refusal) return {};
    if (refusal.cause() == outdatedList) return RefusedEntry{ShownForms::outdated, {}};
    for (const auto& [id, behindKey, error] : {isFaulty, isTooMany}) {
        const std::size_t end = refusal.cause().find(behindKey);
        if (refusal.error() != id || end == std::string::npos) continue;
        return RefusedEntry{error, JsonValue::Object{{"field", refusal.cause().substr(0, end)},
                                                     {"entry", refusal.cause().substr(end + behindKey.size())}}};
    }
    return {};
}

bool PostedValue::flag() const {
    if (!member_) return equalsNoCase(formText_, "true");
    return member_->asBool(loose_ && member_->viewText() == "true");
}
unsigned PostedValue::number() const {
    return member_ && member_->isNumber() ? member_->asUInt() : textToULong(text());
}
int PostedValue::integer() const {
    if (!member_ || !member_->isNumber()) return textToInt(text());
    return int(std::clamp<std::int64_t>(member_->asInt(), INT_MIN, INT_MAX));
}
std::string PostedValue::text() const {
    if (!member_) return formText_;
    if (loose_ && member_->isBool()) return member_->asBool() ? "true" : "false";
    return member_->asText();
}

const JsonValue& PostedValue::json() const {
    if (member_) return *member_;
    if (!parsed_) parsed_ = parseJson(formText_).value_or(JsonValue());
    return *parsed_;
}
std::vector<const JsonValue*> PostedValue::items() const {
    std::vector<const JsonValue*> items;
    const JsonValue& array = json();
    const std::string_view text = trim(formText_);
    if (!array.isList() && (member_ ? !array.isNull() : !text.empty() && text != "null"))
        fault_ = member_ ? writeCompactJson(array) : formText_;
    for (std::size_t i = 0; array.isList() && i < array.size(); ++i) items.push_back(&array.at(i));
    return items;
}
std::vector<const JsonValue*> PostedValue::objects() const {
    std::vector<const JsonValue*> objects = items();
    std::erase_if(objects, [&](const JsonValue* item) {
        if (!isObjectOrNull(*item) && !fault_) fault_ = writeCompactJson(*item);
        return !isObjectOrNull(*item);
    });
    return objects;
}
std::vector<std::string> PostedValue::texts() const {
    std::vector<std::string> texts;
    for (const JsonValue* item : items())
        if (item->isText())
            texts.push_back(item->asText());
        else if (!fault_)
            fault_ = writeCompactJson(*item);
    return texts;
}

JsonValue inListForm(JsonValue array, ListForm form) {
    if (form == ListForm::jsonText) return writeCompactJson(array);
    return array;
}
JsonValue jsonArray(const std::vector<std::string>& texts) { return JsonValue::List(texts.begin(), texts.end()); }

// --- The walk ---

Fields Fields::writing(JsonValue& reply) {
    Fields walk;
    walk.reply_ = &reply;
    return walk;
}
Fields Fields::outlining(JsonValue& reply) {
    Fields walk = writing(reply);
    walk.outlines_ = true;
    return walk;
}
Fields Fields::reading(const POSTReader& form, Absent absent) {
    Fields walk;
    walk.form_ = &form;
    walk.absent_ = ShownForms::isTokenIn(form) ? Absent::keeps : absent;
    return walk;
}
Fields Fields::reading(const JsonValue& object, Strictness strictness) {
    Fields walk;
    walk.object_ = &object;
    walk.strictness_ = strictness;
    return walk;
}

bool Fields::isPosted(std::string_view key) const {
    return form_ ? form_->hasField(key) : object_ && object_->has(key);
}

std::optional<PostedValue> Fields::find(std::string_view key) const {
    if (reply_ || !status_ || (absent_ == Absent::keeps && !isPosted(key))) return {};
    return form_ ? PostedValue(form_->getField(key)) : PostedValue(object_->get(key), strictness_);
}

std::size_t Fields::placeOf(std::string_view name, std::initializer_list<std::string_view> names,
                            std::size_t otherwise) {
    const auto* found = std::ranges::find(names, name);
    return found == names.end() ? otherwise : std::size_t(found - names.begin());
}

// --- The kinds ---

void Fields::operator()(std::string_view key, bool& flag) {
    shown(key, [&] { return flag; });
    posted(key, [&](const PostedValue& value) { flag = value.flag(); });
}
void Fields::operator()(std::string_view key, unsigned& number) {
    shown(key, [&] { return number; });
    posted(key, [&](const PostedValue& value) { number = value.number(); });
}
void Fields::operator()(std::string_view key, int& number) {
    shown(key, [&] { return number; });
    posted(key, [&](const PostedValue& value) { number = value.integer(); });
}
void Fields::operator()(std::string_view key, std::string& text) {
    shown(key, [&] { return JsonValue(text); });
    posted(key, [&](const PostedValue& value) { text = value.text(); });
}
void Fields::operator()(std::string_view key, MultiLineText& text) {
    shown(key, [&] { return JsonValue(text.text); });
    posted(key, [&](const PostedValue& value) { text.text = withLineEnds(value.text()); });
}
void Fields::operator()(std::string_view key, EmailAddress& address) {
    shown(key, [&] { return address.getAddress(); });
    posted(key, [&](const PostedValue& value) {
        if (const std::string text = value.text(); text != address.getAddress()) address = EmailAddress(text);
    });
}
void Fields::operator()(std::string_view key, ExtensionList& lines) {
    shown(key, [&] { return listToLines(lines); });
    posted(key, [&](const PostedValue& value) { lines = linesToList(value.text()); });
}
void Fields::operator()(std::string_view key, IPGate& list) { ipList(*this, key, list, IPType::localAddress); }
void Fields::ipListWithPatterns(std::string_view key, IPGate& list) { ipList(*this, key, list, IPType::hostPattern); }

void Fields::password(std::string_view key, std::string& secret) {
    shown(key, [&] { return maskPassword(secret); });
    posted(key, [&](const PostedValue& value) { secret = unmaskPassword(value.text(), secret); });
}
void Fields::listedLines(std::string_view key, ExtensionList& list) {
    shown(key, [&] { return jsonArray(list.items()); });
    posted(key, [&](const PostedValue& value) { list = linesToList(value.text()); });
}

void Fields::texts(std::string_view key, std::vector<std::string>& list, ListForm form) {
    texts(key, list, form, [&](std::vector<std::string> posted) { list = std::move(posted); });
}
void Fields::texts(std::string_view key, ExtensionList& list, ListForm form) {
    texts(key, list.items(), form, [&](const std::vector<std::string>& posted) {
        list.clear();
        for (const std::string& text : posted) list.addFromText(text, ';');  // as the next look at the file parts them
    });
}
void Fields::texts(std::string_view key, std::vector<EmailAddress>& list, ListForm form) {
    texts(key, list, form, [&](const std::vector<std::string>& posted) {
        list = std::vector<EmailAddress>(posted.begin(), posted.end());
    });
}
void Fields::noticeAddresses(std::string_view key, NoticeAddresses& list) {
    shown(key, [&] { return inListForm(jsonArray(list.items), ListForm::jsonText); });
    posted(key, [&](const PostedValue& value) {
        const std::string single = value.json().isList() ? "" : value.text();
        list.items.clear();
        for (const std::string& address : single.empty() ? value.texts() : std::vector{single})
            if (!address.empty() && !list.add(address))
                return list.items.size() < list.most ? refuseEntry(key, address) : refuseExcess(key, address);
        return Status();
    });
}

}  // namespace ovx
