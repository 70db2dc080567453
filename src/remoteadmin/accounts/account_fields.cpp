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

void pathField(Fields& field, std::string_view key, const std::string& path, MessageId invalid,
               const std::function<void(const std::string&)>& set) {
    field.text(key, path, [&](const std::string& text) -> Status {
        if (text == toUtf8(path)) return {};
        if (text != controlCharactersToBlanks(text)) return invalid;
        set(text);
        return {};
    });
}

void addressesField(Fields& field, std::string_view key, AddressesInOrder& list, unsigned limit) {
    field.texts(key, list, ListForm::jsonText, [&](const std::vector<std::string>& posted) {
        list = mergeAddresses(list, posted, limit);
        for (const std::string& text : posted)
            if (!text.empty() && !list.find(text))
                return EmailAddress(text).isValid() ? refuseExcess(key, text) : refuseEntry(key, text);
        return Status();
    });
}

}  // namespace ovx
