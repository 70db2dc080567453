// Starts the server in its other form, once the one that runs has let go of its lock file.
//
//     svcflip @SERVICE@sync@toservice
//     svcflip @/path/of/ovxloader@sync@toapplication            or "toapplicationhide", which is the same here
#include <QMessageBox>
#include <optional>
#include <thread>

#include "core/files/lock_file.h"
#include "core/jobs/program_runner.h"
#include "core/jobs/program_start.h"
#include "core/logs/logging.h"
#include "gui/display.h"
#include "platform/service_registration.h"
namespace ovx {
namespace {
using std::chrono::seconds;

struct FlipOrder {
    std::string target, lockFile;
    bool toService;
};

// From the right, since a path may hold an "@".
std::optional<FlipOrder> parseOrder(std::string_view line) {
    const auto takeLast = [&line] {
        const std::size_t at = line.rfind('@');
        const std::string field(at == line.npos ? "" : line.substr(at + 1));
        line = line.substr(0, at == line.npos ? 0 : at);
        return field;
    };
    const std::string mode = takeLast(), lockFile = takeLast();
    const std::size_t begin = line.find('@');
    if (begin == line.npos || begin + 1 == line.size() || lockFile.empty()) return {};
    if (mode != "toservice" && mode != "toapplication" && mode != "toapplicationhide") return {};
    return FlipOrder{std::string(line.substr(begin + 1)), lockFile, mode == "toservice"};
}

int fail(const std::string& text) {
    constexpr const char* title = "Switch mode";
    std::string whyNot;
    if (const auto application = openDisplay(whyNot)) {
        QMessageBox box(QMessageBox::Warning, title, QString::fromStdString(text));
        box.setTextFormat(Qt::PlainText);
        box.exec();
    } else {
        warnPerson(title, text);
    }
    return 1;
}

int flip(std::string_view commandLine) {
    const auto order = parseOrder(commandLine);
    if (!order) return fail("Invalid command line. This program is started by the mail server.");
    if (const platform::Done isFree = LockFileGateway(order->lockFile).acquire(seconds(45)); !isFree)
        return fail(isFree.cause().isLocked() ? "The running instance of the mail server has not ended."
                                              : withCause("Unable to lock " + order->lockFile, isFree.cause()));
    std::this_thread::sleep_for(seconds(1));  // the loader lets go just before its end

    if (order->toService)
        return platform::startService(order->target) ? 0 : fail("Unable to start the system service.");
    const platform::Done started = startDetached({.arguments = {order->target}});
    return started ? 0 : fail(withCause("Unable to start the application", started.cause()));
}

}  // namespace
}  // namespace ovx

int main(int count, char** arguments) { return ovx::flip(ovx::joinArguments(count, arguments)); }
