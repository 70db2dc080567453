#include "server/service_control.h"

#include <string>

#include "core/jobs/program_runner.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::string_view helper = ".\\svcflip";

bool startHelper(std::string_view target, std::string_view lockFile, std::string_view mode) {
    std::string order;
    for (const auto part : {target, lockFile, mode}) order.append("@").append(part);
    return startDetached({.arguments = {std::string(helper), order}});
}

}  // namespace

bool stopAndRemoveService(std::string_view name) {
    if (!platform::isServiceInstalled(name)) return true;
    if (platform::isServiceRunning(name) && !platform::stopService(name)) return false;
    return platform::deleteService(name);
}

bool switchToApplication(std::string_view program, std::string_view lockFile, bool hide) {
    if (!platform::fileExists(helper) || !platform::fileExists(program)) return false;
    return startHelper(program, lockFile, hide ? "toapplicationhide" : "toapplication");
}
bool switchToService(std::string_view service, std::string_view lockFile) {
    if (!platform::fileExists(helper) || !platform::isServiceInstalled(service)) return false;
    return startHelper(service, lockFile, "toservice");
}

}  // namespace ovx
