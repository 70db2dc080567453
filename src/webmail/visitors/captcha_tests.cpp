#include "webmail/visitors/captcha_tests.h"

#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/random.h"
namespace ovx {
namespace {

using namespace std::chrono_literals;

std::string makeCode() {
    constexpr std::string_view unmistakable = "3456789ABCDEFGHJKMNPQRSTUVWXY";
    std::string code(CaptchaTests::codeLength, ' ');
    for (char& c : code) c = unmistakable[platform::randomBelow(unmistakable.size())];
    return code;
}

}  // namespace

CaptchaTests::~CaptchaTests() {
    while (!captchas_.empty()) remove(captchas_.begin());
}

CaptchaTests::Made CaptchaTests::createCaptcha(const std::optional<IPAddress>& address,
                                               std::string_view backgroundFolder) {
    const std::string code = makeCode();
    Made reserved = reserve(address, code);
    if (!reserved.id) return reserved;
    const std::string_view error = draw_(code, backgroundFolder, pathOf(reserved.id));

    std::scoped_lock hold(lock_);
    const auto captcha = captchas_.find(reserved.id);
    if (!error.empty()) {
        remove(captcha);
        return {.errorText = error, .news = std::move(reserved.news)};
    }
    captcha->second.isDrawn = true;
    return reserved;
}

CaptchaTests::Made CaptchaTests::reserve(const std::optional<IPAddress>& address, const std::string& code) {
    std::scoped_lock hold(lock_);
    purgeExpired();
    std::uint32_t id = 0;
    do id = 1 + platform::randomBelow(1'999'999'999);
    while (captchas_.contains(id));
    const std::string client = address ? SharedPlaces::strangersAt(*address) : uintToString(id);
    std::string news = places_.reduce(client, maxPerAddress - 1, leastLife);
    if (places_.heldBy(client) >= maxPerAddress)
        return {.errorText = "Unable to generate another captcha image for your IP.", .news = std::move(news)};
    const auto captcha = captchas_.try_emplace(id, *this, id, code).first;
    const SharedPlaces::Answer answer = places_.enter(captcha->second, {client});
    news += answer.news;
    if (answer) return {.id = id, .news = std::move(news)};
    captchas_.erase(captcha);
    return {.errorText = "Unable to allocate resources for captcha image.", .news = std::move(news)};
}

std::optional<std::string> CaptchaTests::getImagePath(std::uint32_t id) {
    std::scoped_lock hold(lock_);
    if (findDrawn(id) == captchas_.end()) return {};
    return pathOf(id);
}

bool CaptchaTests::verify(std::uint32_t id, std::string_view answer) {
    std::scoped_lock hold(lock_);
    const auto captcha = findDrawn(id);
    if (captcha == captchas_.end()) return false;
    const bool isRight = equalsNoCase(answer, captcha->second.code);
    remove(captcha);
    return isRight;
}

CaptchaTests::Captchas::iterator CaptchaTests::findDrawn(std::uint32_t id) {
    purgeExpired();
    const auto captcha = captchas_.find(id);
    return captcha != captchas_.end() && captcha->second.isDrawn ? captcha : captchas_.end();
}

CaptchaTests::Captchas::iterator CaptchaTests::remove(Captchas::iterator captcha) {
    (void)platform::removeFile(pathOf(captcha->first));
    places_.leave(captcha->second);
    return captchas_.erase(captcha);
}

void CaptchaTests::purgeExpired() {
    const auto now = platform::steadyNow();
    if (now - lastPurge_ <= 1s) return;
    lastPurge_ = now;
    for (auto i = captchas_.begin(); i != captchas_.end();)
        i = i->second.isDrawn && now - i->second.created >= lifetime + 1s ? remove(i) : std::next(i);
}

std::string CaptchaTests::pathOf(std::uint32_t id) const {
    return imageFolder_ + "captchatest_" + uintToString(id) + ".jpg";
}

}  // namespace ovx
