#include "server/cf_service.h"

#include "core/crypto/random_text.h"
namespace ovx {

CFService::CFService(std::string_view linkName) : link_(linkName.empty() ? randomAlnum(20) : std::string(linkName)) {
    (void)letGo();        // finds the lock by its name
    link_.removeNames();  // both ends have it open: nothing is left behind, however they end
}

bool CFService::requestClose() {
    if (!link_.close.acquire(std::chrono::seconds(1))) return false;
    return link_.signs.write(lastSign_.text());  // it looks when it hears something
}

void CFService::sign(const SignOfLife& sign) {
    if (sign == lastSign_ && !nextSign_.isExpired()) return;
    if (link_.signs.write(sign.text())) lastSign_ = sign;
    nextSign_.set();
}

}  // namespace ovx
