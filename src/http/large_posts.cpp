#include "http/large_posts.h"

#include "platform/clock.h"
namespace ovx {

LargePosts::Place LargePosts::enter(const std::string& user, std::uint64_t size, const platform::WakeUp& stop,
                                    std::chrono::milliseconds patience) {
    const auto end = platform::steadyNow() + patience;
    platform::WakeUp more;
    while (!takeRoom(user, size, more)) {
        const bool woken = platform::waitForAny({&more, &stop}, end - platform::steadyNow());
        std::scoped_lock hold(lock_);
        std::erase(waiting_, &more);
        if (!woken || stop.isSet()) return nullptr;
        more.clear();
    }
    return {this, [user, size](LargePosts* posts) { posts->leave(user, size); }};
}

bool LargePosts::takeRoom(const std::string& user, std::uint64_t size, platform::WakeUp& whenThereIsMore) {
    std::scoped_lock hold(lock_);
    std::uint64_t& bytes = bytes_[user];
    const bool fits = bytes == 0 || bytes + size <= mostAtOnce;
    if (fits)
        bytes += size;
    else
        waiting_.push_back(&whenThereIsMore);
    return fits;
}

void LargePosts::leave(const std::string& user, std::uint64_t size) {
    std::scoped_lock hold(lock_);
    if ((bytes_[user] -= size) == 0) bytes_.erase(user);
    for (platform::WakeUp* one : waiting_) one->set();
}

}  // namespace ovx
