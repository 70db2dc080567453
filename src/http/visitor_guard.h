#pragma once
#include "http/http_api.h"
#include "service/anti_hammering.h"
namespace ovx {

// Whoever guesses through a web service is counted like everybody else. But any page that somebody opens can have his
// browser send wrong logins here: these count apart, and keep out only what other sites' pages send.
class VisitorGuard {
public:
    VisitorGuard(AntiHammering& all, const HTTPCall& call) : all_(all), call_(call) {}

    bool isBlocked() const {
        return all_.isBlocked(call_.remoteIp, call_.localIp) ||
               (isFromOtherSite() && all_.otherSites.isBlocked(call_.remoteIp, call_.localIp));
    }
    void recordFailure(const SaslLogin& login) const {
        (isFromOtherSite() ? all_.otherSites : all_).recordFailure(call_.remoteIp, login);
    }

private:
    bool isFromOtherSite() const { return call_.request.isFromOtherSite(); }

    AntiHammering& all_;
    const HTTPCall& call_;
};

}  // namespace ovx
