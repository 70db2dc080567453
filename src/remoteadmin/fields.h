#pragma once
#include <concepts>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "address/email_address.h"
#include "address/notice_addresses.h"
#include "core/result.h"
#include "core/settings/password.h"
#include "core/text/extension_list.h"
#include "core/text/json.h"
#include "core/text/line_ends.h"
#include "http/http_body.h"
#include "net/ip_gate.h"

// How a record goes to the browser and comes back. Its table is a function that names each key once, with the member
// and, where the member's type does not tell it, the kind:
//
//     void routeFields(Fields& field, OutgoingRoute& r) {
//         field.choice("method", r.method.value, {"independent", "relay"});
//         field("relayPort", r.relayPort);
//         field("relayPass", r.relayPass);
//     }
//
// `fieldsToJson` walks it for a reply, `fieldsFromForm` for a posted form and `fieldsFromJson` for an object within a
// posted list. The rows run in their order, so a later one may depend on what an earlier one has read.
//
// A table only names its rows. What is to be done with a value stands in a function that the row gets, and runs only in
// the walk that it is for: a reply does none of the work of a save, and whoever asks for the keys alone walks a new
// record without any server.
namespace ovx {

// Whether the JSON flag true and the text "true" are the same, as they are in a few lists.
enum class Strictness { strict, loose };
inline bool isObjectOrNull(const JsonValue& element) { return element.isObject() || element.isNull(); }

// A list is taken whole or not at all: one entry that cannot stand in it, or for which it has no room, is why nothing
// is saved, and the reply names it.
Status refuseEntry(std::string_view key, std::string_view entry);
Status refuseExcess(std::string_view key, std::string_view entry);
Status refuseOutdatedList();  // see `ShownForms::isOutdated`
// What that reply tells; nothing when something else was refused.
struct RefusedEntry {
    std::string_view error;
    JsonValue data;  // "field" and "entry", if it is about one
};
std::optional<RefusedEntry> refusedEntryIn(const Status& refusal);

// What came for one key: the text of a form's field or the member of a JSON object. What is missing or of another type
// reads as false, 0 or empty.
class PostedValue {
public:
    explicit PostedValue(std::string formText) : formText_(std::move(formText)) {}
    explicit PostedValue(const JsonValue& member,
                         Strictness strictness = Strictness::strict)  // it looks into the member
        : member_(&member), loose_(strictness == Strictness::loose) {}

    bool flag() const;        // "true" in any case, or JSON's true
    unsigned number() const;  // a text counts with its leading digits
    int integer() const;
    std::string text() const;
    const JsonValue& json() const;                  // a form's text parsed; null when it is no JSON
    std::vector<const JsonValue*> items() const;    // of a JSON array; they live as long as this
    std::vector<const JsonValue*> objects() const;  // and nulls among them, which count as empty ones
    std::vector<std::string> texts() const;         // the strings among them
    // What these have met that is no list, or not what was asked for. The walk over a table refuses it by itself.
    const std::optional<std::string>& getFault() const { return fault_; }

private:
    std::string formText_;
    const JsonValue* member_ = nullptr;
    bool loose_ = false;
    mutable std::optional<JsonValue> parsed_;
    mutable std::optional<std::string> fault_;
};

// What a key that a form lacks does to its member. Within JSON it always clears; in a form that was shown its record it
// keeps.
enum class Absent { keeps, clears };

// How a list stands in a reply: as an array, or as the JSON text of one inside a string. A form has it as JSON text.
enum class ListForm { array, jsonText };
JsonValue inListForm(JsonValue array, ListForm form);
JsonValue jsonArray(const std::vector<std::string>& texts);  // [] when it is empty, where `jsonList` gives null
template <class Texts>
JsonValue jsonArray(const Texts& texts) {  // of any list of texts or addresses
    JsonValue array = JsonValue::List();
    for (const auto& text : texts)
        if constexpr (std::same_as<decltype(text), const EmailAddress&>)
            array.append(text.getAddress());
        else
            array.append(text);
    return array;
}

// A text with rules of its own, such as `CutText`.
template <class Text>
concept RuledText = requires(const Text& text) {
    { text.str() } -> std::convertible_to<std::string_view>;
    Text(std::string_view());
};

class Fields;
template <class Record, class Table>
JsonValue fieldsToJson(Record record, Table&& table);
template <class Record, class Table>
Status fieldsFromJson(const JsonValue& object, Record& record, Table&& table);
template <class Records, class Table>
JsonValue recordsToJson(const Records& records, Table&& table);
template <class Record, class Table>
JsonValue outlineOf(Table&& table);

// One walk over a table. Each kind of value says here, once, how it is written and how it is read.
class Fields {
public:
    static Fields writing(JsonValue& reply);
    static Fields outlining(JsonValue& reply);  // see `outlineOf`
    static Fields reading(const POSTReader& form, Absent absent);
    static Fields reading(const JsonValue& object, Strictness strictness = Strictness::strict);

    // --- Kinds that the member's type tells ---
    void operator()(std::string_view key, bool& flag);
    void operator()(std::string_view key, unsigned& number);
    void operator()(std::string_view key, int& number);
    void operator()(std::string_view key, std::string& text);
    void operator()(std::string_view key, MultiLineText& text);
    template <std::size_t Most>
    void operator()(std::string_view key, CutLines<Most>& text) {
        shown(key, [&] { return text.str(); });
        posted(key, [&](const PostedValue& value) { text = withLineEnds(value.text()); });
    }
    void operator()(std::string_view key, EmailAddress& address);  // no name is shown; a new address has none
    void operator()(std::string_view key, ExtensionList& lines);   // one string, an item a line
    void operator()(std::string_view key, Password& secret) { password(key, secret.text); }
    // Shown as objects and posted as lines. Patterns for senders, recipients and host names are not shown.
    void operator()(std::string_view key, IPGate& list);
    template <RuledText Text>
    void operator()(std::string_view key, Text& text) {
        shown(key, [&] { return text.str(); });
        posted(key, [&](const PostedValue& value) { text = Text(value.text()); });
    }

    // --- Kinds by name ---
    // A text that is set by a function, such as one of its record's. It may answer a `Status`.
    template <class Set>
    void text(std::string_view key, std::string_view now, Set&& set) {
        shown(key, [&] { return now; });
        posted(key, [&](const PostedValue& value) { return set(value.text()); });
    }
    void password(std::string_view key, std::string& secret);  // shown as the mask, which keeps it when it comes back
    template <RuledText Text>
    void password(std::string_view key, Text& secret) {
        std::string text = secret.str();
        password(key, text);
        secret = Text(text);
    }
    void listedLines(std::string_view key, ExtensionList& list);  // shown as an array and posted as lines
    void ipListWithPatterns(std::string_view key, IPGate& list);
    // Arrays of strings. What they stand for may be texts or addresses, and may be set by a function, as in `text`.
    template <class Texts, class Set>
    void texts(std::string_view key, const Texts& now, ListForm form, Set&& set) {
        shown(key, [&] { return inListForm(jsonArray(now), form); });
        posted(key, [&](const PostedValue& value) { return set(value.texts()); });
    }
    void texts(std::string_view key, std::vector<std::string>& list, ListForm form = ListForm::array);
    void texts(std::string_view key, ExtensionList& list, ListForm form = ListForm::array);
    void texts(std::string_view key, std::vector<EmailAddress>& list, ListForm form = ListForm::array);
    void noticeAddresses(std::string_view key, NoticeAddresses& list);  // a single one may be posted bare

    // A number, flag or enumeration whose values have names, from 0 on. Letter case counts; `otherwise` is for a name
    // that is none of them. A value without a name is shown as `otherwise` too.
    template <class Value>
    void choice(std::string_view key, Value& value, std::initializer_list<std::string_view> names,
                std::type_identity_t<Value> otherwise = {}) {
        shown(key, [&] { return names.begin()[std::size_t(std::size_t(value) < names.size() ? value : otherwise)]; });
        posted(key,
               [&](const PostedValue& name) { value = Value(placeOf(name.text(), names, std::size_t(otherwise))); });
    }

    // A record within the record: an object with a table of its own.
    template <class Record, class Table>
    void nested(std::string_view key, Record& record, Table&& table) {
        shown(key, [&] { return outlines_ ? outlineOf<Record>(table) : fieldsToJson(record, table); });
        posted(key, [&](const PostedValue& value) { return fieldsFromJson(value.json(), record, table); });
    }
    // A list of records with a table of their own. A posted one replaces it: the list is emptied, and `take` gets each
    // element and what stood in the list, to read it and to add or drop it. A failure that it answers is a refusal.
    template <class Records, class Table, class Take>
    void records(std::string_view key, Records& list, Table&& table, Take&& take, ListForm form = ListForm::array) {
        shownRecords(key, list, table, form);
        posted(key, [&](const PostedValue& value) {
            Records stored = std::exchange(list, {});
            for (const JsonValue* element : value.objects())
                if (const Status taken = take(*element, stored); !taken) return taken;
            return Status();
        });
    }

    // --- The two halves of every kind, for keys that go one way or have rules of their own ---
    template <class Write>
    void shown(std::string_view key, Write&& write) {  // `write` answers the value for a reply
        if (reply_) (*reply_)[key] = write();
    }
    template <class Records, class Table>
    void shownRecords(std::string_view key, const Records& list, Table&& table, ListForm form = ListForm::array) {
        using Record = std::remove_cvref_t<decltype(*list.begin())>;
        shown(key, [&] {
            return outlines_ ? JsonValue::List{outlineOf<Record>(table)} : inListForm(recordsToJson(list, table), form);
        });
    }
    template <class Read>
    void posted(std::string_view key, Read&& read) {  // `read` gets a `PostedValue`; it may answer a `Status`
        const auto value = find(key);
        if (!value) return;
        if constexpr (std::is_void_v<decltype(read(*value))>)
            read(*value);
        else
            status_ = read(*value);
        if (status_ && value->getFault()) status_ = refuseEntry(key, *value->getFault());
    }

    bool isPosted(std::string_view key) const;        // false while it writes
    bool outlines() const { return outlines_; }       // it writes all that a reply can have
    const Status& status() const { return status_; }  // after the first refusal nothing more is read

private:
    Fields() = default;
    std::optional<PostedValue> find(std::string_view key) const;
    static std::size_t placeOf(std::string_view name, std::initializer_list<std::string_view> names,
                               std::size_t otherwise);

    // One of the three is set.
    JsonValue* reply_ = nullptr;
    const POSTReader* form_ = nullptr;
    const JsonValue* object_ = nullptr;
    Absent absent_ = Absent::clears;
    Strictness strictness_ = Strictness::strict;
    bool outlines_ = false;
    Status status_;
};

// Tables take their record to change it, so this one walks a copy: move a large one in.
template <class Record, class Table>
JsonValue fieldsToJson(Record record, Table&& table) {
    JsonValue object;
    Fields field = Fields::writing(object);
    table(field, record);
    return object;
}
template <class Records, class Table>
JsonValue recordsToJson(const Records& records, Table&& table) {
    JsonValue array = JsonValue::List();
    for (const auto& record : records) array.append(fieldsToJson(record, table));
    return array;
}

// A reply with every key that one of this record can have, for whoever asks for those and their types: each list of
// records has one, and what has several kinds has the keys of all.
template <class Record, class Table>
JsonValue outlineOf(Table&& table) {
    JsonValue object;
    Fields field = Fields::outlining(object);
    Record record;
    table(field, record);
    return object;
}

// Each answers the first refusal of a row; the record is then half read.
template <class Record, class Table>
Status walkToRead(Fields field, Record& record, Table&& table) {
    table(field, record);
    return field.status();
}
template <class Record, class Table>
Status fieldsFromForm(const POSTReader& form, Record& record, Table&& table, Absent absent = Absent::keeps) {
    return walkToRead(Fields::reading(form, absent), record, table);
}
template <class Record, class Table>
Status fieldsFromJson(const JsonValue& object, Record& record, Table&& table) {
    return walkToRead(Fields::reading(object), record, table);
}

// A new record with what an object says, for tables that refuse nothing.
template <class Record, class Table>
Record recordFromJson(const JsonValue& object, Table&& table, Strictness strictness = Strictness::strict) {
    Record record;
    (void)walkToRead(Fields::reading(object, strictness), record, table);
    return record;
}

}  // namespace ovx
