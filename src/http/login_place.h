#pragma once
#include "http/http_api.h"
#include "service/anti_hammering.h"
namespace ovx {

// Any page that somebody opens can have his browser send wrong logins here. These count apart, and shut out only what
// other sites' pages send.
inline LoginPlace loginPlaceOf(const HTTPCall& call, bool isGuarded) {
    return {.remote = call.remoteIp,
            .local = call.localIp,
            .isGuarded = isGuarded,
            .agent = call.request.isFromOtherSite() ? "pages of other sites" : ""};
}

}  // namespace ovx
