#include "delivery/out_mail.h"

#include <algorithm>
#include <set>

#include "accounts/accounts.h"
#include "core/jobs/shared_places.h"
#include "core/text/strings.h"
#include "message/dkim/dkim_processor.h"
namespace ovx {
namespace {
constexpr std::chrono::milliseconds transferStopLimit = std::chrono::hours(1), patienceBeforeFlush(50);
constexpr std::string_view statusEnding = ".ini", bodyEnding = ".ini.txt";

bool isStatusName(std::string_view name) {
    const auto divider = name.find('_');
    return endsWithNoCase(name, statusEnding) && divider != name.npos && divider > 0;
}
std::string kbText(const QueuedMail& mail) { return uintToString(mail.getBodySizeKB()) + " KB"; }
}  // namespace

class OutMail::Thread : public SingleThreadByPool {
public:
    Thread(ThreadPool& pool, OutMail& outMail) : SingleThreadByPool(pool), outMail_(outMail) {}

private:
    void run() override { outMail_.work(); }
    OutMail& outMail_;
};

OutMail::OutMail(GenSystems& systems, MakeOutMailTransfer makeTransfer)
    : WithSettings(
          {"outmail", "Outgoing Email", MessageId::outMailSettingsNotLoaded, MessageId::outMailSettingsNotSaved},
          systems),
      makeTransfer_(std::move(makeTransfer)) {
    failureLog_.setLevel(LogFile::Level::nothing);
}
OutMail::~OutMail() { deinit(); }

void OutMail::applyFailureLogSettings(unsigned cacheKB, unsigned maxSizeKB, LogFile::Level level,
                                      std::uint32_t savedFileNumber) {
    failureLog_.setBaseName(baseFolder() + "logs\\outmailfail_");
    failureLog_.setCacheKB(cacheKB);
    failureLog_.setLevel(level);
    failureLog_.setMaxSizeKB(maxSizeKB);
    if (failureLog_.getFileNumber() < savedFileNumber) failureLog_.setFileNumber(savedFileNumber);
}

// --- Messages come in ---

OutMail::Queued OutMail::addToQueue(Email& mail) {
    const auto settings = this->settings().get();
    if (areSettingsUnknown()) return Queued::notNow;
    if (!settings->enabled) return Queued::disabled;
    if (mail.getRecipients().empty()) return Queued::yes;

    Lock gate(folderGate_);
    const std::shared_lock folder(folderLock_);
    gate.unlock();
    const OutMailHolder sender = senderOf(mail);
    std::vector<Recipient> all = mail.getRecipients();
    for (Recipient& one : all) one.customer = customerOf(one.broughtBy);
    std::vector<OutMailHolder> holders = holdersOf(all, sender);
    std::set<OutMailHolder> waiting;
    Places::iterator places;
    {
        const Lock hold(lock_);
        std::ranges::copy_if(holders, std::inserter(waiting, waiting.end()),
                             [this](const OutMailHolder& one) NEEDS_LOCK(lock_) { return !hasRoom(one); });
        std::erase_if(holders, [&](const OutMailHolder& one) { return waiting.contains(one); });
        if (!holders.empty()) places = comingIn_.insert(comingIn_.end(), withCustomers(holders));
    }
    std::vector<Recipient> now, later;
    for (const Recipient& one : all) (waiting.contains(holderOf(one, sender)) ? later : now).push_back(one);
    if (!waiting.empty()) {
        std::string names;
        for (const OutMailHolder& one : waiting) names.append(names.empty() ? "" : ", ").append(one.name);
        log().logResult("Add Email To Queue", uintToString(mail.getSizeKB()) + " KB: Queue full for " + names + ".",
                        false);
    }
    if (now.empty()) return Queued::noRoomYet;

    mail.setRecipients(std::move(now));
    const bool isSafe = store(mail, sender, places);
    if (!isSafe) std::ranges::copy(mail.getRecipients(), std::back_inserter(later));
    mail.setRecipients(std::move(later));
    return !isSafe ? Queued::notNow : mail.getRecipients().empty() ? Queued::yes : Queued::noRoomYet;
}

// The places are taken until the message has its own.
bool OutMail::store(const Email& mail, const OutMailHolder& sender, Places::iterator places) {
    (void)platform::makeFolder(queueFolder());
    const auto queued = std::make_shared<QueuedMail>(queueFolder());
    platform::Done isSafe = queued->create(mail, sign(mail, *settings().get()), sequence_++, sender);
    const std::string size = kbText(*queued);
    bool isAtWork = false, isRoomLeft = false;
    OutMailQueue::Number number = 0;
    {
        const Lock hold(lock_);
        comingIn_.erase(places);
        isAtWork = thread_ && !isPaused_;
        if (isSafe) {
            OutMailQueueEntry entry(*queued);
            entry.mail = queued;
            number = queue_.add(std::move(entry));
            isRoomLeft = hasRoom(sender);
        }
        wake_.notify_all();
    }
    if (isSafe) isSafe = queued->makeSafe(folderFlush_, isAtWork ? patienceBeforeFlush : patienceBeforeFlush.zero());
    if (isSafe) {
        const Lock hold(lock_);
        queue_.close(number);
    }
    if (isSafe)
        log().logResult("Add Email To Queue", size, true);
    else
        log().logError("Add Email To Queue", uintToString(mail.getSizeKB()) + " KB",
                       statusOf(isSafe, MessageId::accessFailed));
    if (isRoomLeft) roomBell_();
    return bool(isSafe);
}

std::string OutMail::customerOf(const std::string& account) const {
    return systems().accounts && SharedPlaces::isAccount(account) ? systems().accounts->customerOf(account) : "";
}
OutMailHolder OutMail::senderOf(const Email& mail) const {
    const EmailEnvelope& envelope = mail.getEnvelope();
    const std::string name = mail.getHolder();
    const bool isStrangers = !envelope.senderTrusted || envelope.isStrangersText || envelope.isServersText;
    const bool isFromStranger = envelope.login.empty() && isStrangers;
    if (!SharedPlaces::isAccount(name)) return {name, isFromStranger ? std::string(OutMailHolder::strangers) : name};
    const std::string customer = customerOf(name);
    if (!isFromStranger) return {name, customer};
    if (!envelope.isServersText || envelope.recipients.empty()) return {name, OutMailHolder::sendingOn(customer)};
    return {toLowerCase(envelope.recipients[0].getDomain()), OutMailHolder::answering(customer)};
}
bool OutMail::hasRoom(const OutMailHolder& holder) const {
    const auto countHeldBy = [&](const OutMailHolder& one) NEEDS_LOCK(lock_) {
        const auto isAmong = [&](const std::set<OutMailHolder>& places) { return places.contains(one); };
        return queue_.countHeldBy(one) + std::uint64_t(std::ranges::count_if(comingIn_, isAmong));
    };
    const auto placesLeft = [](std::uint64_t most, std::uint64_t taken) { return most - std::min(most, taken); };
    const std::uint64_t all = countQueued(), size = settings().get()->maxQueueSize;
    std::uint64_t left = placesLeft(size, all);
    if (holder.isCausedByStrangers())
        left = std::min(placesLeft(size - size / 50, all),
                        placesLeft(size - size / 5, countHeldBy(OutMailHolder::allOfStrangers())));
    if (holder.isAnswer())
        left = std::min(left, placesLeft((size * 2 + 4) / 5, countHeldBy(OutMailHolder::allAnswers())));
    const bool isCustomer = holder.name == holder.customer;
    return (isCustomer || countHeldBy(holder) * 2 < left) &&
           (holder.customer.empty() || countHeldBy({"", holder.customer}) < left * 4);
}
bool OutMail::hasRoomFor(const Email& mail, Recipient recipient) const {
    recipient.customer = customerOf(recipient.broughtBy);
    const OutMailHolder holder = holderOf(recipient, senderOf(mail));
    const Lock hold(lock_);
    return hasRoom(holder);
}

std::string OutMail::sign(const Email& mail, const OutMailSettings& settings) const {
    if (!mail.mayBeSigned()) return {};
    // What the server writes has no sender on its envelope, lest machines answer each other, nor has a mail program's
    // receipt.
    const EmailAddress author = mail.getEnvelope().isServersText   ? mail.getReader().getEnvelope().getFrom()
                                : mail.getEnvelopeSender().empty() ? EmailAddress(mail.getEnvelope().login)
                                                                   : mail.getEnvelopeSender();
    const std::string domain(author.getDomain());
    const OutMailDKIM* entry = settings.useDkim ? settings.findDkim(domain) : nullptr;
    if (!entry || !entry->enabled) return {};
    std::string field;
    const std::string error = DKIMProcessor::signEmail(mail, entry->selector, entry->domain, field);
    log().logResult("Add DKIM Header Line", error.empty() ? "Domain=" + domain : error, error.empty());
    return field;
}

void OutMail::logStep(const QueuedMail& mail, std::string_view step) const {
    log().logResult("Process Email", kbText(mail) + ": " + std::string(step), true);
}

void OutMail::logTrouble(std::string_view action, std::string_view file, platform::Cause cause) const {
    log().logError(action, file, Status(MessageId::accessFailed, cause));
}

// --- The service ---

Status OutMail::init() {
    const std::scoped_lock service(serviceLock_);
    if (isEnabled()) return startWork();
    endWork();
    return {};
}
void OutMail::deinit() {
    const std::scoped_lock service(serviceLock_);
    endWork();
}

Status OutMail::startWork() {
    {
        const Lock hold(lock_);
        isPaused_ = false;
        wake_.notify_all();
        if (thread_ && thread_->isRunning()) return {};
    }
    loadQueue();
    auto thread = makePoolJob<Thread>(systems().pool, *this);
    if (!thread->start()) return MessageId::notEnoughResources;
    const Lock hold(lock_);
    thread_ = std::move(thread);
    return {};
}

// What the end of a process left: a status that was being written beside its file, and a message without its status,
// which was served or never left the sorter's hands.
bool OutMail::isLeftBehind(const std::string& name) const {
    if (endsWithNoCase(name, ".new")) return true;
    return endsWithNoCase(name, bodyEnding) &&
           platform::fileIsAbsent(queueFolder() + name.substr(0, name.size() - bodyEnding.size()) + ".ini");
}
void OutMail::loadQueue() {
    const std::scoped_lock gate(folderGate_);
    const std::scoped_lock folder(folderLock_);
    (void)platform::makeFolder(queueFolder());
    const auto names = platform::listNames(queueFolder());
    {
        const Lock hold(lock_);
        (void)queue_.takeAll();
        queue_.applySettings(settings().get());
        loadIsDue_ = names ? std::nullopt : std::optional(platform::now() + retryDelay);
    }
    if (!names) return logTrouble("Load Queue Contents", {}, names.cause());
    unsigned found = 0;
    for (const std::string& name : *names) {
        if (!isStatusName(name)) {
            if (isLeftBehind(name)) (void)platform::removeFile(queueFolder() + name);
            continue;
        }
        ++found;
        QueuedMail mail(queueFolder());
        const auto loaded = load(mail, name, false);
        if (loaded != QueuedMail::Loaded::yes && loaded != QueuedMail::Loaded::notNow) continue;
        OutMailQueueEntry entry(mail);
        entry.isUnread = loaded == QueuedMail::Loaded::notNow;
        if (entry.isUnread) entry.notBefore = platform::now() + retryDelay;
        const Lock hold(lock_);
        queue_.add(std::move(entry));
    }
    log().logResult("Load Queue Contents", "Found " + uintToString(found) + " emails.", true);
}

void OutMail::endWork() {
    PoolJob<Thread> thread;
    {
        const Lock hold(lock_);
        isStopping_ = true;
        wake_.notify_all();
        thread = std::move(thread_);
    }
    if (thread) thread->stop(transferStopLimit);
    std::list<Transfer> open;
    std::vector<OutMailQueueEntry> unloaded;
    {
        const Lock hold(lock_);
        open.swap(transfers_);
        for (Transfer& transfer : open) interrupt(transfer);
        unloaded = queue_.takeAll();
        returns_.clear();  // they are written anew
        returnsSignal_.clear();
        ++run_;
        isStopping_ = isPaused_ = false;
    }
    for (Transfer& transfer : open) (void)endTransfer(transfer);
    for (const OutMailQueueEntry& entry : unloaded)
        if (entry.mail) (void)entry.mail->save();
    if (!unloaded.empty()) log().logResult("Unload Queue Contents", {}, true);
}

void OutMail::interrupt(Transfer& transfer) {
    if (transfer.stage < Stage::isLeaving) transfer.stage = Stage::isLeaving;
    transfer.job->requestCancel();
}
// Recipients who have the message are done; for the others an interrupted attempt does not count.
QueuedMail::Left OutMail::endTransfer(Transfer& transfer) {
    (void)transfer.job->stop(transferStopLimit);
    {
        const Lock hold(lock_);
        bytesIn_ += transfer.job->getBytesReceived();
        bytesOut_ += transfer.job->getBytesSent();
    }
    return transfer.mail->endAttempt(transfer.attempt, transfer.stage != Stage::hasEnded);
}

void OutMail::requestStop() {
    const Lock hold(lock_);
    isPaused_ = true;
    for (Transfer& transfer : transfers_) interrupt(transfer);
}
bool OutMail::isInitialised() const {
    const Lock hold(lock_);
    return thread_ && thread_->isRunning();
}
void OutMail::settingsChanged() {
    Lock hold(lock_);
    queue_.applySettings(settings().get());
    wake_.notify_all();
    hold.unlock();
    roomBell_();
}

Service::Traffic OutMail::getTraffic() const {
    const Lock hold(lock_);
    std::uint64_t in = bytesIn_, out = bytesOut_;
    for (const Transfer& transfer : transfers_) {
        in += transfer.job->getBytesReceived();
        out += transfer.job->getBytesSent();
    }
    return {(in + 512) / 1024, (out + 512) / 1024, unsigned(transfers_.size())};
}
unsigned OutMail::queuedCount() const {
    const Lock hold(lock_);
    return countQueued();
}

OutMail::Emptied OutMail::deleteQueueContents() {
    constexpr std::string_view action = "Delete Queue Contents";
    const std::scoped_lock service(serviceLock_);
    const bool wasRunning = isInitialised();
    endWork();
    if (wasRunning) log().logResult(action, "Temporarily disabled.", true);
    unsigned files = 0;
    platform::Cause trouble;
    {
        const std::scoped_lock gate(folderGate_);
        const std::scoped_lock folder(folderLock_);
        const auto names = platform::listNames(queueFolder());
        if (!names.isAbsent()) trouble = names.cause();
        for (const std::string& name : names.value_or({})) {
            const platform::Done removed = platform::removeFile(queueFolder() + name);
            files += removed;
            if (!removed && !removed.isAbsent()) trouble = removed.cause();
        }
    }
    roomBell_();
    log().logResult(action, uintToString(files / 2) + " emails.", platform::Done(trouble));
    const Emptied deleted{files / 2, statusOf(trouble, MessageId::accessFailed)};
    if (!wasRunning) return deleted;
    if (const Status started = startWork(); !started) {
        log().logError(action, "Re-initialised.", started);
        return {deleted.messages, started};
    }
    log().logResult(action, "Re-initialised.", true);
    return deleted;
}

}  // namespace ovx
