#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <string_view>

#include "core/jobs/thread_pool.h"
#include "core/time/task_table.h"
#include "server/mail_server.h"
#include "server/mail_system_control.h"
#include "server/monitoring_strings.h"
namespace ovx {
class MailSystem;

// Builds the service that administers the server from afar; it belongs to a floor above.
using RemoteAdminFactory = std::function<std::unique_ptr<Service>(MailSystem&)>;

// What that service is too when it runs tools. They go on while it is closed and opened again, and they call the
// engine, so they are ended apart from it and without a lock.
class ToolOwner {
public:
    virtual void requestToolsStop() = 0;
    virtual void stopTools() = 0;  // waits, and leaves behind what does not answer

protected:
    ~ToolOwner() = default;
};

// The mail engine with its heartbeat: once a second it does what is due of its day's tasks and answers requests to
// initialise the server anew. What comes of it stands in the server's log.
class MailSystem {
public:
    using Errors = MailServer::Errors;

    // `onBeat` is called with every heartbeat, on its thread.
    explicit MailSystem(ThreadPool& pool, const RemoteAdminFactory& remoteAdmin = {},
                        std::function<void(MailSystem&)> onBeat = {});
    ~MailSystem();

    MailServer& server() { return server_; }
    MailSystemControl& control() { return control_; }  // takes requests to initialise the server anew
    const MailSystemMonitoringStrings& status() const { return status_; }

    void setBaseFolder(std::string_view configurationRoot) { server_.setBaseFolder(configurationRoot); }
    bool loadSettings(Errors& errors);
    bool initServer(Errors& errors);
    void deinit();
    bool isInitialised() const;
    bool mayChange() const;       // settings and services: nobody edits, and the server is not ending
    void reload(Errors& errors);  // what has changed in the files; for the thread of `onBeat`
    bool save(Errors& errors);
    // A machine that has just started may need a while until its disks and networks are there. Waits as long as the
    // settings say, or until `stop` is set.
    void waitForMachine(const platform::WakeUp& stop);
    // Ends the heartbeat, saves, and stops every service. Jobs may still be left behind in the pool: then the process
    // ends without destructors.
    void shutDown();

    [[nodiscard]] bool writeSetupReport(std::string_view path) const;

private:
    class Heartbeat;
    TaskTable makeDay();  // mail_system_day.cpp has it, with what its tasks do

    bool report(std::string_view action, const Errors& found, Errors& all) const;
    void tick();
    void answerRequests();
    void refreshStatus();

    void deleteOldLogs();
    void makeMissingFolders();
    void initAgain(Errors& errors);
    void tryFailedAgain();
    void compileDirectories();
    void saveAll(MailServer::Save which);
    void savePasswords();
    void saveAntiHammering();

    MailServer server_;
    MailSystemControl control_;
    MailSystemMonitoringStrings status_;
    const std::function<void(MailSystem&)> onBeat_;
    TaskTable day_ = makeDay();

    PoolJob<Heartbeat> heartbeat_;
    bool isBeating_ = false, isEnding_ = false;
};

}  // namespace ovx
