#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/jobs/shared_places.h"
#include "platform/mutex.h"
namespace ovx {

// The files that are attached to mails which nobody has sent yet. They share room on the disk: when it is full, a mail
// that was left alone loses its files. Any thread may call.
class UnsentFiles {
public:
    explicit UnsentFiles(std::uint64_t all) : places_(all) {}

    // Those of one mail, whose session uses it.
    class OfMail final : public std::enable_shared_from_this<OfMail>, private SharedPlaces::Guest {
    public:
        OfMail(UnsentFiles& all, SharedPlaces::Holder user) : all_(all), user_(std::move(user)) {}
        ~OfMail();

        using Held = std::shared_ptr<void>;
        Held use();  // as long as somebody holds this, nothing is lost
        // Room for a file. Null when there is none.
        Held add(const std::string& path, std::uint64_t size);

    private:
        SharedPlaces::Time idleSince() const override { return uses_ > 0 ? SharedPlaces::cannotGo : lastUse_.load(); }
        void giveWay() override NEEDS_LOCK(all_.lock_);
        void remove(const std::string& path);

        UnsentFiles& all_;
        const SharedPlaces::Holder user_;
        std::atomic<unsigned> uses_{0};
        std::atomic<SharedPlaces::Time> lastUse_{SharedPlaces::Time(0)};
        std::unordered_map<std::string, std::uint64_t> files_ GUARDED_BY(all_.lock_);
        std::uint64_t size_ GUARDED_BY(all_.lock_) = 0;
    };

private:
    platform::Mutex lock_;
    SharedPlaces places_ GUARDED_BY(lock_);
    std::vector<std::string> lost_ GUARDED_BY(lock_);  // to be deleted without the lock
};

}  // namespace ovx
