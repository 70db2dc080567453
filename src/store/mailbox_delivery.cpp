// How a message that arrived gets into an account, or past it.
#include <algorithm>
#include <set>

#include "core/crypto/digests.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "message/mail_reader.h"
#include "message/server_mails.h"
#include "service/mail_send_usage.h"
#include "store/account_access.h"
#include "store/account_notices.h"
#include "store/hurry.h"
namespace ovx {
namespace {
constexpr std::size_t farthest = 1000;  // accounts that are asked where a redirection leads
constexpr std::size_t mostSentOn = 50;  // messages that an account knows again

using OnwardAddresses = std::function<std::vector<EmailAddress>(const EmailAddress&)>;

// False when mail to this address would only go round in circles, from one account that keeps no copy to the next.
bool arrivesSomewhere(const EmailAddress& address, const OnwardAddresses& getOnwardAddresses) {
    std::set<std::string, LessNoCase> seen;
    std::vector<EmailAddress> open{address};
    while (!open.empty()) {
        const EmailAddress next = std::move(open.back());
        open.pop_back();
        if (!seen.insert(next.getAddress()).second) continue;
        const auto onward = getOnwardAddresses ? getOnwardAddresses(next) : std::vector<EmailAddress>();
        if (onward.empty() || seen.size() > farthest) return true;
        open.insert(open.end(), onward.begin(), onward.end());
    }
    return false;
}

// A stamp for each server that a message has passed, the latest first. They name the moment and the client, so hardly
// another message has them, and whoever sends it on leaves them as they are.
class Stamps : public MailHeader {
public:
    explicit Stamps(const Email& mail) { (void)readFile(mail.getTempFilePath()); }
    std::vector<std::string> all;

private:
    void handleOtherField(const HeaderField& field) override {
        if (!equalsNoCase(field.name, "Received")) return;
        std::string text(field.value);
        std::erase_if(text, [](char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; });
        all.push_back(base64Encode(digest(DigestType::sha256, text)).substr(0, 12));
    }
};

MailFlags flagsOf(const Email& mail) {
    MailFlags flags = FlagChange::to(mail.getLearned()).applyTo({});
    flags.set(MailFlags::hasAttachments, mail.getReader().hasAttachments(PartNames::given, true));
    return flags;
}
}  // namespace

// One message on its way into one account. What needs others (their redirections, shared address books) is found out
// before the account is locked to store it; what the message causes follows once it is stored.
class AccountControl::Delivery {
public:
    Delivery(AccountControl& account, std::string_view client, const Email& mail, std::string_view folder,
             std::vector<EmailPtr>* newMails, Hurry* hurry, const Recipient& recipient)
        : account_(account),
          client_(client),
          mail_(mail),
          newMails_(newMails),
          hurry_(hurry),
          recipient_(recipient),
          folder_(!folder.empty() ? folder : mail.getDeliveryFolder()) {
        if (folder_.empty()) folder_ = inboxName;
    }

    MailDelivery run() {
        Status status = prepare();
        if (status) status = store();
        if (!status && !hasBegun_) return {status};
        if (status && staysHere_ && !isRepeated_) answer();
        (void)account_.state_->report(client_, "Deliver Email", describeOutcome(status), status);
        if (isPassing(status)) return {status};
        return {status, std::move(onward_), !staysHere_};
    }

private:
    using Stored = std::vector<std::pair<MailFolder, std::uint32_t>>;  // new messages, by their numbers
    static bool isPassing(const Status& status) {
        return !status &&
               (status.error() == MessageId::accountAccessFailed || status.error() == MessageId::accountDisabled);
    }
    std::string describeOutcome(const Status& status) const {
        std::string from = "From=" + mail_.getEnvelopeSender().getAddress();
        if (!isPassing(status)) {
            if (isRepeated_) return from + ": Email discarded due to previous delivery of the same email.";
            if (!staysHere_) return "Redirected to " + std::to_string(onward_.size()) + " addresses.";
            if (heldBack_ > 0)
                from += ", Not redirected to " + std::to_string(heldBack_) + " addresses: the group may send no more";
        }
        return from + ", For Directory=" + folder_;
    }
    bool isRepeatedIn(Access& access) const {
        return !mail_.getUniqueId().empty() && mail_.getUniqueId() == access->data->counters.lastDeliveredMailId;
    }

    // Reads the owner's rules and sees what they make of the message.
    Status prepare() {
        std::shared_ptr<const AddressBook> addressBook;
        ExtensionList sentOn;
        {
            Access access(account_, Access::reading, hurry_);
            if (!access) return access.status();
            const auto control = access->settings.delivery.load();
            if (!control) return control.status();
            control_ = *control;
            sentOn = access->data->counters.sentOn;
            if (control_->filter.useOnlyIfInAddressBook) {
                const auto book = access->settings.addressBook.load();
                if (!book) return book.status();
                addressBook = *book;
            }
        }
        const Redirection& redirection = control_->redirection;
        if (redirection.enabled) stamps_ = Stamps(mail_).all;
        // What comes back from there stays here, also when another server has sent it back.
        const bool isBack =
            mail_.getEnvelope().passedAccounts.contains(account_.getEmailAddress().getAddress()) ||
            std::any_of(stamps_.begin() + !stamps_.empty(), stamps_.end(), [&](auto& s) { return sentOn.contains(s); });
        if (redirection.enabled && !isBack)
            for (const EmailAddress& address : redirection.addresses)
                targets_.push_back({address, redirection.stillDeliver ||
                                                 arrivesSomewhere(address, account_.surroundings_.getOnwardAddresses)});
        heldBack_ = std::erase_if(targets_, [this](const Target& target) { return !maySendTo(target.address); });
        filter(addressBook.get());
        return {};
    }
    // What somebody can switch on for himself sends no further than he may. What an administrator has chosen for a
    // group that only passes its mail on is right.
    bool maySendTo(const EmailAddress& address) const {
        const Group group = account_.getGroup();
        const bool isHisChoice =
            group.allowWebMail && (group.allowRedirectionWebMailEdit || group.allowAutoResponseWebMailEdit);
        return group.maySendOut() || !isHisChoice || !account_.surroundings_.isLocal ||
               account_.surroundings_.isLocal(address);
    }
    void filter(const AddressBook* own) {
        AddressBook known(AddressBook::noLimit);
        if (own) known.mergeFrom(*own);
        const std::string group = account_.getGroupName();
        if (own && !group.empty() && account_.surroundings_.mergeSharedAddressBooks)
            account_.surroundings_.mergeSharedAddressBooks(group, known);
        const MailReader& reader = mail_.getReader();
        decision_ = control_->filter.evaluate(
            {reader.getFromAddress(), reader.getDecodedSubject(), mail_.isSpamFlagged()}, own ? &known : nullptr);
    }

    // Which addresses this message goes on to. When none of them leads anywhere, the account keeps it. Answers whose
    // turn it is next.
    std::uint32_t chooseRedirections(std::uint32_t inCycle) {
        const Redirection& redirection = control_->redirection;
        if (redirection.cycleMode && !targets_.empty()) {
            if (inCycle >= targets_.size()) inCycle = 0;
            targets_ = {targets_[inCycle++]};
            heldBack_ = 0;
        }
        const bool leadsOn = std::any_of(targets_.begin(), targets_.end(), [](const Target& t) { return t.arrives; });
        if (leadsOn) {
            const std::size_t claimed = account_.surroundings_.sendUsage.claimSendingOn(
                account_.getEmailAddress().getAddress(), account_.getGroup().getSendLimits(), mail_.getSizeBytes(),
                targets_.size());
            heldBack_ += targets_.size() - claimed;
            targets_.resize(claimed);
            for (const Target& target : targets_) onward_.push_back(target.address);
        }
        staysHere_ = redirection.shouldDeliverLocally() || !leadsOn || heldBack_ > 0;
        return inCycle;
    }

    Status store() {
        (void)mail_.writeOutFile();  // before anybody has to wait for this account
        Access access(account_, Access::changing, hurry_);
        if (!access) return access.status();
        hasBegun_ = true;
        AccountData::Counters& counters = access->data->counters;
        // Where the process has ended in between, only this account has seen it. So it goes on again, to the same ones.
        isRepeated_ = isRepeatedIn(access);
        const bool stepsBack = isRepeated_ && counters.redirectionCycleIndex > 0;
        const std::uint32_t nextInCycle = chooseRedirections(counters.redirectionCycleIndex - stepsBack);
        if (isRepeated_) return {};

        Stored stored;
        Status status;
        if (staysHere_ && decision_ && decision_->deleteMessage) {
            status = MessageId::deletedByAccountFilter;
        } else if (staysHere_) {
            if (decision_) folder_ = decision_->folder.empty() ? inboxName : decision_->folder;
            status = put(access, mail_, folder_, flagsOf(mail_), stored, recipient_.hasRoom);
            if (!status && status.error() == MessageId::accountFull) {
                if (auto told = access.tellOfNoRoom(std::int64_t(mail_.getSizeKB()), &mail_))
                    stored.push_back(std::move(*told));
            } else if (!status && !isPassing(status)) {
                const EmailPtr notice = account_.notices().buildLimitNotice(status.error(), &mail_);
                std::string inbox(inboxName);
                if (notice) (void)put(access, *notice, inbox, {}, stored);
            }
        }
        if (!isPassing(status)) {
            if (status || status.error() != MessageId::accountFull) counters.lastDeliveredMailId = mail_.getUniqueId();
            counters.redirectionCycleIndex = nextInCycle;
            if (!onward_.empty() && !stamps_.empty()) counters.sentOn.add(stamps_.front());
            if (counters.sentOn.getItemCount() > mostSentOn) counters.sentOn.remove(counters.sentOn.getItem(0));
            const Status saved = access->data.save();
            if (saved || isRepeatedIn(access)) return status;  // the next try would find it delivered
            status = saved;
        }
        for (const auto& [folder, uid] : stored) access->mails.remove(folder, {uid});
        return status;
    }
    // A folder that is not there is no reason to lose a message.
    Status put(Access& access, const Email& mail, std::string& folder, MailFlags flags, Stored& stored,
               bool wasPromised = false) const {
        auto place = access->folders.find(folder);
        if (!place) place = access->folders.find(inboxName);
        if (!place) return place.status();
        folder = place->entry.name;
        if (mail.mayHaveArrived()) {
            const auto isThere = holds(*place, mail);
            if (!isThere || *isThere) return accessStatus(isThere ? platform::Done() : isThere.cause());
        }
        if (const Status room = access.makeRoomFor(mail.getSizeBytes(), wasPromised); !room) return room;
        const auto made = access->mails.store(
            *place, flags, [&](const std::string& path) { return mail.linkSafelyTo(path); }, mail.getUniqueId());
        if (made) stored.emplace_back(*place, made->uid);
        return made.status();
    }

    // Whole, that is: a power cut can leave the start of it.
    static platform::Outcome<bool> holds(const MailFolder& folder, const Email& mail) {
        const auto names = platform::listNames(folder.path);
        if (!names) return names.isAbsent() ? platform::Outcome<bool>(false) : names.cause();
        return std::ranges::any_of(*names, [&](const std::string& file) {
            const auto name = MessageFileName::parse(file);
            return name && name->isOf(mail.getUniqueId()) &&
                   platform::getFileSize(folder.path + file).value_or(0) == mail.getSizeBytes();
        });
    }

    void answer() {
        const bool wanted = newMails_ && control_->autoResponses.enabled && !(decision_ && decision_->junk) &&
                            account_.getGroup().allowAutoResponses;
        if (!wanted) return;
        const AccountNotices notices = account_.notices();
        MailSendUsage& usage = account_.surroundings_.sendUsage;
        const std::string account = notices.account.getAddress();
        if (!maySendTo(mail_.getEnvelopeSender()) || usage.checkSendingOn(account, account_.getGroup().getSendLimits()))
            return;
        if (!account_.surroundings_.automaticAnswers.claim(notices.account.getAddress(), mail_)) return;
        EmailPtr response = notices.buildAutoResponse(control_->autoResponses, mail_);
        if (!response) return;
        if (response->getRecipientCount() > 0)
            account_.state_->logging.logDebugResult("Generated Auto-Response",
                                                    "To=" + response->getRecipient(0).getAddress(), true);
        usage.recordSentOn(account, response->getSizeBytes());
        newMails_->push_back(std::move(response));
    }

    struct Target {
        EmailAddress address;
        bool arrives;
    };
    AccountControl& account_;
    const std::string_view client_;
    const Email& mail_;
    std::vector<EmailPtr>* const newMails_;
    Hurry* const hurry_;
    const Recipient& recipient_;
    std::string folder_;
    bool hasBegun_ = false, isRepeated_ = false, staysHere_ = true;
    std::shared_ptr<const DeliveryControl> control_;
    std::vector<std::string> stamps_;
    std::vector<Target> targets_;
    std::vector<EmailAddress> onward_;
    std::size_t heldBack_ = 0;  // addresses to which the account may send no more
    std::optional<AccountFilter::Decision> decision_;
};

MailDelivery AccountControl::deliverEmail(std::string_view client, const Email& mail, std::string_view folder,
                                          std::vector<EmailPtr>* newMails, Hurry* hurry, const Recipient& recipient) {
    return Delivery(*this, client, mail, folder, newMails, hurry, recipient).run();
}

std::shared_ptr<const void> AccountControl::promiseRoom(std::int64_t kb) {
    const auto all = state_->promisedKb;
    *all += kb;
    return {all.get(), [all, kb](const void*) { *all -= kb; }};
}
Status AccountControl::wouldTake(std::int64_t kb) {
    if (const Status usable = checkUsable(); !usable) return usable;
    if (kb <= getLargestPossibleKb()) return getFreeKb(kb) >= kb ? Status() : MessageId::accountFull;
    Hurry hurry;
    const auto onward = findOnwardAddresses(&hurry);
    if (!onward) return onward.status();
    return onward->empty() ? Status(MessageId::emailExceedsMaxSize) : Status();
}
void AccountControl::tellOfNoRoom(std::int64_t kb, const Email* refused) {
    Hurry hurry;
    Access access(*this, Access::reading, &hurry);
    if (!access || !access.isNewsOfNoRoom() || !access->data.beginChange()) return;
    if (const auto told = access.tellOfNoRoom(kb, refused); told && !access->data.save())
        access->mails.remove(told->first, {told->second});
}
std::int64_t AccountControl::getFreeKb(std::int64_t wanted) {
    const std::int64_t promised = *state_->promisedKb;
    std::int64_t free = getMaxAccountSizeKb() - state_->countedKb - promised;
    if (free >= wanted) return free;  // most mail comes where there is room: it takes no turn
    free = unlimited;
    Hurry hurry;
    if (Access access(*this, Access::reading, &hurry); access)
        free = access.getRoomForMailKb(wanted + promised) - promised;
    return free >= wanted || getOnwardAddresses(&hurry).empty() ? free : unlimited;
}
std::vector<EmailAddress> AccountControl::getOnwardAddresses(Hurry* hurry) {
    auto found = findOnwardAddresses(hurry);
    return found ? std::move(*found) : std::vector<EmailAddress>();  // the mail then waits for this account
}
Result<std::vector<EmailAddress>> AccountControl::findOnwardAddresses(Hurry* hurry) {
    Access access(*this, Access::reading, hurry);
    const auto control = access ? access->settings.delivery.load() : access.status();
    if (!control) return control.status();
    const Redirection& redirection = (*control)->redirection;
    if (redirection.shouldDeliverLocally()) return std::vector<EmailAddress>();
    return std::vector<EmailAddress>(redirection.addresses.begin(), redirection.addresses.end());
}
AccountNotices AccountControl::notices() const {
    const auto general = surroundings_.general.get();
    return {surroundings_.texts, getEmailAddress(), general->adminEmail, general->primaryDomain};
}

}  // namespace ovx
