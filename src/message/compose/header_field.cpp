#include "message/compose/header_field.h"

#include <algorithm>
#include <vector>

#include "core/text/base64.h"
#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "message/mime/address_list.h"
#include "message/mime/encoded_words.h"
namespace ovx {
namespace {

constexpr std::size_t longestHeaderLine = 998;
constexpr std::string_view addressFields[] = {"From",   "To",       "Cc",          "Bcc",
                                              "Sender", "Reply-To", "Return-Path", "Disposition-Notification-To"};

// Words of 75 characters at the most; the blanks between them vanish when they are decoded.
std::string encodeWords(std::string_view text) {
    constexpr std::size_t mostBytes = 45;
    std::string out;
    while (!text.empty()) {
        const std::string_view piece = truncateString(text, mostBytes);
        out.append(out.empty() ? "" : " ").append("=?utf-8?B?").append(base64Encode(piece)).append("?=");
        text.remove_prefix(piece.size());
    }
    return out;
}
std::string plainText(std::string text) {
    (void)decodeEncodedWords(text);
    return controlCharactersToBlanks(toUtf8(text));
}

// Nobody here knows what a word of an unknown charset says: it stays, and the text around it is encoded by itself.
std::string encodeText(std::string_view value) {
    std::string out;
    while (!value.empty()) {
        const std::string_view kept = findUndecodableWord(value);
        const std::size_t length = kept.empty() ? value.size() : std::size_t(kept.data() - value.data());
        const std::string text = plainText(std::string(value.substr(0, length)));
        if (containsNonAscii(text) || containsText(text, "=?"))
            out.append(out.empty() ? "" : " ").append(encodeWords(text)).append(kept.empty() ? "" : " ");
        else
            out += text;
        out += kept;
        value.remove_prefix(length + kept.size());
    }
    return out;
}

}  // namespace

bool isFieldNamed(std::string_view field, std::string_view name) {
    const std::size_t colon = field.find(':');
    return colon != field.npos && equalsNoCase(trimRight(field.substr(0, colon)), name);
}

std::string fieldValue(std::string_view field) {
    std::string value;
    for (const std::string& line : splitString(field.substr(field.find(':') + 1), '\n')) {
        const std::string text(trim(withoutLineBreaks(line)));
        if (!value.empty() && !text.empty()) value += ' ';
        value += text;
    }
    return value;
}

std::string encodeHeaderValue(std::string_view fieldName, std::string value) {
    value = controlCharactersToBlanks(value);
    std::string decoded = value;
    const bool isClean = !decodeEncodedWords(decoded) || controlCharactersToBlanks(decoded) == decoded;
    if (!containsNonAscii(value) && isClean) return value;
    std::vector<EmailAddress> addresses;
    if (std::ranges::any_of(addressFields, [&](auto name) { return equalsNoCase(name, fieldName); }))
        parseAddressList(value, addresses);
    std::string list;
    for (const EmailAddress& address : addresses) {
        if (address.empty()) continue;
        const std::string& given = address.getPersonalName();
        const std::string name = findUndecodableWord(given).empty() ? plainText(given) : encodeText(given);
        list += (list.empty() ? "" : ", ") + EmailAddress(address.getAddress(), name).formatForHeader(true);
    }
    return list.empty() ? encodeText(value) : list;
}

std::string foldField(std::string_view field) {
    std::string out;
    while (field.size() > longestHeaderLine) {
        const std::size_t blank = field.find_last_of(" \t", longestHeaderLine);
        if (blank == field.npos || trim(field.substr(0, blank)).empty()) break;
        out.append(field.substr(0, blank)).append("\r\n");
        field.remove_prefix(blank);
    }
    return out.append(field);
}

}  // namespace ovx
