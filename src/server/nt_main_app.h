#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "core/files/lock_file.h"
#include "core/jobs/program_start.h"
#include "server/cf_service.h"
#include "server/desktop.h"
#include "server/mail_system.h"
namespace ovx {

// The main program from its start to its end, in the program folder. The loader starts it and lets it run as long as it
// holds the link; without a loader it initialises and ends.
class NTMainApp {
public:
    // The command line may end in "-service", or in "-install", "-uninstall" or "-preinstall", which do only that.
    explicit NTMainApp(std::string commandLine, RemoteAdminFactory remoteAdmin = {});

    int runLifeCycle();  // answers the exit code of the process

private:
    bool endsWith(std::string_view option) const;
    std::string linkName() const;  // of the loader: "-id[NAME]"

    // Each does what its switch asks. False when it failed; the person has been told.
    bool uninstallService();
    bool removeEarlierServices();
    bool stopRunningService();
    bool serve();
    bool refuse(std::string_view title, std::string_view reason);

    Desktop& desktop();  // opened when it is first needed
    void loseDisplay();

    void recordVersion();
    void initialise();
    void welcome();
    void run();
    void stopEngine();
    void exit();
    static std::string describe(MailSystem& system, const MailSystem::Errors& errors);
    void showErrors(std::string_view title, const MailSystem::Errors& errors);

    const std::string commandLine_;
    const RemoteAdminFactory remoteAdmin_;
    const bool isService_;
    bool isFirstRun_ = false;  // there is no last-version file
    bool hasRunSinceBoot_ = false;
    bool hasNeverRun_ = false;  // or it names no version: the folder was prepared by somebody who wants no wizard

    StartUpLog log_{"Main"};
    LockFileGateway lock_{mainProgramLock};  // one main program at a time in this folder
    std::unique_ptr<CFService> loader_;
    std::unique_ptr<Desktop> desktop_;
    std::unique_ptr<ThreadPool> pool_;
    std::unique_ptr<MailSystem> system_;
};

}  // namespace ovx
