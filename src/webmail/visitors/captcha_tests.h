#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/jobs/shared_places.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "webmail/visitors/captcha_picture.h"
namespace ovx {

// The captchas that wait for their answer: pictures of a short code, each good for one try within five minutes. Any
// thread may call; nobody waits while a picture is drawn.
class CaptchaTests {
public:
    static constexpr std::size_t maxPending = 1000, maxPerAddress = 100, codeLength = 6;
    static constexpr std::chrono::seconds lifetime{300};
    // Unless others need its place: the pictures in a mail can ask for many in its reader's name, and he still wants to
    // log in.
    static constexpr std::chrono::seconds leastLife{10};

    using Draw = std::function<decltype(drawCaptcha)>;
    explicit CaptchaTests(std::string_view imageFolder, Draw draw = drawCaptcha)
        : imageFolder_(imageFolder), draw_(std::move(draw)) {}
    ~CaptchaTests();

    struct Made {
        std::uint32_t id = 0;  // 0: there is none, and the text says why
        std::string_view errorText = {};
        std::string news = {};  // for the log, when there are no more
    };
    // For the client at that address; for none where many clients share one.
    Made createCaptcha(const std::optional<IPAddress>& client, std::string_view backgroundFolder);
    std::optional<std::string> getImagePath(std::uint32_t id);
    bool verify(std::uint32_t id, std::string_view answer);  // in any letter case; right or wrong, it is used up

private:
    struct Captcha final : SharedPlaces::Guest {
        Captcha(CaptchaTests& tests, std::uint32_t number, std::string text)
            : all(tests), id(number), code(std::move(text)) {}
        SharedPlaces::Time idleSince() const override { return isDrawn ? created + leastLife : SharedPlaces::cannotGo; }
        void giveWay() override NEEDS_LOCK(all.lock_) { all.remove(all.captchas_.find(id)); }

        CaptchaTests& all;
        const std::uint32_t id;
        const std::string code;
        const std::chrono::milliseconds created = platform::steadyNow();
        bool isDrawn = false;  // until then it only holds its number and its place
    };
    using Captchas = std::unordered_map<std::uint32_t, Captcha>;
    Made reserve(const std::optional<IPAddress>& address, const std::string& code);
    Captchas::iterator findDrawn(std::uint32_t id) NEEDS_LOCK(lock_);
    Captchas::iterator remove(Captchas::iterator captcha) NEEDS_LOCK(lock_);
    void purgeExpired() NEEDS_LOCK(lock_);
    std::string pathOf(std::uint32_t id) const;

    const std::string imageFolder_;
    const Draw draw_;
    platform::Mutex lock_;
    Captchas captchas_ GUARDED_BY(lock_);
    SharedPlaces places_ GUARDED_BY(lock_){maxPending};
    std::chrono::milliseconds lastPurge_ GUARDED_BY(lock_){0};
};

}  // namespace ovx
