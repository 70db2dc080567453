#include "tools/diagnostics/smtp_way_in.h"

#include <utility>
namespace ovx {

SMTPWayIn::SMTPWayIn(const TestRun& run, SMTPProbe& probe, const OutgoingRoute& route, std::string host, int port,
                     std::string localIp)
    : run_(run), probe_(probe), route_(route), host_(std::move(host)), localIp_(std::move(localIp)), port_(port) {}

std::string SMTPWayIn::serverText() const { return host_ + ":" + intToString(port_); }
std::string SMTPWayIn::otherServerText() const {
    return otherPort_ == 0 ? std::string() : host_ + ":" + intToString(otherPort_);
}

SMTPWayIn::Failure SMTPWayIn::open() {
    Failure failure = connect();
    if (failure == Failure::none) failure = greet();
    if (failure == Failure::none && route_.useSsl && !probe_.connection().isTLSActive()) failure = protect();
    return failure;
}

SMTPWayIn::Failure SMTPWayIn::connect() {
    const int plainPort = port_;
    const bool triesSSL = route_.useSsl && route_.useImplicitSsl;
    const bool sslPortAnswers = triesSSL && probe_.connect(host_, route_.implicitSslPort, localIp_);
    if (triesSSL) port_ = route_.implicitSslPort;
    if (sslPortAnswers && shakeHands()) return Failure::none;
    if (probe_.connect(host_, plainPort, localIp_)) {
        port_ = plainPort;
        return Failure::none;
    }
    if (port_ != plainPort) otherPort_ = plainPort;
    if (!sslPortAnswers) return Failure::connect;
    if (route_.requiresTLS()) return Failure::ssl;
    if (port_ != plainPort) otherPort_ = std::exchange(port_, plainPort);
    return Failure::reconnect;
}

SMTPWayIn::Failure SMTPWayIn::greet() { return probe_.hear() == 220 ? sayHello() : Failure::greeting; }

SMTPWayIn::Failure SMTPWayIn::sayHello() {
    std::string name = run_.general()->primaryDomain;
    if (const IPAddress& own = probe_.connection().getLocalIp(); name.empty())
        name = (own.isIPv4() ? "[" : "[IPv6:") + own.toString() + "]";
    int code = probe_.ask("EHLO " + name);
    if (code != 0 && code / 100 != 2 && !route_.usesAuth()) code = probe_.ask("HELO " + name);
    return code / 100 == 2 ? Failure::none : Failure::hello;
}

SMTPWayIn::Failure SMTPWayIn::protect() {
    if (const int code = probe_.ask("STARTTLS"); code != 220)
        return code == 0 || route_.requiresTLS() ? Failure::startTLS : Failure::none;
    if (shakeHands()) return sayHello();
    if (route_.requiresTLS()) return Failure::tls;
    return probe_.connect(host_, port_, localIp_) ? greet() : Failure::reconnect;
}

bool SMTPWayIn::shakeHands() {
    const TLSPeer peer = route_.verifiesPeer() ? TLSPeer::verified : TLSPeer::anybody;
    return probe_.connection().startClientTLS(host_, peer, run_.servers.patience);
}

}  // namespace ovx
