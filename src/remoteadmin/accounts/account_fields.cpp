#include "remoteadmin/accounts/account_fields.h"

#include <map>

#include "core/text/charsets.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

AddressesInOrder mergeAddresses(const AddressesInOrder& stored, const std::vector<std::string>& posted,
                                unsigned limit) {
    std::map<std::string, EmailAddress, LessNoCase> merged;
    for (const std::string& text : posted)
        if (const EmailAddress* known = stored.find(text)) merged.emplace(text, *known);
    for (const std::string& text : posted) {
        if (!EmailAddress(text).isValid() || (merged.size() >= limit && !merged.contains(text))) continue;
        merged[text].setAddress(text);
    }
    AddressesInOrder list;
    for (auto& [text, address] : merged) list.put(std::move(address));
    return list;
}

}  // namespace

void originalKeys(Fields& field, std::initializer_list<std::string_view> keys) {
    for (const std::string_view key : keys) field.shown(key, [] { return ""; });
}

std::string withCrLf(std::string_view text) {
    std::string lines = stripCarriageReturns(text);
    replaceAll(lines, "\n", "\r\n");
    return lines;
}

void pathField(Fields& field, std::string_view key, const std::string& path, MessageId invalid,
               const std::function<void(const std::string&)>& set) {
    field.shown(key, [&] { return path; });
    field.posted(key, [&](const PostedValue& value) -> Status {
        const std::string text = value.text();
        if (text == toUtf8(path)) return {};
        if (text != controlCharactersToBlanks(text)) return invalid;
        set(text);
        return {};
    });
}

void addressesField(Fields& field, std::string_view key, AddressesInOrder& list, unsigned limit) {
    field.shown(key, [&] {
        JsonValue texts = JsonValue::List();
        for (const EmailAddress& address : list) texts.append(address.getAddress());
        return writeCompactJson(texts);
    });
    field.posted(key, [&](const PostedValue& value) { list = mergeAddresses(list, value.texts(), limit); });
}

}  // namespace ovx
