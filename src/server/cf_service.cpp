#include "server/cf_service.h"

#include "core/random_text.h"
namespace ovx {

CFService::CFService(std::string_view linkName)
    : isAlone_(linkName.empty()), link_(isAlone_ ? randomAlnum(20) : std::string(linkName)) {}
CFService::~CFService() {
    if (isAlone_) link_.removeNames();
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
