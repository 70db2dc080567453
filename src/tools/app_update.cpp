#include "tools/app_update.h"

#include <algorithm>
#include <optional>

#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "net/tcp_command.h"
#include "platform/files.h"
namespace ovx {

// One GET with its redirections, and then its body.
class AppUpdate::Request {
public:
    explicit Request(AppUpdate& update) : update_(update), connection_(update.mode_, &update.stopSignal()) {
        connection_.setBareLfLineEnds(true);
    }

    bool get(Address address) {
        constexpr int mostRequests = 10;
        for (int requests = 0; requests < mostRequests; ++requests) {
            if (!send(address) || !readHeader()) return false;
            if (!isRedirection_) return length_.has_value();
            if (!follow(address)) return false;
        }
        return false;
    }
    std::uint64_t length() const { return *length_; }

    // Empty once the server has closed; nothing when it is silent, and after a stop.
    std::optional<std::string_view> receive() {
        const auto got = connection_.receive(piece_, update_.servers_.patience);
        if (got == 0 || update_.shouldStop()) return {};
        return std::string_view(piece_).substr(0, got.value_or(0));
    }

private:
    bool send(const Address& to) {
        if (update_.shouldStop() || to.port < 1 || to.port > UINT16_MAX) return false;
        const std::string host = withoutLineBreaks(to.host) + (to.port == 80 ? "" : ":" + intToString(to.port));
        return connection_.connect(to.host, std::uint16_t(to.port)) &&
               connection_.send("GET " + withoutLineBreaks(to.path) +
                                    " HTTP/1.1\r\nAccept: */*\r\nPragma: no-cache\r\n"
                                    "User-Agent: Mozilla/4.0 (compatible; MSIE 5.5; Windows 98)\r\nHost: " +
                                    host + "\r\nReferer: " + withoutLineBreaks(update_.referrer_) +
                                    "\r\nConnection: Close\r\n\r\n",
                                update_.servers_.patience);
    }

    bool readHeader() {
        const auto end = platform::steadyNow() + update_.servers_.patience;
        std::string line;
        const auto readLine = [&] {
            const auto left = end - platform::steadyNow();
            return left.count() > 0 && connection_.receiveLine(line, 1023, left);
        };
        const auto valueOf = [&](std::string_view name) {
            return startsWithNoCase(line, name) ? line.substr(name.size()) : "";
        };
        if (!readLine()) return false;
        isRedirection_ = !containsText(line, " 200 ");
        if (isRedirection_ && !containsText(line, " 301 ") && !containsText(line, " 302 ") &&
            !containsText(line, " 307 "))
            return false;
        length_.reset();
        location_.clear();
        while (readLine()) {
            if (line.empty()) return true;
            if (location_.empty()) location_ = valueOf("Location: ");
            if (const std::string number = valueOf("Content-Length: "); !number.empty() && !length_) {
                length_ = std::uint64_t(std::max<std::int64_t>(textToInt64(number), 0));
                update_.change([&] { update_.total_ = *length_; });
            }
        }
        return false;
    }

    bool follow(Address& address) const {
        constexpr std::string_view scheme = "http://";
        if (!startsWithNoCase(location_, scheme)) return false;
        const std::size_t slash = std::min(location_.find('/', scheme.size()), location_.size());
        const std::string server = location_.substr(scheme.size(), slash - scheme.size());
        const std::size_t colon = server.find(':');
        const int port = colon == server.npos ? 0 : textToInt(server.substr(colon + 1));
        address = {server.substr(0, colon), port < 1 ? 80 : port,
                   slash < location_.size() ? location_.substr(slash) : "/"};
        return true;
    }

    AppUpdate& update_;
    TCPCommand connection_;
    bool isRedirection_ = false;
    std::optional<std::uint64_t> length_;
    std::string location_, piece_ = std::string(65536, '\0');
};

AppUpdate::AppUpdate(ThreadPool& pool, IPLookupMode mode, TestedServers servers)
    : ToolJob(pool), mode_(mode), servers_(servers) {}

void AppUpdate::forgetRun() {
    state_ = AppUpdateState::idle;
    total_ = received_ = 0;
    newVersionText_.clear();
    downloadedFile_.clear();
}

bool AppUpdate::startCheck(unsigned currentVersion, std::string_view referrer, std::string_view host, int port,
                           std::string_view path) {
    endFormerRun();
    const Address description{std::string(host), port, std::string(path)};
    return proceed(AppUpdateState::checking, [=, this, referrer = std::string(referrer)] {
        referrer_ = referrer;
        return check(currentVersion, description);
    });
}

bool AppUpdate::startDownload() {
    // The check has nothing left to do but to end.
    return getState() == AppUpdateState::updateAvailable && stop(std::chrono::seconds(30)) &&
           proceed(AppUpdateState::downloading, [this] { return download(); });
}

bool AppUpdate::proceed(AppUpdateState to, std::function<AppUpdateState()> work) {
    const auto enter = [this](AppUpdateState state) { change([&] { state_ = state; }); };
    const AppUpdateState before = getState();
    enter(to);
    const bool runs = bool(launch([enter, work = std::move(work)] { enter(work()); }));
    if (!runs) enter(before);
    return runs;
}

AppUpdateState AppUpdate::check(unsigned currentVersion, const Address& description) {
    constexpr std::size_t lineCount = 5, mostBytes = lineCount * 1024;
    Request request(*this);
    if (!request.get(description)) return AppUpdateState::failed;
    std::string text;
    while (text.size() < std::min<std::uint64_t>(request.length(), mostBytes) &&
           std::size_t(std::ranges::count(text, '\n')) < lineCount) {
        const auto piece = request.receive();
        if (!piece) return AppUpdateState::failed;
        if (piece->empty()) break;
        text += *piece;
    }
    std::string lines[lineCount];
    std::size_t next = 0;
    for (const char c : stripCarriageReturns(text))
        if (c == '\n')
            ++next;
        else if (next < lineCount)
            lines[next] += c;

    const auto& [number, versionText, host, port, path] = lines;
    const unsigned version = textToULong(number);
    if (version == 0 || versionText.empty() || host.empty() || textToInt(port) < 1 || path.empty())
        return AppUpdateState::failed;
    if (version <= currentVersion) return AppUpdateState::upToDate;
    download_ = {host, textToInt(port), path};
    change([this, shown = controlCharactersToBlanks(versionText)] { newVersionText_ = shown; });
    return AppUpdateState::updateAvailable;
}

AppUpdateState AppUpdate::download() {
    Request request(*this);
    if (!request.get(download_)) return AppUpdateState::failed;
    const std::string file = "temp\\" + currentTimeStamp() + "_qbupdate.exe";
    change([&] { downloadedFile_ = file; });
    if (receiveInto(file, request)) return AppUpdateState::downloaded;
    (void)platform::removeFile(file);
    change([&] { downloadedFile_.clear(); });
    return AppUpdateState::failed;
}

bool AppUpdate::receiveInto(const std::string& path, Request& request) {
    platform::File file(path, platform::File::Open::createEmpty);
    for (std::uint64_t size = 0; file.isOpen();) {
        const auto piece = request.receive();
        if (!piece || (size += piece->size()) > request.length() || !file.write(*piece)) return false;
        if (piece->empty()) return size == request.length();
        change([&] { received_ = size; });
    }
    return false;
}

}  // namespace ovx
