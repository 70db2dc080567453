#pragma once
#include <chrono>
#include <string>
#include <vector>

#include "platform/wake_up.h"
namespace ovx::platform {

// What the machine says of itself.
std::string programFolder();             // where this program's file lies, with a trailing "\"
std::vector<std::string> nameServers();  // as texts, in the system's order
int processId();
bool isTerminal();            // somebody could answer a question
bool isAdministrator();       // this process may do everything
void raiseDescriptorLimit();  // from the soft to the hard limit
void ignoreBrokenPipes();
// Each thread keeps what it has freed, and after one large piece of work very much. The first call is for the process's
// whole life, the second for the moment after such work, the third for every now and then, the last for a thread that
// has done its job.
void keepLittleFreeMemory();
void giveBackFreeMemory();
void giveBackFreeMemoryIfMuch();
void giveBackFreeMemoryOfThread();
void keepNewFilesPrivate();  // also those that libraries and started programs make

[[nodiscard]] bool enterProgramFolder();  // it becomes the current folder
// Somebody asks this process to end (SIGTERM), presses Ctrl+C or closes the terminal; or systemd does (SIGURG, which
// other programs of the service do not heed). The first call begins to listen.
const WakeUp& stopRequests();
void ignoreStopRequests();
// Since either call: somebody wants the settings read anew (SIGHUP while there is a terminal, or never was one).
WakeUp& reloadRequests();
void endAtTheLatestIn(std::chrono::seconds limit);  // the process, whatever it does

}  // namespace ovx::platform
