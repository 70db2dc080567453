#include "server/desktop.h"

#include <cstdlib>

#include "core/jobs/program_start.h"
#include "platform/module.h"
namespace ovx {

void HeadlessDesktop::showWarning(std::string_view title, std::string_view text) { warnPerson(title, text); }

std::unique_ptr<Desktop> loadDesktop(const DesktopHost& host, std::string& whyNot) {
    const auto isSet = [](const char* variable) {
        const char* value = std::getenv(variable);
        return value && *value;
    };
    std::unique_ptr<Desktop> desktop;
    if (!isSet("DISPLAY") && !isSet("WAYLAND_DISPLAY")) return desktop;
    if (void* open = platform::loadFunction("ovxdesktop.so", "ovxOpenDesktop", whyNot))
        reinterpret_cast<decltype(&ovxOpenDesktop)>(open)(host, desktop, whyNot);
    return desktop;
}

}  // namespace ovx
