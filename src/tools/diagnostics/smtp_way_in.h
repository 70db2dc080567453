#pragma once
#include <string>

#include "tools/diagnostics/smtp_probe.h"
#include "tools/diagnostics/test_run.h"
namespace ovx {

// Connects to a server, greets it and protects the connection, step by step as a delivery over that route does.
class SMTPWayIn {
public:
    SMTPWayIn(const TestRun& run, SMTPProbe& probe, const OutgoingRoute& route, std::string host, int port,
              std::string localIp = {});

    // "SSL" is TLS from the first byte. The probe has the server's last reply.
    enum class Failure { none, connect, ssl, reconnect, greeting, hello, startTLS, tls };
    Failure open();
    std::string serverText() const;       // "host:port", where it failed
    std::string otherServerText() const;  // the same for the other port, when no connection came about at either

private:
    Failure connect();
    Failure greet();
    Failure sayHello();
    Failure protect();
    bool shakeHands();

    const TestRun& run_;
    SMTPProbe& probe_;
    const OutgoingRoute& route_;
    const std::string host_, localIp_;
    int port_, otherPort_ = 0;
};

}  // namespace ovx
