#include "tools/diagnostics/smtp_probe.h"

#include "core/text/strings.h"
#include "platform/clock.h"
namespace ovx {

SMTPProbe::SMTPProbe(IPLookupMode mode, const TestedServers& servers, const platform::WakeUp& stop)
    : patience_(servers.patience), connection_(mode, &stop) {}

bool SMTPProbe::connect(std::string_view host, int port, std::string_view localIp) {
    wasSent_ = true;
    return port > 0 && port <= UINT16_MAX && connection_.connect(host, std::uint16_t(port), {.localHost = localIp});
}

int SMTPProbe::hear() {
    const auto end = platform::steadyNow() + patience_;
    do {
        const auto left = end - platform::steadyNow();
        if (left.count() <= 0 || !connection_.receiveLine(reply_, 1023, left)) {
            hasTimedOut_ = isConnected();
            connection_.close();
            reply_.clear();
            return 0;
        }
    } while (reply_.size() > 3 && reply_[3] == '-');
    reply_ = controlCharactersToBlanks(reply_);
    return reply_.size() < 3 ? 0 : int(textToULong(reply_.substr(0, 3), true));
}

int SMTPProbe::ask(std::string_view command) {
    reply_.clear();
    wasSent_ = connection_.send(withoutLineBreaks(command) + "\r\n", patience_);
    return wasSent_ ? hear() : 0;
}

void SMTPProbe::quit() {
    if (isConnected()) (void)connection_.send("QUIT\r\n", patience_);
    connection_.close();
}

}  // namespace ovx
