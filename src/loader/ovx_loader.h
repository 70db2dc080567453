#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "core/jobs/loader_link.h"
#include "core/jobs/program_start.h"
#include "platform/child_process.h"
#include "platform/wake_up.h"
namespace ovx {

// Keeps the main program running: starts it, listens to its signs of life, and starts it again when it has died or
// hangs.
class OVXLoader {
public:
    struct Limits {
        std::chrono::milliseconds startGrace =
            std::chrono::seconds(30);  // until it must have taken its part of the link
        std::chrono::milliseconds stopGrace = std::chrono::seconds(30);    // between asking it to end and ending it
        std::chrono::milliseconds probePeriod = std::chrono::seconds(60);  // between two looks at its ports
        std::chrono::milliseconds shortLife = std::chrono::minutes(1);     // who dies sooner is started again later
    };
    OVXLoader(std::string program, bool isService, StartUpLog& log) : OVXLoader(program, isService, log, {}) {}
    OVXLoader(std::string program, bool isService, StartUpLog& log, const Limits& limits);
    ~OVXLoader();

    // Until `stop` is set or the main program asks to end everything; it has ended then. When `reload` is set, the main
    // program is to read its settings anew.
    void run(const platform::WakeUp& stop, platform::WakeUp& reload);

private:
    enum class End { notStarted, died, hangs, isTold, asksToClose };
    platform::Done start(const platform::WakeUp& stop);
    End watch(const platform::WakeUp& stop, platform::WakeUp& reload);
    void endProgram();
    bool listen();  // to its signs of life; false when there was none
    bool servesItsPorts(bool isSilent, const platform::WakeUp& stop);

    const std::string program_, linkName_;
    const bool isService_;
    StartUpLog& log_;
    const Limits limits_;
    std::optional<LoaderLink> link_;
    platform::ChildProcess child_;
    SignOfLife latest_;
    std::vector<SignOfLife::Port> answered_;  // at some time since the start
    std::vector<SignOfLife::Port> probed_;    // named in every sign since the last look at them began
};

}  // namespace ovx
