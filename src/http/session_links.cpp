#include "http/session_links.h"

#include <algorithm>

#include "core/crypto/digests.h"
#include "core/text/escapes.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "http/http_request.h"
namespace ovx {
namespace {

constexpr std::size_t startLength = 16, proofLength = 32;

const std::string* findKey(const QueryParams& params) {
    const auto key = std::ranges::find(params, SessionLinks::keyName, &QueryParams::value_type::first);
    return key == params.end() ? nullptr : &key->second;
}

}  // namespace

AddressPieces takeAddressApart(std::string_view address) {
    address = address.substr(0, address.find('#'));
    if (const auto scheme = address.find("://"); scheme < address.find_first_of("/?"))
        address.remove_prefix(std::min(address.find_first_of("/?", scheme + 3), address.size()));
    const std::size_t question = std::min(address.find('?'), address.size());
    return {address.substr(0, question), address.substr(std::min(question + 1, address.size()))};
}

SessionLinks::SessionLinks(std::string_view sessionId)
    : sessionId_(sessionId), start_(bytesToHex(hmac(DigestType::sha256, sessionId_, "links")).substr(0, startLength)) {}

std::string SessionLinks::makeKey(std::string_view path, const QueryParams& params) const {
    std::string what = toLowerCase(path);
    replaceChar(what, '\\', '/');
    for (const auto& [name, value] : params)
        if (name != keyName) what.append(1, '\0').append(name).append(1, '\0').append(value);
    return start_ + bytesToHex(hmac(DigestType::sha256, sessionId_, what)).substr(0, proofLength);
}

std::string SessionLinks::make(std::string_view path, const QueryParams& params) const {
    std::string link(path);
    link.append("?").append(keyName).append("=").append(makeKey(path, params));
    for (const auto& [name, value] : params) link.append("&").append(name).append("=").append(urlEscape(value));
    return link;
}

bool SessionLinks::isMadeHere(std::string_view path, const QueryParams& params) const {
    const std::string* key = findKey(params);
    return key && key->starts_with(start_) && equalSecrets(*key, makeKey(path, params));
}

bool SessionLinks::isMadeHere(const HTTPReq& request) const {
    return isMadeHere(request.getPath(), request.getQueryParams());
}

std::optional<QueryParams> SessionLinks::read(std::string_view path, std::string_view address) const {
    const AddressPieces pieces = takeAddressApart(address);
    if (!equalsNoCase(pieces.path, path)) return {};
    QueryParams params = readQuery(pieces.query, HTTPReq::queryParamLimit);
    if (!isMadeHere(path, params)) return {};
    return params;
}

}  // namespace ovx
