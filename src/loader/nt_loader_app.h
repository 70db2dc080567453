#pragma once
#include <string>
#include <string_view>

#include "core/files/lock_file.h"
#include "core/jobs/program_start.h"
namespace ovx {

// The loader from its start to its end: makes the program folder ready and keeps the main program running until
// somebody asks it to stop.
class NTLoaderApp {
public:
    explicit NTLoaderApp(std::string_view commandLine);  // "-service" when the machine starts it

    int runLifeCycle();  // answers the exit code of the process

private:
    // False ends the run; the reason has been told.
    bool checkSingleInstance();
    bool checkVersion();
    bool prepareRun();
    bool refuse(std::string_view reason);
    int run();

    const bool isService_;
    StartUpLog log_{"Loader"};
    LockFileGateway lock_{"sync"};
};

}  // namespace ovx
