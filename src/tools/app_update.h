#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "net/dns/name_resolution.h"
#include "tools/tested_servers.h"
#include "tools/tool_job.h"
namespace ovx {

enum class AppUpdateState { idle, checking, upToDate, updateAvailable, downloading, downloaded, failed };

// Asks a web server whether there is a newer version of the program, and fetches it into "temp\". The download is a
// plain file that nothing vouches for: it is not to be started. Progress shows in the state and the counters alone.
class AppUpdate : public ToolJob {
public:
    AppUpdate(ThreadPool& pool, IPLookupMode mode, TestedServers servers = {});

    // The last three are where the description of the newest version lies.
    [[nodiscard]] bool startCheck(unsigned currentVersion, std::string_view referrer, std::string_view host, int port,
                                  std::string_view path);
    [[nodiscard]] bool startDownload();  // only while an update is available
    using ToolJob::stop;
    void stop() { endFormerRun(); }  // and is idle again

    AppUpdateState getState() const { return read(state_); }
    std::string getNewVersionText() const { return read(newVersionText_); }
    std::string getDownloadedFile() const { return read(downloadedFile_); }
    unsigned getTotalKB() const { return unsigned((read(total_) + 512) / 1024); }
    unsigned getReceivedKB() const { return unsigned((read(received_) + 512) / 1024); }

private:
    struct Address {
        std::string host;
        int port = 80;
        std::string path;
    };
    class Request;
    bool proceed(AppUpdateState to, std::function<AppUpdateState()> work);
    AppUpdateState check(unsigned currentVersion, const Address& description);
    AppUpdateState download();
    bool receiveInto(const std::string& file, Request& request);
    void forgetRun() override;

    const IPLookupMode mode_;
    const TestedServers servers_;
    std::string referrer_;  // these two are the runs' own
    Address download_;
    AppUpdateState state_ = AppUpdateState::idle;
    std::uint64_t total_ = 0, received_ = 0;
    std::string newVersionText_, downloadedFile_;
};

}  // namespace ovx
