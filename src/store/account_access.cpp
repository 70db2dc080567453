#include "store/account_access.h"

#include <algorithm>
#include <set>
#include <utility>

#include "platform/file_identity.h"
#include "store/account_notices.h"
#include "store/hurry.h"
namespace ovx {

Status AccountControl::State::report(std::string_view client, std::string_view action, std::string_view details,
                                     Status status) const {
    if (status)
        logging.logServiceResult(client, action, details, true);
    else
        logging.logServiceError(client, action, details, status);
    return status;
}

AccountControl::Access::Access(AccountControl& account, Purpose purpose, Hurry* hurry, bool evenIfDisabled)
    : account_(account), state_(*account.state_) {
    status_ = begin(purpose, hurry, evenIfDisabled);
    if (!status_) release();
}
void AccountControl::Access::release() {
    if (!std::exchange(isEntered_, false)) return;
    if (state_.lock_.holdsLockFile()) state_.countedKb = State::notCounted;
    const bool hasNews = state_.mailbox_ && state_.mailbox_->data.takeNews();
    if (hasNews)
        state_.watchers.show(state_.watchers.areThere() ? state_.mailbox_->mails.getKeptListings()
                                                        : Watchers::Folders());
    state_.lock_.leave();
    if (hasNews) state_.watchers.wake();  // nobody is woken to wait for this
}
void AccountControl::Access::forgetLargeFolders(State& state) {
    Hurry hurry;
    if (!state.lock_.enter(&hurry)) return;
    if (state.mailbox_) state.mailbox_->mails.dropLargeListings();
    state.lock_.leave();
}

Status AccountControl::Access::begin(Purpose purpose, Hurry* hurry, bool evenIfDisabled) {
    if (const auto entered = state_.lock_.enter(hurry); !entered) return accessStatus(entered);
    isEntered_ = true;
    const auto latest = state_.records.latest();
    if (latest->removed || (!evenIfDisabled && !latest->isUsable())) return MessageId::accountDisabled;
    if (latest->user.dir.empty()) return MessageId::accountAccessFailed;  // its record has lost it: the mail waits
    if (latest != state_.inUse_) takeOver(latest);

    AccountDataFile& data = state_.mailbox_->data;
    Status ready = purpose == changing ? data.beginChange() : data.refresh();
    if (ready && isAutoDeleteDue()) {
        ready = data.beginChange();
        if (ready && isAutoDeleteDue()) performAutoDelete();
    }
    return ready;
}

// What was read before holds on as long as the account stays in its place.
void AccountControl::Access::takeOver(std::shared_ptr<const ParkedRecords::Records> latest) {
    const std::string& folder = latest->user.dir;
    if (!state_.inUse_ || state_.inUse_->user.dir != folder) {
        state_.mailbox_ =
            std::make_unique<Mailbox>(folder, account_.surroundings_.provideMailbox, state_.lock_, state_.logging);
        state_.countedKb = State::notCounted;
    }
    state_.mailbox_->data.setGroup({latest, &latest->group});
    state_.inUse_ = latest;
    const auto log = state_.records.getLogSettings();
    state_.logging.deleteOldLogFiles(log.useAutoDelete, log.autoDeleteAfterDays, folder + std::string(logsFolderName));
}

bool AccountControl::Access::isAutoDeleteDue() const {
    return DateTime::now().diffHours(DateTime::fromText(state_.mailbox_->data->counters.lastAutoDeleteTime)) > 11;
}
// Empties old mail from the folder for deleted messages. What has come by now is noted for everybody, or an owner who
// first switches this on later would lose what he deleted the day before.
void AccountControl::Access::performAutoDelete() {
    AccountData& data = *state_.mailbox_->data;
    const DateTime now = DateTime::now();
    const AccountOptions& options = data.choices.options;
    data.arrivals.note(now, data.counters.nextMailUid, options.autoDeleteMailsAfterDays);
    if (options.usePutDeletedIntoDir && options.useAutoDeleteMailsAfterDays) {
        if (const auto count = removeOldDeleted(now))
            state_.logging.logResult("Perform Auto-Delete", "Deleted " + std::to_string(*count) + " mails.", true);
        else
            state_.logging.logError("Perform Auto-Delete", {}, count.status());
    }
    data.counters.lastAutoDeleteTime = now.toText();
    (void)state_.mailbox_->data.save();  // on a full disk the owner must still get in, to make room
}
Result<std::size_t> AccountControl::Access::removeOldDeleted(DateTime now) {
    Mailbox& box = *state_.mailbox_;
    const auto folder = findDeletedFolder();
    if (!folder) return folder.status();
    const unsigned days = box.data->choices.options.autoDeleteMailsAfterDays;
    const auto old =
        box.mails.find(*folder, [&](const MailState& mail) { return box.data->arrivals.isOlder(mail.uid, now, days); });
    if (!old) return old.status();
    return box.mails.remove(*folder, *old).before.size();
}

Result<MailFolder> AccountControl::Access::findDeletedFolder() const {
    const AccountOptions& options = state_.mailbox_->data->choices.options;
    if (!options.usePutDeletedIntoDir) return MessageId::accountDirectoryDoesNotExist;
    const auto folder = state_.mailbox_->folders.find(options.putDeletedIntoDir.str());
    if (folder && equalsNoCase(folder->entry.name, inboxName)) return MessageId::illegalDirectory;
    return folder;
}

namespace {
std::int64_t kbOf(std::uint64_t bytes) { return std::int64_t((bytes + 512) / 1024); }
}  // namespace

Status AccountControl::Access::checkLimits(std::uint64_t newBytes) const {
    const std::int64_t needed = kbOf(newBytes) + *state_.promisedKb;
    return getFreeKb(needed) < needed ? MessageId::accountFull : Status();
}
Status AccountControl::Access::makeRoomFor(std::uint64_t mailBytes, bool wasPromised) {
    // Mail that has just been stored may still have its promise as well, so one with a promise asks for no other's.
    const std::int64_t own = kbOf(mailBytes);
    const std::int64_t wanted = own + (wasPromised ? 0 : std::max<std::int64_t>(*state_.promisedKb, 0));
    if (own > account_.getLargestPossibleKb()) return MessageId::emailExceedsMaxSize;  // whatever goes
    if (getRoomForMailKb(wanted) < wanted) return MessageId::accountFull;
    return removeOldestDeleted(wanted - getFreeKb(wanted), IfTooFew::removeAll);  // what else lies there was counted
}
Status AccountControl::Access::makeRoomForCopies(std::uint64_t bytes, const MailFiles::Uids& originals) {
    const std::int64_t most = account_.getMaxAccountSizeKb(), wanted = kbOf(bytes);
    const std::int64_t beyond = wanted - getFreeKb(std::min(wanted, most));
    std::int64_t allowed = most + most / 10;  // notices, too, can be beyond the limit
    // So can all that was there before it was set.
    if (beyond > allowed) allowed = std::max(allowed, 2 * kbOf(state_.mailbox_->mails.getBytesOnDisk()) - most);
    return removeOldestDeleted(beyond - allowed, IfTooFew::removeNone, originals);
}
Status AccountControl::Access::checkCopies(const MailFiles::Walk& copies) const {
    if (copies.after.empty() || getFreeKb(0) >= -std::int64_t(account_.getMaxAccountSizeKb() / 10)) return {};
    const auto original = platform::identifyFile(copies.before.front().getPath());
    const auto copy = platform::identifyFile(copies.after.front().getPath());
    return original && copy && *original == *copy ? Status() : MessageId::accountFull;
}
Status AccountControl::Access::removeOldestDeleted(std::int64_t missingKb, IfTooFew ifTooFew,
                                                   const MailFiles::Uids& spared) {
    if (missingKb <= 0) return {};
    Mailbox& box = *state_.mailbox_;
    const auto folder = findDeletedFolder();
    if (!folder) return MessageId::accountFull;
    const std::set<std::uint32_t> stay(spared.begin(), spared.end());
    const std::int64_t missing = missingKb * 1024;
    std::int64_t made = 0;
    // They have their numbers since they were deleted, so the first has lain there longest.
    const auto oldest = box.mails.find(*folder, [&](const MailState& mail) {
        const bool goes = made < missing && !stay.contains(mail.uid);
        if (goes) made += std::int64_t(mail.size);
        return goes;
    });
    if (!oldest) return oldest.status();
    if (made < missing && ifTooFew == IfTooFew::removeNone) return MessageId::accountFull;
    const auto gone = box.mails.remove(*folder, *oldest);
    state_.logging.logResult(
        "Make Room", "Deleted " + std::to_string(gone.before.size()) + " mails from " + folder->entry.name + ".",
        bool(gone.status));
    return gone.status;
}

bool AccountControl::Access::isNewsOfNoRoom() const {
    const std::string& told = state_.mailbox_->data->counters.noRoomToldTime;
    return told.empty() || DateTime::now().diffHours(DateTime::fromText(told)) >= 24;
}
std::optional<std::pair<MailFolder, std::uint32_t>> AccountControl::Access::tellOfNoRoom(std::int64_t kb,
                                                                                         const Email* refused) {
    if (!isNewsOfNoRoom()) return {};
    Mailbox& box = *state_.mailbox_;
    const EmailPtr notice = account_.notices().buildLimitNotice(MessageId::accountFull, refused);
    const auto inbox = box.folders.find(inboxName);
    if (!notice || !inbox) return {};
    const auto made = box.mails.store(*inbox, {}, [&](const std::string& path) { return notice->linkSafelyTo(path); });
    if (!made) return {};
    box.data->counters.noRoomToldTime = DateTime::now().toText();
    box.data->counters.noRoomToldKb = std::uint32_t(std::clamp<std::int64_t>(kb, 0, UINT32_MAX));
    return std::pair{*inbox, made->uid};
}

// Smaller mail may fit all the time, and some room is soon gone.
void AccountControl::Access::noteTidying() {
    AccountData::Counters& counters = state_.mailbox_->data->counters;
    if (counters.noRoomToldTime.empty()) return;
    const auto much = std::max<std::int64_t>(counters.noRoomToldKb, account_.getMaxAccountSizeKb() / 10);
    if (getRoomForMailKb(much) >= much) counters.noRoomToldTime.clear();
}

std::int64_t AccountControl::Access::getFreeKb(std::int64_t wanted) const {
    const std::int64_t most = account_.getMaxAccountSizeKb();
    if (wanted > most || most == UINT32_MAX) return most;  // no account can reach that: it costs no look at the folders
    const auto free = [&](MailFiles::Size how) {
        state_.countedKb = std::int64_t(state_.mailbox_->getSizeKb(how));
        return most - state_.countedKb;
    };
    const std::int64_t lastSeen = free(MailFiles::Size::asLastSeen);
    return lastSeen >= wanted ? lastSeen : free(MailFiles::Size::asNow);  // no mail is refused by an old count
}
std::int64_t AccountControl::Access::getRoomForMailKb(std::int64_t wanted) const {
    const std::int64_t free = getFreeKb(wanted);
    if (free >= wanted || wanted > account_.getMaxAccountSizeKb()) return free;
    const auto folder = findDeletedFolder();
    const auto deleted = folder ? state_.mailbox_->mails.getTotals(*folder) : folder.status();
    return deleted ? free + std::int64_t(deleted->sizeBytes / 1024) : free;
}

}  // namespace ovx
