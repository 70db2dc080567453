#include "http/large_replies.h"

#include <utility>

#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {

LargeReplies::Reply::Reply(LargeReplies& all, SharedPlaces::Holder user, std::string path)
    : all_(all), user_(std::move(user)), path_(std::move(path)), since_(platform::steadyNow()) {}

LargeReplies::Reply::~Reply() {
    std::scoped_lock hold(all_.lock_);
    all_.places_.leave(*this);
}

bool LargeReplies::Reply::grow(std::uint64_t size) {
    std::scoped_lock hold(all_.lock_);
    since_ = platform::steadyNow();
    return bool(all_.places_.enter(*this, user_, size));
}

void LargeReplies::Reply::sendBy(SharedPlaces::Guest* connection) {
    std::scoped_lock hold(all_.lock_);
    connection_ = connection;
}

void LargeReplies::Reply::giveWay() {
    if (connection_) connection_->giveWay();
    if (!path_.empty()) (void)platform::removeFile(path_);
}

}  // namespace ovx
