#pragma once
#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/text/line_ends.h"
#include "records/store/redirection.h"
#include "webmail/session/web_mail_api_session.h"

// A page says once which keys stand for which fields of its record, and that serves its reply and its form:
//
//     constexpr auto signatureKeys = [](auto& r, auto&& key) { key("useSignatureNew", r.enabled); ... };
//     dataResponse(toJson(signatureKeys, stored));
//     readForm(signatureKeys, api, made);
namespace ovx {

struct ShowField {
    JsonValue::Object& json;

    template <class Value>
    void operator()(std::string_view key, const Value& value) const {
        if constexpr (requires { value.str(); })
            json.insert_or_assign(std::string(key), value.str());
        else if constexpr (std::same_as<Value, EmailAddress>)
            json.insert_or_assign(std::string(key), value.getAddress());
        else
            json.insert_or_assign(std::string(key), value);
    }
};

// Settings do not count towards the account's size, so a text that has no limit of its own gets this one.
inline std::string toKeep(std::string_view text) { return std::string(truncateString(text, 102400)); }

struct ReadField {
    const POSTReader& posted;

    template <class Value>
    void operator()(std::string_view key, Value& value) const {
        if (ShownForms::isToldBy(posted, key)) read(posted.getField(key), value);
    }

private:
    static void read(const std::string& text, bool& value) { value = equalsNoCase(text, "true"); }
    static void read(const std::string& text, int& value) { value = textToInt(text); }
    static void read(const std::string& text, unsigned& value) { value = textToULong(text); }
    static void read(const std::string& text, EmailAddress& value) {
        value.clear();
        value.setAddress(text);  // cut, unlike what the constructor takes
    }
    template <std::size_t most>
    static void read(const std::string& text, CutLines<most>& value) {
        value = withLineEnds(text);
    }
    template <std::convertible_to<std::string> Text>
    static void read(const std::string& text, Text& value) {
        value = toKeep(text);
    }
};

JsonValue::Object toJson(const auto& keys, const auto& record, JsonValue::Object json = {}) {
    keys(record, ShowField{json});
    return json;
}
// Every key, off, 0 or empty: for whoever lacks the right to see more.
template <class Record>
JsonValue::Object toBlankJson(const auto& keys, JsonValue::Object json = {}) {
    for (const auto& [key, value] : toJson(keys, Record()))
        json.emplace(key, value.isBool() ? JsonValue(false) : value.isNumber() ? JsonValue(0) : JsonValue(""));
    return json;
}
void readForm(const auto& keys, const WebMailApi& api, auto& record) { keys(record, ReadField{api.posted()}); }

// "2,0,2,x" as 2, 0: each once and the highest first, so that they can be removed one after the other.
std::vector<std::size_t> readIndexes(std::string_view text);

std::string joinAddresses(const auto& addresses, char separator) {
    std::string text;
    for (const EmailAddress& address : addresses) (text += address.getAddress()) += separator;
    return text.substr(0, text.size() - 1);
}

// In place of those that it has, which may be more than are allowed now. Stops at the first that it refuses; a repeated
// one counts once.
Status setAddresses(Redirection& redirection, std::string_view list, char separator);

// What somebody has made of a record that he was shown, into the account's as it is by now. What he left alone is no
// reason to refuse anything.
template <class Record>
Status saveChange(AccountControl& account, const Record& shown, const Record& made) {
    if (shown == made) return {};
    return account.change<Record>([&](Record& now) {
        putChange(shown, made, now);
        return Status();
    });
}

// The same for a form that is about one record.
template <class Record, class Read>
Status saveForm(WebMailApiSession& api, Read&& read) {
    EditedRecord<Record> edited;
    const Status saved = api.account().change<Record>([&](Record& now) {
        edited = api.shown().edit(api.posted(), now);
        read(edited.made);
        edited.putInto(now);
        return Status();
    });
    if (saved) api.shown().goOn(api.posted(), std::move(edited.made));
    return saved;
}

// Of what a POST is about, where a page edits one item after the other.
template <class Record>
std::string tokenOf(const WebMailApiSession& api) {
    return ShownForms::isTokenIn(api.posted()) ? api.field(ShownForms::key) : api.shown().lastToken<Record>();
}

// For showing, never for saving.
template <class Record>
Record orDefault(Result<Record> loaded) {
    return loaded ? std::move(*loaded) : Record();
}

}  // namespace ovx
