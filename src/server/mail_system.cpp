#include "server/mail_system.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {
using std::chrono::hours, std::chrono::milliseconds, std::chrono::seconds;

constexpr unsigned mostStartDelaySecs = 300;

}  // namespace

class MailSystem::Heartbeat : public SingleThreadByPool {
public:
    Heartbeat(ThreadPool& pool, MailSystem& system) : SingleThreadByPool(pool), system_(system) {}

private:
    void run() override {
        const platform::WakeUp& request = system_.control_.posted();
        for (unsigned halfSeconds = 0; !shouldStop(); ++halfSeconds) {
            if (halfSeconds % 2 == 0 || request.isSet()) system_.tick();
            system_.refreshStatus();
            platform::waitForAny({&stopSignal(), &request}, milliseconds(500));
        }
    }
    MailSystem& system_;
};

MailSystem::MailSystem(ThreadPool& pool, const RemoteAdminFactory& remoteAdmin, std::function<void(MailSystem&)> onBeat)
    : server_(pool), onBeat_(std::move(onBeat)) {
    if (remoteAdmin) server_.setRemoteAdmin(remoteAdmin(*this));
    heartbeat_ = makePoolJob<Heartbeat>(pool, *this);
    isBeating_ = heartbeat_->start();
}
MailSystem::~MailSystem() { shutDown(); }

void MailSystem::shutDown() {
    if (!std::exchange(isBeating_, false)) return;
    auto* toolOwner = dynamic_cast<ToolOwner*>(server_.getRemoteAdmin());
    if (toolOwner) toolOwner->requestToolsStop();
    heartbeat_->stop(hours(1));
    server_.getLDAPCompileJob().stop(seconds(20));
    savePasswords();
    saveAll(MailServer::Save::onlyMissing);
    saveAntiHammering();
    isEnding_ = true;
    answerRequests();
    deinit();
    if (toolOwner) toolOwner->stopTools();
    savePasswords();  // somebody may have changed his until the services had stopped
}

// --- What is asked for ---

// Adds what was found to the caller's errors, after a line for each in the log.
bool MailSystem::report(std::string_view action, const Errors& found, Errors& all) const {
    for (const MessageId error : found) server_.log().logError(action, {}, error);
    if (found.empty()) server_.log().logResult(action, {}, true);
    all.insert(all.end(), found.begin(), found.end());
    return found.empty();
}

void MailSystem::waitForMachine(const platform::WakeUp& stop) {
    Errors toldWhenLoaded;
    (void)server_.loadOwnSettings(toldWhenLoaded);
    const unsigned delay =
        std::min(server_.getSettings<MailServerSettings>()->serviceStartDelaySecs, mostStartDelaySecs);
    if (delay > 0 && !stop.wait(seconds(delay)))
        server_.log().logResult("NT Service Start Delay", uintToString(delay) + " seconds.", true);
}

bool MailSystem::loadSettings(Errors& errors) {
    Errors found;
    server_.load(found);
    return report("Load", found, errors);
}

bool MailSystem::initServer(Errors& errors) {
    Errors found;
    if (isBeating_) {
        server_.init(found);
        server_.initRemoteAdmin(found);
    } else {
        found.push_back(MessageId::notEnoughResources);
    }
    refreshStatus();
    return report("Init", found, errors);
}
void MailSystem::deinit() {
    server_.deinit();
    refreshStatus();
}
bool MailSystem::isInitialised() const {
    const Service* remoteAdmin = server_.getRemoteAdmin();
    return server_.isInitialised() || (remoteAdmin && remoteAdmin->isInitialised());
}

bool MailSystem::save(Errors& errors) {
    Errors found;
    server_.save(found);
    return report("Save", found, errors);
}

bool MailSystem::writeSetupReport(std::string_view path) const {
    constexpr std::string_view introduction =
        "This report is intended only to provide a minimal outline of the email servers settings. Therefore, most of "
        "the settings are not shown.";
    const std::string title = "* " + std::string(productName) + " Setup Report *", line(title.size(), '*');
    FileAccessTxt report;
    if (!report.open(path, FileOpen::createEmpty)) return false;
    for (const std::string_view text :
         std::initializer_list<std::string_view>{line, title, line, "", introduction, "", ""})
        (void)report.writeLine(text);
    server_.describeSettings(report);
    return report.close();
}

// --- The heartbeat ---

bool MailSystem::mayChange() const { return server_.isInitialised() && !server_.isSettingsEditing() && !isEnding_; }

void MailSystem::tick() {
    if (!server_.isInitialised()) day_.beginPeriods();
    day_.runDue();
    answerRequests();
    if (onBeat_) onBeat_(*this);
}

void MailSystem::answerRequests() {
    while (const auto request = control_.takeNext()) {
        if (!mayChange()) {
            control_.complete(*request, {false, {MessageId::settingsEditedByAnotherAdministrator}});
            continue;
        }
        Errors found, told;
        server_.initAgain(found);
        // Remote administration that was switched off closes its connections, and on one of them somebody waits for
        // this answer.
        const Service* remoteAdmin = server_.getRemoteAdmin();
        const bool answerFirst = remoteAdmin && !remoteAdmin->isEnabled();
        if (!answerFirst) server_.initRemoteAdmin(found);
        const bool succeeded = report("Init", found, told);
        refreshStatus();  // whoever asked looks at it next
        control_.complete(*request, {succeeded, found});
        if (answerFirst) server_.initRemoteAdmin(found);
    }
}

void MailSystem::refreshStatus() {
    const ServiceTable& all = server_.services();
    const Service* remoteAdmin = server_.getRemoteAdmin();
    status_.setAll({.summary = server_.statusText(),
                    .smtp = all.smtp.statusText(),
                    .pop3 = all.pop3.statusText(),
                    .imap4 = all.imap4.statusText(),
                    .webMail = all.webMail.statusText(),
                    .ldap = all.ldap.statusText(),
                    .outMail = all.outMail.statusText(),
                    .pop3Retr = all.pop3Retr.statusText(),
                    .remoteAdmin = remoteAdmin ? remoteAdmin->statusText() : "Offline."});
}

}  // namespace ovx
