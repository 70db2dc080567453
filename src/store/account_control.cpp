#include "store/account_control.h"

#include <algorithm>

#include "core/catalogue/message_store.h"
#include "message/mail_reader.h"
#include "store/account_access.h"
namespace ovx {

// --- What the registry says ---

AccountControl::AccountControl(const Domain& domain, const User& user, const Group& group, const AccessLogSettings& log,
                               Surroundings surroundings)
    : surroundings_(std::move(surroundings)), state_(std::make_unique<State>(surroundings_.texts)) {
    setAccessLogSettings(log);
    parkRecords(domain, user, group);
}
AccountControl::~AccountControl() = default;

void AccountControl::parkRecords(const Domain& domain, const User& user, const Group& group) {
    if (state_->records.change([&](ParkedRecords::Records& records) {
            records = {domain, user, group, records.removed};
        }))
        state_->watchers.wake();
}
void AccountControl::markRemoved() {
    if (state_->records.change([](ParkedRecords::Records& records) { records.removed = true; }))
        state_->watchers.wake();
}
void AccountControl::setAccessLogSettings(const AccessLogSettings& settings) {
    state_->records.setLogSettings(settings);
}

// --- Watching ---

void AccountControl::watch(platform::WakeUp& wake) { state_->watchers.add(wake); }
void AccountControl::unwatch(platform::WakeUp& wake) {
    state_->watchers.remove(wake);
    if (!state_->watchers.areThere()) Access::forgetLargeFolders(*state_);
}
std::shared_ptr<const AccountSubDirState> AccountControl::getLatest(std::uint32_t dirUid) const {
    return state_->watchers.findFolder(dirUid);
}
bool AccountControl::checkForChanges(std::uint32_t& lastSeen) {
    Access account(*this, Access::reading, true);
    if (!account) return false;
    account->mails.lookForChanges();
    const std::uint32_t before = std::exchange(lastSeen, account->data.changes());
    return before != lastSeen;
}

// --- Who it is and what it may: answered without waiting for an operation ---

Status AccountControl::checkUsable() {
    return state_->records.latest()->isUsable() ? Status() : Status(MessageId::accountDisabled);
}
std::string AccountControl::getUserName() const { return state_->records.latest()->user.name; }
std::string AccountControl::getDomainName() const { return state_->records.latest()->domain.name; }
std::string AccountControl::getGroupName() const { return state_->records.latest()->group.name; }
std::string AccountControl::getPassword() const { return state_->records.latest()->user.password; }
Domain AccountControl::getDomain() const { return state_->records.latest()->domain; }
Group AccountControl::getGroup() const { return state_->records.latest()->group; }
EmailAddress AccountControl::getEmailAddress() const {
    const auto records = state_->records.latest();
    return EmailAddress(records->user.name.str() + "@" + records->domain.name.str());
}
std::string AccountControl::getLanguage() {
    Access account(*this, Access::reading, true);
    return account ? account->data->choices.options.language : AccountOptions().language;
}

bool AccountControl::allows(bool Group::*right) {
    const auto records = state_->records.latest();
    return records->isUsable() && records->group.*right;
}
bool AccountControl::isDomainAdmin() {
    const auto records = state_->records.latest();
    return records->isUsable() && records->domain.useDomainAdmins &&
           records->domain.domainAdmins.contains(records->user.name.str());
}
bool AccountControl::isPermanentDirectory(std::string_view name) {
    return state_->records.latest()->group.permanentDirs.contains(name);
}

unsigned AccountControl::getMaxAccountSizeKb() const {
    const auto records = state_->records.latest();
    const unsigned most = surroundings_.general.get()->maxAccountSizeKB;
    return records->group.useMaxAccountSizeKB ? std::min(most, records->group.maxAccountSizeKB) : most;
}
unsigned AccountControl::getMaxMailSizeKb() const {
    const auto records = state_->records.latest();
    const unsigned most = surroundings_.general.get()->maxMailSizeKB;
    return records->group.useMaxMailSizeKB ? std::min(most, records->group.maxMailSizeKB) : most;
}
unsigned AccountControl::getLargestPossibleKb() const { return std::min(getMaxMailSizeKb(), getMaxAccountSizeKb()); }
std::uint64_t AccountControl::getAccountSizeKb() {
    Access account(*this, Access::reading, true);
    return account ? account->getSizeKb(MailFiles::Size::asNow) : 0;
}
std::uint32_t AccountControl::getNextMailUid() {
    Access account(*this, Access::reading, true);
    return account ? account->data->counters.nextMailUid : 0;
}
void AccountControl::numberMailAboveFormerOnes(std::uint32_t highest) {
    Access account(*this, Access::changing, true);
    if (!account) return;
    std::uint32_t& next = account->data->counters.nextMailUid;
    // Nobody gets a mail each second for years.
    next = std::max({next, highest + 1, std::uint32_t(platform::now() / 1'000'000'000)});
}

// --- Notes ---

Status AccountControl::logIn(std::string_view client) {
    return perform({client, "Log In"}, "", [](Access& account) {
        account->data->counters.lastLoginTime = DateTime::now().toText();
        (void)account->data.saveQuietly();  // whoever knows the password gets in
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
    const auto folder = account->folders.find(mail.getFolderName());
    const auto listing = folder ? account->mails.getListing(*folder) : folder.status();
    const auto found = listing ? listing->findByUid(mail.uid) : std::nullopt;
    return found ? found->getPath() : path;
}

}  // namespace ovx
