#include <map>
#include <mutex>
#include <system_error>
#include <thread>

#include "tools/diagnostics/mail_hosts.h"
#include "tools/diagnostics/smtp_way_in.h"
namespace ovx {
namespace {

using Addresses = std::vector<EmailAddress>;
using Lines = std::vector<TestResultLine>;
constexpr std::size_t domainsAtOnce = 16;

TestResultLine lineOf(const EmailAddress& address, const AddressVerdict& verdict) {
    return {address.getAddress(), verdict.message, std::string(verdict.solution), address, verdict.isRemovable()};
}

// Offers the addresses of one domain to its servers, one server after the other until each has an answer.
class DomainTest {
public:
    DomainTest(const TestRun& run, const OutMailSettings& settings, const Addresses& addresses)
        : run_(run), settings_(settings), addresses_(addresses) {}

    Lines run(const std::string& domain) && {
        const MailHosts found = findMailHosts(run_, settings_.route, domain);
        for (const std::string& host : found.hosts)
            if (isOpen() && askHost(host) && settings_.route.tryOnlyFirstMxHostThatConnects) break;
        const AddressVerdict unreachable{"Could not connect to email server", "Investigate - server unreachable"};
        judgeRest(found.hosts.empty() ? found.whyNone : unreachable);
        return std::move(lines_);
    }

private:
    bool isOpen() const { return next_ < addresses_.size() && !run_.isStopped(); }

    bool askHost(const std::string& host) {  // whether it let us in
        using Failure = SMTPWayIn::Failure;
        SMTPProbe probe(run_.lookupMode(), run_.servers, run_.stop);
        const std::string localIp = settings_.useDefaultLocalIp ? settings_.defaultLocalIp : "";
        const Failure failure = SMTPWayIn(run_, probe, settings_.route, host, run_.servers.smtpPort, localIp).open();
        const bool isInsecure = failure == Failure::ssl || failure == Failure::startTLS || failure == Failure::tls;
        if (isInsecure && settings_.route.requireSsl) judgeRest({"Secure connection failed", "Investigate"});
        if (failure != Failure::none) return false;
        while (offerBatch(probe) && isOpen() && probe.ask("RSET") / 100 == 2) continue;
        probe.quit();
        return true;
    }

    bool offerBatch(SMTPProbe& probe) {
        const auto policy = [&] {
            return AddressVerdict{"Rejected (sender/policy): " + probe.reply(),
                                  "Investigate - your server IP may be blocked"};
        };
        if (const int kind = probe.ask("MAIL FROM:<>") / 100; kind != 2) {
            if (kind == 5) judgeRest(policy());
            return false;
        }
        for (unsigned n = std::max(settings_.maxRcptPerTransaction, 1u); n > 0 && isOpen(); --n, ++next_) {
            const int kind = probe.ask("RCPT TO:<" + addresses_[next_].getAddress() + ">") / 100;
            if (kind == 0) return false;
            if (kind == 2) continue;
            const std::string& reply = probe.reply();
            lines_.push_back(
                lineOf(addresses_[next_], kind != 5 ? AddressVerdict{"Temporary rejection: " + reply, "Retry later"}
                                          : isUnknownRecipientReply(reply)
                                              ? AddressVerdict{"Rejected: " + reply, AddressVerdict::remove}
                                              : policy()));
        }
        return true;
    }

    void judgeRest(const AddressVerdict& verdict) {
        for (; isOpen(); ++next_) lines_.push_back(lineOf(addresses_[next_], verdict));
    }

    const TestRun& run_;
    const OutMailSettings& settings_;
    const Addresses& addresses_;
    std::size_t next_ = 0;  // the first without an answer
    Lines lines_;
};

// Hands out the domains to several threads, and reports them in their order.
class ListTest {
public:
    ListTest(const TestRun& run, const Addresses& addresses)
        : run_(run), settings_(*run.server.getSettings<OutMailSettings>()), total_(addresses.size()) {
        settings_.route.method.value = OutgoingRoute::toMXHosts;  // a relay takes mail for anybody
        for (const EmailAddress& address : addresses)
            if (address.isValid() && !address.getDomain().empty())
                domains_[std::string(address.getDomain())].addresses.push_back(address);
            else
                run.add(lineOf(address, {"Invalid email address format", AddressVerdict::remove}));
        toTest_ = toReport_ = domains_.begin();
    }

    void run() {
        std::vector<std::jthread> others;
        try {
            while (others.size() + 1 < std::min(domains_.size(), domainsAtOnce))
                others.emplace_back([this] { work(); });
        } catch (const std::system_error&) {  // fewer threads take longer
        }
        work();
    }

private:
    struct Domain {
        Addresses addresses;
        std::optional<Lines> lines;
    };

    void work() {
        std::unique_lock hold(lock_);
        while (toTest_ != domains_.end() && !run_.isStopped()) {
            auto& [name, domain] = *toTest_++;
            run_.tell("Testing " + name + " (" + uintToString(begun_ + 1) + " of " + uintToString(total_) + ")...");
            begun_ += domain.addresses.size();
            hold.unlock();
            Lines lines = DomainTest(run_, settings_, domain.addresses).run(name);
            hold.lock();
            domain.lines = std::move(lines);
            for (; toReport_ != domains_.end() && toReport_->second.lines; ++toReport_)
                for (TestResultLine& line : *toReport_->second.lines) run_.add(std::move(line));
        }
    }

    const TestRun& run_;
    OutMailSettings settings_;
    const std::size_t total_;
    std::mutex lock_;  // guards what follows
    std::map<std::string, Domain> domains_;
    std::map<std::string, Domain>::iterator toTest_, toReport_;
    std::size_t begun_ = 0;  // addresses
};

}  // namespace

void testMailingList(const TestRun& run, const Addresses& addresses) {
    if (!run.isStopped()) ListTest(run, addresses).run();
}

}  // namespace ovx
