#pragma once
#include <cstdint>
#include <string>

#include "core/jobs/shared_places.h"
#include "platform/mutex.h"
namespace ovx {

// What was made for browsers and is not with them yet: pages, in files until somebody fetches them, and replies on
// their way. There is room for so much of it. What nobody fetches or reads gives way to what somebody wants. Any thread
// may call.
class LargeReplies {
public:
    explicit LargeReplies(std::uint64_t all) : places_(all) {}

    // The room of one of them, for as long as it lives.
    class Reply final : SharedPlaces::Guest {
    public:
        Reply(LargeReplies& all, SharedPlaces::Holder user, std::string path = {});  // of its file, if it has one
        ~Reply();
        [[nodiscard]] bool grow(std::uint64_t size);  // false when there is no room
        // From now on it idles when its client reads nothing. The connection lives longer than this.
        void sendBy(SharedPlaces::Guest* connection);

    private:
        SharedPlaces::Time idleSince() const override { return connection_ ? connection_->idleSince() : since_; }
        void giveWay() override;

        LargeReplies& all_;
        const SharedPlaces::Holder user_;
        const std::string path_;
        SharedPlaces::Guest* connection_ = nullptr;  // guarded, as what follows, by the lock of all
        SharedPlaces::Time since_;
    };

private:
    platform::Mutex lock_;
    SharedPlaces places_ GUARDED_BY(lock_);
};

}  // namespace ovx
