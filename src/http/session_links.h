#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "http/url_text.h"
namespace ovx {
class HTTPReq;

// Browsers fetch pictures and downloads by their addresses alone, and addresses get around: people copy and send them,
// and histories and logs keep them. So none has the id of a session in it. It has a key instead, which opens this one
// address, changes nothing and ends with the session.
class SessionLinks {
public:
    static constexpr std::string_view keyName = "key";

    explicit SessionLinks(std::string_view sessionId);

    // "/EmailAttachment?key=...&uid=5&cid=logo"
    std::string make(std::string_view path, const QueryParams& params) const;
    // The parameters of a link that this session has made to that path, whatever host stands in front; nothing for any
    // other address.
    std::optional<QueryParams> read(std::string_view path, std::string_view address) const;
    bool isMadeHere(const HTTPReq& request) const;

private:
    std::string makeKey(std::string_view path, const QueryParams& params) const;
    bool isMadeHere(std::string_view path, const QueryParams& params) const;

    const std::string sessionId_;
    const std::string start_;  // of all its keys
};

// "/a/b" and "a=1" of "http://host/a/b?a=1#c"
struct AddressPieces {
    std::string_view path, query;
};
AddressPieces takeAddressApart(std::string_view address);

}  // namespace ovx
