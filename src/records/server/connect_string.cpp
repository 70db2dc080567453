#include "records/server/connect_string.h"

#include <algorithm>
#include <vector>

#include "core/text/strings.h"
namespace ovx {
namespace {

// A value in braces may hold a ";", and a "}" written twice.
std::size_t lengthOfValue(std::string_view rest) {
    std::size_t closing = 0;
    if (trimLeft(rest).starts_with('{')) {
        closing = rest.find('}');
        while (closing != rest.npos && rest.substr(closing).starts_with("}}")) closing = rest.find('}', closing + 2);
    }
    return std::min(rest.find(';', closing), rest.size());
}

template <class Replace>
std::string replacePasswords(std::string_view text, Replace&& replace) {
    std::string out;
    for (std::size_t mark; (mark = text.find_first_of("=;")) != text.npos;) {
        const std::string_view key = trim(text.substr(0, mark));
        const bool hasValue = text[mark] == '=';
        out += text.substr(0, mark + 1);
        text.remove_prefix(mark + 1);
        const std::string_view value = text.substr(0, hasValue ? lengthOfValue(text) : 0);
        const bool isPassword = equalsNoCase(key, "PWD") || equalsNoCase(key, "PASSWORD");
        out += isPassword && !value.empty() ? replace(value) : value;
        text.remove_prefix(value.size());
    }
    return out.append(text);
}

}  // namespace

std::string maskConnectString(std::string_view connectString, std::string_view mask) {
    return replacePasswords(connectString, [&](std::string_view) { return mask; });
}

std::string unmaskConnectString(std::string_view given, std::string_view stored) {
    std::vector<std::string_view> passwords;
    replacePasswords(stored, [&](std::string_view value) { return passwords.emplace_back(value); });
    std::size_t next = 0;
    return replacePasswords(given, [&](std::string_view value) {
        const std::size_t place = next++;
        if (trim(value) != passwordMask) return value;
        return passwords.empty() ? std::string_view() : passwords[std::min(place, passwords.size() - 1)];
    });
}

}  // namespace ovx
