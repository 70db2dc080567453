#include "loader/ovx_loader.h"

#include <algorithm>

#include "core/crypto/random_text.h"
#include "core/files/lock_file.h"
#include "core/time/timed_event.h"
#include "net/tcp_command.h"
#include "platform/files.h"
namespace ovx {
namespace {
using std::chrono::milliseconds, std::chrono::seconds;

// After one crash the program starts again at once. When it keeps dying the pauses grow.
milliseconds pauseBefore(unsigned restart) {
    if (restart < 2) return milliseconds(0);
    return std::min<milliseconds>(milliseconds(500) * (1 << std::min(restart - 2, 7u)), seconds(60));
}

void deleteFiles(std::string_view folder) {
    const auto files = platform::listFolder(folder, platform::Entries::files);
    if (!files) return;
    for (const auto& file : *files) (void)platform::removeFile(std::string(folder) + "\\" + file.name);
}

}  // namespace

OVXLoader::OVXLoader(std::string program, bool isService, StartUpLog& log, const Limits& limits)
    : program_(std::move(program)),
      linkName_(randomAlnum(20) + "_Main"),
      isService_(isService),
      log_(log),
      limits_(limits) {}
OVXLoader::~OVXLoader() {
    if (link_) link_->removeNames();  // nobody may have taken them
}

void OVXLoader::run(const platform::WakeUp& stop) {
    for (unsigned shortLives = 0; !stop.isSet();) {
        const TimedEvent longEnough(limits_.shortLife);
        link_.emplace(linkName_);  // the last one is known to nobody any more
        const End end = start(stop) ? watch(stop) : stop.isSet() ? End::isTold : End::notStarted;
        if (end == End::notStarted) log_.write("#ERROR - " + program_ + " cannot be started.");
        if (end == End::died) log_.write("#ERROR - " + program_ + " has ended by itself and is started again.");
        if (end == End::hangs) log_.write("#ERROR - " + program_ + " does not answer and is started again.");
        endProgram();
        if (end == End::asksToClose) return;
        shortLives = longEnough.isExpired() ? 0 : shortLives + 1;
        stop.wait(pauseBefore(shortLives));
    }
}

bool OVXLoader::start(const platform::WakeUp& stop) {
    // One that outlived its loader still holds ports and accounts. It knows that it is to end.
    LockFileGateway former(mainProgramLock);
    if (!former.acquire(milliseconds(250))) log_.write("Waiting until the former " + program_ + " has ended");
    while (!former.acquire(milliseconds(250)))
        if (stop.isSet()) return false;
    for (const std::string_view folder : {"temp", "scan"}) deleteFiles(folder);  // what the former one left
    former.release();

    if (!link_->beAlive.acquire(seconds(1))) return false;
    (void)link_->signs.read();  // what the last one said
    platform::ChildProcess::Start what{.arguments = {".\\" + program_, "-id[" + linkName_ + "]"}, .keepOutput = true};
    if (isService_) what.arguments.push_back("-service");
    return child_.start(what);
}

OVXLoader::End OVXLoader::watch(const platform::WakeUp& stop) {
    const TimedEvent startGrace(limits_.startGrace);
    SignOfLife latest;
    for (unsigned silentPeriods = 0;;) {
        const bool heard = platform::waitForInput({child_.descriptor(), link_->signs.descriptor(), stop.descriptor()},
                                                  limits_.probePeriod);
        if (!child_.isRunning()) return End::died;
        if (stop.isSet()) return End::isTold;
        for (const std::string& sign : link_->signs.read()) latest = SignOfLife::parse(sign);
        if (link_->close.isHeldBySomebody()) return End::asksToClose;
        if (startGrace.isExpired() && !link_->isAlive.isHeldBySomebody()) return End::hangs;

        // A busy server may be silent for a while, and a closed port or one full of strangers says nothing of its
        // health. Only both together do.
        silentPeriods = heard ? 0 : silentPeriods + 1;
        if (silentPeriods >= 2 && !answers(latest, stop)) return End::hangs;
    }
}

bool OVXLoader::answers(const SignOfLife& sign, const platform::WakeUp& stop) const {
    constexpr std::size_t longestLine = 4096;
    const auto greets = [&](const SignOfLife::Port& port) {
        TCPCommand connection(IPLookupMode::ip4ThenIp6, &stop);
        std::string greeting;
        return connection.connect(port.host, port.number) &&
               connection.receiveLine(greeting, longestLine, seconds(port.service == "smtp" ? 60 : 30));
    };
    return !sign.ports.empty() && std::ranges::all_of(sign.ports, greets);
}

void OVXLoader::endProgram() {
    link_->beAlive.release();
    if (child_.wait(limits_.stopGrace)) return;
    child_.kill();
    (void)child_.wait(limits_.stopGrace);
}

}  // namespace ovx
