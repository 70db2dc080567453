#include "webmail/visitors/captcha_picture.h"

#include <gd.h>

#include <algorithm>
#include <memory>
#include <numbers>
#include <vector>

#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "platform/random.h"
namespace ovx {
namespace {

constexpr const char* font = "/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf";

using Picture = std::unique_ptr<gdImage, decltype(&gdImageDestroy)>;

int randomBelow(int limit) { return int(platform::randomBelow(std::uint32_t(limit))); }

// Where a character stands, from the left end of the code and the middle of the picture.
struct Place {
    int x, y, width, height;
};

std::vector<Place> layOut(std::size_t count, int room) {
    std::vector<Place> places;
    for (int x = 0; places.size() < count;) {
        const int more = randomBelow(16), width = 16 + more, height = 16 + randomBelow(16);
        places.push_back({x, -randomBelow(height), width, height});
        x += more + randomBelow(width) + 20;
    }
    // On a narrow picture they move together: what is cut off cannot be read.
    const int last = places.back().x, mostLast = std::max(room - places.back().width - 24, 0);
    if (last > mostLast)
        for (Place& place : places) place.x = place.x * mostLast / last;
    return places;
}

bool drawCharacter(gdImage& picture, char character, const Place& place, int left) {
    const int grey = randomBelow(80);
    const double angle = (randomBelow(800) - 400) / 1800.0 * std::numbers::pi;
    gdFTStringExtra stretch{};
    stretch.flags = gdFTEX_RESOLUTION;
    stretch.hdpi = 96 * place.width / place.height;
    stretch.vdpi = 96;
    const int baseLine = gdImageSY(&picture) / 2 + place.y + place.height;
    return !gdImageStringFTEx(&picture, nullptr, gdImageColorResolve(&picture, grey, grey, grey), font,
                              place.height * 0.85, angle, left + place.x, baseLine, std::string(1, character).c_str(),
                              &stretch);
}

bool save(gdImage& picture, std::string_view path) {
    int size = 0;
    const std::unique_ptr<void, decltype(&gdFree)> bytes(gdImageJpegPtr(&picture, &size, 75), gdFree);
    platform::File file;
    return bytes && file.open(path, platform::File::Open::createNew) &&
           file.write({static_cast<const char*>(bytes.get()), std::size_t(size)});
}

}  // namespace

std::string_view drawCaptcha(std::string_view code, std::string_view backgroundFolder, std::string_view file) {
    const std::string folder = ensureTrailingBackslash(platform::findAnyCase(backgroundFolder));
    std::vector<std::string> names = platform::listNames(folder).value_or({});
    std::erase_if(names, [](const std::string& name) { return !endsWithNoCase(name, ".jpg"); });
    if (names.empty()) return "Unable to find any background images.";

    std::string bytes = platform::readFile(folder + names[randomBelow(int(names.size()))], INT_MAX).value_or("");
    const Picture picture(bytes.empty() ? nullptr : gdImageCreateFromJpegPtr(int(bytes.size()), bytes.data()),
                          gdImageDestroy);
    if (!picture) return "Unable to load background.";

    static const bool hasFonts = gdFontCacheSetup() == 0;  // once, before two threads can meet there
    const std::vector<Place> places = layOut(code.size(), gdImageSX(picture.get()));
    const int left = (gdImageSX(picture.get()) - places.back().x - places.back().width) / 2;
    for (std::size_t i = 0; i < code.size(); ++i)
        if (!hasFonts || !drawCharacter(*picture, code[i], places[i], left)) return "Unable to allocate resources.";
    return save(*picture, file) ? "" : "Unable write to output file.";
}

}  // namespace ovx
