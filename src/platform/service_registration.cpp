#include "platform/service_registration.h"

#include <algorithm>
#include <chrono>
#include <vector>

#include "platform/child_process.h"
#include "platform/files.h"
#include "platform/system.h"
namespace ovx::platform {
namespace {

std::string unitName(std::string_view service) { return std::string(service) + ".service"; }
std::string unitPath(std::string_view service) { return "/etc/systemd/system/" + unitName(service); }

bool run(std::vector<std::string> arguments) {
    ChildProcess program;
    return program.start({.arguments = std::move(arguments)}) && program.wait(std::chrono::minutes(1)) &&
           program.exitCode() == 0;
}

bool giveFolderToService() { return run({"chown", "-R", "orvexmail:", nativePath(programFolder())}); }

// "KEY=..." at the start of a line gets another value.
void setUnitValue(std::string& unit, std::string_view key, std::string value) {
    const auto line = unit.find("\n" + std::string(key) + "=");
    if (line == unit.npos) return;
    std::replace(value.begin(), value.end(), '\n', ' ');
    const auto begin = line + key.size() + 2;
    unit.replace(begin, std::min(unit.find('\n', begin), unit.size()) - begin, value);
}
// To systemd a "%" begins a placeholder and a "$" a variable.
std::string escapeForUnit(std::string_view text) {
    std::string escaped;
    for (const char c : text) escaped.append(c == '%' || c == '$' ? 2 : 1, c);
    return escaped;
}

}  // namespace

std::string fillServiceUnit(std::string_view unit, const ServiceRegistration& service) {
    const bool isQuoted = service.program.starts_with('"');
    std::string command = isQuoted ? service.program : '"' + nativePath(service.program) + '"';
    if (!service.arguments.empty()) command += ' ' + service.arguments;
    std::string filled = "# " + service.description + '\n' + std::string(unit);
    setUnitValue(filled, "Description", escapeForUnit(service.displayName));
    setUnitValue(filled, "ExecStart", escapeForUnit(command));
    // Whoever installs it runs the server as root, and goes on storing mail that the service's user could not read.
    const std::string folder = command.substr(0, command.rfind('/', command.find('"', 1))) + '"';
    if (const auto start = filled.find("\nExecStart="); start != filled.npos)
        filled.insert(start, "\nExecStartPre=+chown -R --from=root orvexmail: " + escapeForUnit(folder) +
                                 "\nTimeoutStartSec=infinity");
    return filled;
}

bool canRegisterServices() { return folderExists("/run/systemd/system"); }
bool installService(const ServiceRegistration& service) {
    const auto unit = readFile(programFolder() + unitName(service.name));
    if (!unit || !canRegisterServices() || isServiceInstalled(service.name)) return false;
    // The server runs as a user of its own, which owns the program folder with all that lies in it.
    if (!run({"systemd-sysusers", "--inline", "u orvexmail - \"" + service.displayName + "\""}) ||
        !giveFolderToService())
        return false;
    if (!replaceFile(unitPath(service.name), fillServiceUnit(*unit, service))) return false;
    if (run({"systemctl", "daemon-reload"}) && run({"systemctl", "enable", unitName(service.name)})) return true;
    (void)deleteService(service.name);  // or it would count as installed, and never start
    return false;
}
bool isServiceInstalled(std::string_view name) { return canRegisterServices() && fileExists(unitPath(name)); }
bool isServiceRunning(std::string_view name) {
    return isServiceInstalled(name) && run({"systemctl", "is-active", "--quiet", unitName(name)});
}
bool startService(std::string_view name) {
    return isServiceInstalled(name) && giveFolderToService() && run({"systemctl", "start", unitName(name)});
}
bool stopService(std::string_view name) {
    return isServiceRunning(name) && run({"systemctl", "stop", "--no-block", unitName(name)});
}
bool deleteService(std::string_view name) {
    if (!isServiceInstalled(name)) return false;
    const bool disabled = run({"systemctl", "disable", unitName(name)});
    return removeFile(unitPath(name)) && run({"systemctl", "daemon-reload"}) && disabled;
}

}  // namespace ovx::platform
