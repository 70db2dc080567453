#pragma once
#include <string>
#include <string_view>
namespace ovx::platform {

// Programs that the machine starts by itself. Where no systemd runs nothing is installed, and every call is false.
struct ServiceRegistration {
    std::string name, displayName, description;
    std::string program, arguments;  // the program's path may stand in double quotes
};
bool canRegisterServices();
// Each answers why not, in a sentence for a person, or nothing when all is well. A service whose user cannot reach the
// program folder is not installed, and the installed one should not take the place of a server that runs.
[[nodiscard]] std::string installService(const ServiceRegistration& service);
[[nodiscard]] std::string whyServiceCannotStart();
bool isServiceInstalled(std::string_view name);
bool isServiceRunning(std::string_view name);
// Gives the program folder to the service's user again first: somebody else may have run the server meanwhile.
[[nodiscard]] bool startService(std::string_view name);
[[nodiscard]] bool stopService(std::string_view name);  // does not wait; false when it does not run
[[nodiscard]] bool deleteService(std::string_view name);

// The text of a systemd unit with the values of this service in place of its own.
std::string fillServiceUnit(std::string_view unit, const ServiceRegistration& service);

}  // namespace ovx::platform
