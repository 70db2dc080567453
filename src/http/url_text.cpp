#include "http/url_text.h"

#include <algorithm>

#include "core/text/hex.h"
#include "core/text/strings.h"
namespace ovx {

std::string decodeFormText(std::string_view text) {
    std::string out(text);
    replaceChar(out, '+', ' ');
    decodeEscapedHex(out, '%');
    return out;
}

std::string decodePathText(std::string_view text) {
    std::string out(text);
    decodeEscapedHex(out, '%');
    replaceChar(out, '\r', '#');
    replaceChar(out, '\n', '#');
    return out;
}

QueryParams readQuery(std::string_view query, std::size_t most) {
    QueryParams params;
    while (params.size() < most) {
        const auto equals = query.find('=');
        if (equals == query.npos) break;
        const auto end = query.find('&', equals);
        if (equals > 0)
            params.emplace_back(decodeFormText(query.substr(0, equals)),
                                decodeFormText(query.substr(equals + 1, end == query.npos ? end : end - equals - 1)));
        if (end == query.npos) break;
        query.remove_prefix(end + 1);
    }
    return params;
}

const std::string* findParam(const QueryParams& params, std::string_view name) {
    const auto found = std::ranges::find_if(params, [&](const auto& param) { return equalsNoCase(param.first, name); });
    return found == params.end() ? nullptr : &found->second;
}

}  // namespace ovx
