#include "platform/service_registration.h"

#include <algorithm>
#include <chrono>
#include <vector>

#include "platform/child_process.h"
#include "platform/files.h"
#include "platform/public_files.h"
#include "platform/system.h"
namespace ovx::platform {
namespace {

std::string unitName(std::string_view service) { return std::string(service) + ".service"; }
std::string unitPath(std::string_view service) { return "/etc/systemd/system/" + unitName(service); }

constexpr std::chrono::milliseconds briefly = std::chrono::minutes(1);
constexpr auto asLongAsItTakes = std::chrono::hours(24 * 365);  // a large mail store has many files

bool run(std::vector<std::string> arguments, std::chrono::milliseconds limit = briefly) {
    ChildProcess program;
    return program.start({.arguments = std::move(arguments)}) && program.wait(limit) && program.exitCode() == 0;
}

bool giveFolderToService() { return run({"chown", "-R", "orvexmail:", nativePath(programFolder())}, asLongAsItTakes); }

// "KEY=..." at the start of a line gets another value.
void setUnitValue(std::string& unit, std::string_view key, std::string value) {
    const auto line = unit.find("\n" + std::string(key) + "=");
    if (line == unit.npos) return;
    std::replace(value.begin(), value.end(), '\n', ' ');
    const auto begin = line + key.size() + 2;
    unit.replace(begin, std::min(unit.find('\n', begin), unit.size()) - begin, value);
}
// To systemd a "%" begins a placeholder everywhere, and in commands a "$" a variable.
std::string escapeForUnit(std::string_view text, std::string_view special = "%") {
    std::string escaped;
    for (const char c : text) escaped.append(special.find(c) == special.npos ? 1 : 2, c);
    return escaped;
}

}  // namespace

std::string fillServiceUnit(std::string_view unit, const ServiceRegistration& service) {
    constexpr std::string_view inCommands = "%$";
    const bool isQuoted = service.program.starts_with('"');
    std::string command = isQuoted ? service.program : '"' + nativePath(service.program) + '"';
    if (!service.arguments.empty()) command += ' ' + service.arguments;
    const std::string folder = command.substr(0, command.rfind('/', command.find('"', 1))) + '"';
    std::string filled = "# " + service.description + '\n' + std::string(unit);
    setUnitValue(filled, "Description", escapeForUnit(service.displayName));
    for (const std::string_view before : {"ExecStartPre", "ExecReload"})  // of that, the first of its two
        setUnitValue(filled, before, "-+chown -R --from=root orvexmail: " + escapeForUnit(folder, inCommands));
    setUnitValue(filled, "ExecStart", escapeForUnit(command, inCommands));
    setUnitValue(filled, "ReadWritePaths", escapeForUnit(folder));
    return filled;
}

bool canRegisterServices() { return folderExists("/run/systemd/system"); }

// The folder itself will be the service's own.
std::string whyServiceCannotStart() {
    const std::string folder = nativePath(programFolder());
    for (const std::string_view hidden : {"/tmp/", "/var/tmp/"})
        if (folder.starts_with(hidden))
            return "A service sees another " + std::string(hidden) + " than everybody else.";
    for (std::size_t end = folder.find('/', 1); end != folder.npos && end + 1 < folder.size();
         end = folder.find('/', end + 1)) {
        const std::string above = folder.substr(0, end);
        if (!run({"setpriv", "--reuid=orvexmail", "--regid=orvexmail", "--clear-groups", "test", "-x", above}))
            return "The service's user \"orvexmail\" may not enter " + above + ".";
    }
    return {};
}

std::string installService(const ServiceRegistration& service) {
    const std::string name = unitName(service.name);
    const auto unit = readFile(programFolder() + name);
    if (!canRegisterServices() || isServiceInstalled(service.name))
        return "It is installed already, or has no systemd.";
    if (!unit) return name + ": " + unit.cause().text() + ".";
    // The server runs as a user of its own, which owns the program folder with all that lies in it.
    if (!run({"systemd-sysusers", "--inline", "u orvexmail - \"" + service.displayName + "\""}))
        return "The user \"orvexmail\" cannot be made.";
    if (std::string whyNot = whyServiceCannotStart(); !whyNot.empty()) return whyNot;
    if (!giveFolderToService()) return "The program folder cannot be given to the user \"orvexmail\".";
    const auto written = replaceFile(unitPath(service.name), fillServiceUnit(*unit, service));
    if (!written) return unitPath(service.name) + ": " + written.cause().text() + ".";
    (void)letEverybodyRead(unitPath(service.name));
    if (run({"systemctl", "daemon-reload"}) && run({"systemctl", "enable", name})) return {};
    (void)deleteService(service.name);  // or it would count as installed, and never start
    return "\"systemctl enable " + name + "\" has failed.";
}
bool isServiceInstalled(std::string_view name) { return canRegisterServices() && fileExists(unitPath(name)); }
bool isServiceRunning(std::string_view name) {
    return isServiceInstalled(name) && run({"systemctl", "is-active", "--quiet", unitName(name)});
}
bool startService(std::string_view name) {
    return isServiceInstalled(name) && giveFolderToService() &&
           run({"systemctl", "start", unitName(name)}, asLongAsItTakes);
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
