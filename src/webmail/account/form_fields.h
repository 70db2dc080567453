#pragma once
#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/settings/edited_record.h"
#include "core/text/line_ends.h"
#include "records/store/redirection.h"
#include "webmail/session/web_mail_api_session.h"

// A page says once which keys stand for which fields of its record, and that serves its reply and its form:
//
//     constexpr auto signatureKeys = [](auto& r, auto&& key) { key("useSignatureNew", r.enabled); ... };
//     dataResponse(toJson(signatureKeys, stored));
//     readForm(signatureKeys, api, stored);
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

// What is absent is off, 0 or empty.
struct ReadField {
    const POSTReader& posted;

    void operator()(std::string_view key, bool& value) const { value = posted.isFieldTrue(key); }
    void operator()(std::string_view key, int& value) const { value = textToInt(posted.getField(key)); }
    void operator()(std::string_view key, unsigned& value) const { value = textToULong(posted.getField(key)); }
    void operator()(std::string_view key, EmailAddress& value) const {
        value.clear();
        value.setAddress(posted.getField(key));  // cut, unlike what the constructor takes
    }
    template <std::size_t most>
    void operator()(std::string_view key, CutLines<most>& value) const {
        value = withLineEnds(posted.getField(key));
    }
    template <std::convertible_to<std::string> Text>
    void operator()(std::string_view key, Text& value) const {
        value = toKeep(posted.getField(key));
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

// What a page's form was filled with, or has saved since. A save takes over only what differs from that, into the
// record as it is by then.
template <class Record>
struct ShownRecord {
    std::optional<Record> record, posted;

    static const Record& keep(WebMailApiSession& api, const Record& shown) {
        return api.session().template workingCopy<ShownRecord>().record.emplace(shown);
    }
    template <class Read>
    static void putForm(WebMailApiSession& api, Record& now, Read&& read) {
        auto& shown = api.session().template workingCopy<ShownRecord>();
        EditedRecord<Record> edited(shown.record ? *shown.record : now);
        read(edited.made);
        edited.putInto(now);
        shown.posted = std::move(edited.made);
    }
    static void noteSaved(WebMailApiSession& api) {
        auto& shown = api.session().template workingCopy<ShownRecord>();
        if (shown.record) shown.record = std::move(shown.posted);
        shown.posted.reset();
    }
    // All of that for one record of the account.
    template <class Read>
    static Status saveForm(WebMailApiSession& api, Read&& read) {
        const Status saved = api.account().change<Record>([&](Record& now) {
            putForm(api, now, read);
            return Status();
        });
        if (saved) noteSaved(api);
        return saved;
    }
};

// For showing, never for saving.
template <class Record>
Record orDefault(Result<Record> loaded) {
    return loaded ? std::move(*loaded) : Record();
}

}  // namespace ovx
