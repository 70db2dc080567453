#include "store/account_control.h"

#include <algorithm>

#include "core/catalogue/message_store.h"
#include "message/mail_reader.h"
#include "platform/clock.h"
#include "platform/random.h"
#include "store/account_access.h"
namespace ovx {

// --- What the registry says ---

std::shared_ptr<const AccountControl::State::Records> AccountControl::State::latest() const {
    const std::scoped_lock hold(recordsLock);
    return records;
}
AccountControl::AccessLogSettings AccountControl::State::latestLogSettings() const {
    const std::scoped_lock hold(recordsLock);
    return logSettings;
}
void AccountControl::State::replaceRecords(const std::function<void(Records&)>& change) {
    {
        const std::scoped_lock hold(recordsLock);
        auto next = std::make_shared<Records>(*records);
        change(*next);
        if (*next == *records) return;
        records = std::move(next);
        setUpLog();
    }
    wakeWatchers();
}
void AccountControl::State::setUpLog() {
    const bool isWritten = records->isUsable() && records->group.enableAccountLogs;
    log.setLevel(isWritten ? logSettings.level : LogFile::Level::nothing);
    log.setCacheKB(logSettings.cacheKb);
    log.setMaxSizeKB(logSettings.fileSizeKb);
    if (records->isUsable()) log.setBaseName(records->user.dir + "@@@logs\\access_");
}
void AccountControl::State::wakeWatchers() {
    const std::scoped_lock hold(watchersLock);
    for (platform::WakeUp* wake : watchers) wake->set();
}
Status AccountControl::State::report(std::string_view client, std::string_view action, std::string_view details,
                                     Status status) const {
    if (status)
        logging.logServiceResult(client, action, details, true);
    else
        logging.logServiceError(client, action, details, status.error());
    return status;
}
std::uint32_t AccountControl::State::makeIdentity() { return 1 + platform::randomBelow(0xFFFFFFFE); }

AccountControl::AccountControl(const Domain& domain, const User& user, const Group& group, const AccessLogSettings& log,
                               Surroundings surroundings)
    : surroundings_(std::move(surroundings)), state_(std::make_unique<State>(surroundings_.texts)) {
    state_->logSettings = log;
    parkRecords(domain, user, group);
}
AccountControl::~AccountControl() = default;

void AccountControl::parkRecords(const Domain& domain, const User& user, const Group& group) {
    state_->replaceRecords([&](State::Records& records) { records = {domain, user, group, records.removed}; });
}
void AccountControl::markRemoved() {
    state_->replaceRecords([](State::Records& records) { records.removed = true; });
}
void AccountControl::setAccessLogSettings(const AccessLogSettings& settings) {
    const std::scoped_lock hold(state_->recordsLock);
    state_->logSettings = settings;
    state_->setUpLog();
}

// --- Watching ---

void AccountControl::watch(platform::WakeUp& wake) {
    const std::scoped_lock hold(state_->watchersLock);
    state_->watchers.push_back(&wake);
}
void AccountControl::unwatch(platform::WakeUp& wake) {
    const std::scoped_lock hold(state_->watchersLock);
    std::erase(state_->watchers, &wake);
}
bool AccountControl::checkForChanges(std::uint32_t& lastSeen) {
    Access account(*this, Access::reading, true);
    if (!account) return false;
    const std::uint32_t before = std::exchange(lastSeen, account.counters().updateVal);
    return before != lastSeen;
}

// --- Who it is and what it may: answered without waiting for an operation ---

Status AccountControl::checkUsable() {
    return state_->latest()->isUsable() ? Status() : Status(MessageId::accountDisabled);
}
std::string AccountControl::getUserName() const { return state_->latest()->user.name; }
std::string AccountControl::getDomainName() const { return state_->latest()->domain.name; }
std::string AccountControl::getGroupName() const { return state_->latest()->group.name; }
std::string AccountControl::getPassword() const { return state_->latest()->user.password; }
Domain AccountControl::getDomain() const { return state_->latest()->domain; }
Group AccountControl::getGroup() const { return state_->latest()->group; }
EmailAddress AccountControl::getEmailAddress() const {
    const auto records = state_->latest();
    return EmailAddress(records->user.name.str() + "@" + records->domain.name.str());
}
std::string AccountControl::getLanguage() {
    Access account(*this, Access::reading, true);
    return account ? account.data().choices.options.language : AccountOptions().language;
}

bool AccountControl::allows(bool Group::*right) {
    const auto records = state_->latest();
    return records->isUsable() && records->group.*right;
}
bool AccountControl::isDomainAdmin() {
    const auto records = state_->latest();
    return records->isUsable() && records->domain.useDomainAdmins &&
           records->domain.domainAdmins.contains(records->user.name.str());
}
bool AccountControl::isPermanentDirectory(std::string_view name) {
    return state_->latest()->group.permanentDirs.contains(name);
}

unsigned AccountControl::getMaxAccountSizeKb() const {
    const auto records = state_->latest();
    const unsigned most = surroundings_.general.get()->maxAccountSizeKB;
    return records->group.useMaxAccountSizeKB ? std::min(most, records->group.maxAccountSizeKB) : most;
}
unsigned AccountControl::getMaxMailSizeKb() const {
    const auto records = state_->latest();
    const unsigned most = surroundings_.general.get()->maxMailSizeKB;
    return records->group.useMaxMailSizeKB ? std::min(most, records->group.maxMailSizeKB) : most;
}
std::uint64_t AccountControl::getAccountSizeKb() {
    Access account(*this, Access::reading, true);
    return account ? (account.computeAccountSize() + 512) / 1024 : 0;
}
std::uint32_t AccountControl::getNextMailUid() {
    Access account(*this, Access::reading, true);
    return account ? account.counters().nextMailUid : 0;
}

// --- Notes ---

Status AccountControl::logIn(std::string_view client) {
    return perform({client, "Log In"}, "", [](Access& account) {
        account.counters().lastLoginTime = DateTime::now().toText();
        (void)account.save();  // whoever knows the password gets in
        return Status();
    });
}
Status AccountControl::readMail(std::string_view client, const MailState& mail) {
    const Status usable = checkUsable();
    return usable ? state_->report(client, "Read Mail", "UID=" + std::to_string(mail.uid), {}) : usable;
}
Status AccountControl::readAndParseMail(std::string_view client, const MailState& mail, MailReader& reader) {
    const Status usable = readMail(client, mail);
    // Between finding and opening it the file can get another name.
    if (usable && !reader.readFile(mail.getPath()))
        (void)(reader.readFile(findMailFile(mail)) || reader.readFile(findMailFile(mail)));
    return usable;
}
std::string AccountControl::findMailFile(const MailState& mail) {
    std::string path = mail.getPath();
    if (platform::fileExists(path)) return path;
    Access account(*this, Access::reading);
    if (!account) return path;
    const auto folder = account.findFolder(mail.getFolderName());
    const auto listing = folder ? account.loadDirectoryListing(*folder) : std::nullopt;
    const MailState* found = listing ? listing->findByUid(mail.uid) : nullptr;
    return found ? found->getPath() : path;
}

}  // namespace ovx
