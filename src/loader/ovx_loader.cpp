#include "loader/ovx_loader.h"

#include <algorithm>

#include "core/crypto/random_text.h"
#include "core/files/lock_file.h"
#include "core/logs/logging.h"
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

bool greets(const SignOfLife::Port& port, const platform::WakeUp& stop) {
    constexpr std::size_t longestLine = 4096;
    TCPCommand connection(IPLookupMode::ip4ThenIp6, &stop);
    std::string greeting;
    return connection.connect(port.host, port.number) &&
           connection.receiveLine(greeting, longestLine, seconds(port.service == "smtp" ? 60 : 30));
}
bool isAmong(const SignOfLife::Port& port, const std::vector<SignOfLife::Port>& ports) {
    return std::ranges::find(ports, port) != ports.end();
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

void OVXLoader::run(const platform::WakeUp& stop, platform::WakeUp& reload) {
    for (unsigned shortLives = 0; !stop.isSet();) {
        const TimedEvent longEnough(limits_.shortLife);
        link_.emplace(linkName_);  // the last one is known to nobody any more
        const platform::Done started = start(stop);
        const End end = started ? watch(stop, reload) : stop.isSet() ? End::isTold : End::notStarted;
        if (end == End::notStarted)
            log_.write(withCause("#ERROR - " + program_ + " cannot be started.", started.cause()));
        if (end == End::died) log_.write("#ERROR - " + program_ + " has ended by itself and is started again.");
        if (end == End::hangs) log_.write("#ERROR - " + program_ + " does not answer and is started again.");
        endProgram();
        if (end == End::asksToClose) return;
        shortLives = longEnough.isExpired() ? 0 : shortLives + 1;
        stop.wait(pauseBefore(shortLives));
    }
}

platform::Done OVXLoader::start(const platform::WakeUp& stop) {
    // One that outlived its loader still holds ports and accounts. It knows that it is to end.
    LockFileGateway former(mainProgramLock);
    platform::Done isFree = former.acquire(milliseconds(250));
    if (isFree.cause().isLocked()) log_.write("Waiting until the former " + program_ + " has ended");
    while (isFree.cause().isLocked() && !stop.isSet()) isFree = former.acquire(milliseconds(250));
    if (!isFree) return isFree;
    for (const std::string_view folder : {"temp", "scan"}) deleteFiles(folder);  // what the former one left
    former.release();

    if (!link_->beAlive.acquire(seconds(1))) return platform::Cause::locked();
    (void)link_->signs.read();  // what the last one said
    platform::ChildProcess::Start what{.arguments = {".\\" + program_, "-id[" + linkName_ + "]"}, .keepOutput = true};
    if (isService_) what.arguments.push_back("-service");
    return child_.start(what);
}

OVXLoader::End OVXLoader::watch(const platform::WakeUp& stop, platform::WakeUp& reload) {
    const TimedEvent startGrace(limits_.startGrace);
    TimedEvent probe(limits_.probePeriod), silence(2 * limits_.probePeriod);
    bool hasSpoken = false;
    latest_ = {};
    answered_.clear();
    for (bool hangs = false;;) {
        if (!child_.isRunning()) return End::died;
        if (stop.isSet()) return End::isTold;
        if (reload.isSet()) {
            reload.clear();
            if (link_->isAlive.isHeldBySomebody()) child_.askToReload();  // or it has not read them yet
        }
        if (listen()) {
            hasSpoken = true;
            silence.set();
        }
        if (link_->close.isHeldBySomebody()) return End::asksToClose;
        if (hangs || (startGrace.isExpired() && !link_->isAlive.isHeldBySomebody())) return End::hangs;
        if (probe.isExpired()) {
            hangs = !servesItsPorts(silence.isExpired() && (hasSpoken || startGrace.isExpired()), stop);
            probe.set();
        } else {
            platform::waitForInput(
                {child_.descriptor(), link_->signs.descriptor(), stop.descriptor(), reload.descriptor()},
                probe.remaining());
        }
    }
}

bool OVXLoader::listen() {
    const auto signs = link_->signs.read();
    for (const std::string& sign : signs) {
        latest_ = SignOfLife::parse(sign);
        std::erase_if(probed_, [&](const SignOfLife::Port& port) { return !isAmong(port, latest_.ports); });
    }
    return !signs.empty();
}

// A port that never answered says nothing of the program's health, nor does one that it has stopped naming, since that
// is closed or full of strangers. But a program that gives no sign of life must answer somewhere.
bool OVXLoader::servesItsPorts(bool isSilent, const platform::WakeUp& stop) {
    bool hasAnswered = false;
    probed_ = latest_.ports;
    for (const SignOfLife::Port& port : std::vector(probed_)) {
        if (greets(port, stop)) {
            hasAnswered = true;
            if (!isAmong(port, answered_)) answered_.push_back(port);
        } else if (isAmong(port, answered_)) {
            stop.wait(std::min<milliseconds>(limits_.probePeriod, seconds(5)));  // it may be changing its ports
            if (greets(port, stop)) return true;
            if (listen()) isSilent = false;
            if (isAmong(port, probed_)) return false;
        }
    }
    return hasAnswered || !isSilent;
}

void OVXLoader::endProgram() {
    link_->beAlive.release();
    if (child_.wait(limits_.stopGrace)) return;
    child_.kill();
    (void)child_.wait(limits_.stopGrace);
}

}  // namespace ovx
