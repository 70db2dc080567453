#include "store/mailbox/mail_files.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>

#include "platform/file_identity.h"
#include "platform/system.h"

namespace ovx {
namespace {
constexpr std::size_t mostKept = 9999;  // messages in listings that nobody looks at

MailState placed(MailState mail, const std::shared_ptr<const std::string>& folder, const MessageFileName& name) {
    mail.folder = folder;
    mail.setName(name);
    return mail;
}
void append(std::vector<MailState>& all, std::vector<MailState> more) {
    if (all.empty())
        all = std::move(more);
    else
        all.insert(all.end(), std::make_move_iterator(more.begin()), std::make_move_iterator(more.end()));
}
}  // namespace

// --- What is known ---

// Another number means another folder, whatever its name.
MailFiles::Known* MailFiles::findKnown(const DirListEntry& dir) {
    const auto found = known_.find(dir.name);
    return found != known_.end() && found->second.content.totals().uid == dir.uid ? &found->second : nullptr;
}

Result<MailFiles::Known*> MailFiles::load(const MailFolder& folder, Need need) {
    Known* known = findKnown(folder.entry);
    const std::uint32_t foreignWrites = data_.foreignWrites();
    const bool isStale = known && (known->foreignWrites != foreignWrites || !known->content.isUntouched());
    const bool mustRead = !known || isStale || (need == Need::listing && !known->content.listing());
    if (mustRead) {
        auto content = readAndNumber(folder);
        if (!content) return content.status();
        known = &known_[folder.entry.name];
        known->content = std::move(*content);
        known->foreignWrites = foreignWrites;
        if (isStale) data_.noteChange();
    }
    if (need == Need::listing) known->lastListed = ++listings_;
    if (mustRead) dropUnused(known);
    if (need == Need::size && known->lastListed == 0) {  // mail comes, and nobody looks
        known->content.dropListing();
        if (mustRead && known->content.totals().messageCount > mostKept) platform::giveBackFreeMemory();
    }
    return known;
}

// Whoever was killed between storing a message and saving its number leaves a counter that lags behind, and maybe a
// second message of that number.
Result<FolderContent> MailFiles::readAndNumber(const MailFolder& folder) {
    std::vector<MailState> repeated;
    auto content = FolderContent::read(folder, repeated);
    if (!content) return accessFailed(content.cause());
    const MailList& mails = content->listing()->mails();
    const std::size_t believed = mails.lowerBound(AccountDataFile::highestBelievedUid);
    const std::uint32_t highest = believed == 0 ? 0 : mails.uidAt(believed - 1);
    const auto lags = [&] { return highest >= data_->counters.nextMailUid; };
    if (!lags() && repeated.empty()) return std::move(*content);

    if (Status begun = data_.beginChange(); !begun) return begun;
    if (lags()) data_->counters.nextMailUid = highest + AccountDataFile::uidReserve;
    for (const MailState& mail : repeated)
        (void)transfer(mail, placed(mail, mail.folder, {data_->counters.nextMailUid, mail.flags, mail.getSuffix()}),
                       platform::moveFile);
    (void)data_.save();  // or the next one to open the account finds the same
    if (!repeated.empty()) content = FolderContent::read(folder, repeated);
    if (!content) return accessFailed(content.cause());
    return std::move(*content);
}

// What somebody opened stays: the one loaded last whatever its size, others below the limit. Listings that somebody
// holds are in memory anyway.
void MailFiles::dropUnused(const Known* loaded) {
    if (known_.size() > data_->choices.dirs.size())
        std::erase_if(known_, [&](const auto& one) { return &one.second != loaded && !data_->findDir(one.first); });
    std::vector<Known*> unused;
    for (auto& [name, known] : known_) {
        const auto& listing = known.content.listing();
        if (listing && !listing->mails().empty() && !listing->mails().isShared()) unused.push_back(&known);
    }
    std::ranges::sort(unused, std::greater(), &Known::lastListed);
    std::size_t kept = 0;
    for (Known* known : unused) {
        if (loaded && known->lastListed == listings_ && listings_ > 0) continue;
        kept += known->content.listing()->getCount();
        if (kept > mostKept) known->content.dropListing();
    }
}

// --- Looking ---

Result<AccountSubDirState> MailFiles::getListing(const MailFolder& folder) {
    const auto known = load(folder, Need::listing);
    if (!known) return known.status();
    return *(*known)->content.listing();
}
Result<DirListExEntry> MailFiles::getTotals(const MailFolder& folder) {
    const auto known = load(folder, Need::totals);
    if (!known) return known.status();
    return (*known)->content.totals();
}
Result<MailFiles::Uids> MailFiles::find(const MailFolder& folder, const std::function<bool(const MailState&)>& wanted) {
    const auto listing = getListing(folder);
    if (!listing) return listing.status();
    Uids uids;
    listing->mails().each([&](const MailState& mail) {
        if (wanted(mail)) uids.push_back(mail.uid);
    });
    return uids;
}

std::uint64_t MailFiles::getBytes(Size how) {
    std::uint64_t bytes = 0;
    // By index: looking into a folder can renew the account's data.
    for (std::size_t i = 0; i < data_->choices.dirs.size(); ++i) {
        const DirListEntry& dir = data_->choices.dirs[i];
        const Known* known = how == Size::asLastSeen ? findKnown(dir) : nullptr;
        if (known && known->foreignWrites == data_.foreignWrites())
            bytes += known->content.totals().sizeBytes;
        else if (const auto read = load(tree_.folderOf(dir), Need::size))
            bytes += (*read)->content.totals().sizeBytes;
    }
    return bytes;
}
std::uint64_t MailFiles::getBytesOnDisk() {
    std::set<platform::FileIdentity> counted;
    std::uint64_t bytes = 0;
    for (std::size_t i = 0; i < data_->choices.dirs.size(); ++i)
        if (const auto listing = getListing(tree_.folderOf(data_->choices.dirs[i])))
            listing->mails().each([&](const MailState& mail) {
                const auto file = platform::identifyFile(mail.getPath());
                if (file && counted.insert(*file).second) bytes += mail.size;
            });
    return bytes;
}
void MailFiles::lookForChanges() {
    std::vector<std::string> touched;
    for (const auto& [name, known] : known_)
        if (known.lastListed > 0 && !known.content.isUntouched()) touched.push_back(name);
    for (const std::string& name : touched)
        if (const auto folder = tree_.find(name)) (void)load(*folder, Need::totals);
}
std::vector<std::weak_ptr<const AccountSubDirState>> MailFiles::getKeptListings() const {
    std::vector<std::weak_ptr<const AccountSubDirState>> kept;
    for (const auto& [name, known] : known_) {
        const auto& listing = known.content.listing();
        const bool isLookedAt = listing && known.lastListed > 0;
        if (!isLookedAt || known.foreignWrites != data_.foreignWrites() || !known.content.isUntouched()) continue;
        const DirListEntry* dir = data_->findDir(name);
        if (dir && dir->uid == listing->getDirUid()) kept.emplace_back(listing);
    }
    return kept;
}

// --- Changing ---

// What others did there is read first, or it would pass for the account's own doing.
Status MailFiles::prepareTarget(const MailFolder& folder) {
    if (const auto made = folder.makeOnDisk(); !made) return accessStatus(made);
    return findKnown(folder.entry) ? load(folder, Need::size).status() : Status();
}
void MailFiles::follow(const MailFolder& folder, const std::vector<MailState>& gone,
                       const std::vector<MailState>& come) {
    if (Known* known = findKnown(folder.entry); known && !(gone.empty() && come.empty()))
        known->content.follow(gone, come);
}

Result<MailState> MailFiles::store(const MailFolder& folder, MailFlags flags, const Put& put,
                                   std::string_view messageId) {
    if (Status ready = prepareTarget(folder); !ready) return ready;
    const std::uint32_t uid = data_->counters.nextMailUid;
    const std::string path =
        folder.path + MessageFileName{uid, flags, MessageFileName::makeSuffix(uid, messageId)}.text();
    if (const auto stored = put(path); !stored) return accessStatus(stored);
    const auto mail = MailState::fromFile(path);
    if (mail) follow(folder, {}, {*mail});
    if (const auto safe = mail ? platform::flushFolder(folder.path) : platform::Done(mail.cause()); !safe) {
        if (platform::removeFile(path) && mail) follow(folder, {*mail}, {});
        return accessStatus(safe);
    }
    ++data_->counters.nextMailUid;
    return *mail;
}

// `to` has the next number.
platform::Outcome<MailState> MailFiles::transfer(const MailState& mail, MailState to, Transfer how) {
    if (const auto done = how(mail.getPath(), to.getPath()); !done) return done.cause();
    ++data_->counters.nextMailUid;
    return to;
}
MailFiles::Walk MailFiles::copy(const MailFolder& from, const Uids& uids, const MailFolder& to, FlagChange change) {
    const auto step = [&, path = std::make_shared<const std::string>(to.path)](const MailState& mail) {
        const std::uint32_t uid = data_->counters.nextMailUid;
        const MessageFileName name{uid, change.applyTo(mail.flags), MessageFileName::makeSuffix(uid)};
        return transfer(mail, placed(mail, path, name), platform::linkOrCopy);
    };
    Walk walk = this->walk(from, uids, {step, &to, false});
    if (walk.status) walk.status = accessStatus(platform::flushFolder(to.path));
    return walk;
}
MailFiles::Walk MailFiles::move(const MailFolder& from, const Uids& uids, const MailFolder& to, FlagChange change) {
    const auto step = [&, path = std::make_shared<const std::string>(to.path)](const MailState& mail) {
        const MessageFileName name{data_->counters.nextMailUid, change.applyTo(mail.flags), mail.getSuffix()};
        return transfer(mail, placed(mail, path, name), platform::moveFile);
    };
    return walk(from, uids, {step, &to});
}
MailFiles::Walk MailFiles::changeFlags(const MailFolder& folder, const Uids& uids, FlagChange change) {
    const auto step = [&](const MailState& mail) -> platform::Outcome<MailState> {
        if (change.applyTo(mail.flags) == mail.flags) return mail;
        const MailState renamed = placed(mail, mail.folder, {mail.uid, change.applyTo(mail.flags), mail.getSuffix()});
        if (const auto done = platform::moveFile(mail.getPath(), renamed.getPath()); !done) return done.cause();
        return renamed;
    };
    return walk(folder, uids, {step, &folder});
}
MailFiles::Walk MailFiles::remove(const MailFolder& folder, const Uids& uids) {
    return walk(folder, uids, {[](const MailState& mail) -> platform::Outcome<MailState> {
                    if (const auto done = platform::removeFile(mail.getPath()); !done) return done.cause();
                    return mail;
                }});
}

// Somebody else may have hands on the folder this very moment: at the first file that is missing it is read again.
MailFiles::Walk MailFiles::walk(const MailFolder& folder, const Uids& uids, const Action& action) {
    Walk walk;
    if (action.target && action.target != &folder) walk.status = prepareTarget(*action.target);
    if (!walk.status) return walk;
    const std::size_t done = walkListing(folder, uids, action, true, walk);
    if (done == uids.size()) return walk;
    known_.erase(folder.entry.name);
    data_.noteChange();
    walkListing(folder, std::span(uids).subspan(done), action, false, walk);
    return walk;
}

// Answers how many of `uids` are dealt with.
std::size_t MailFiles::walkListing(const MailFolder& folder, std::span<const std::uint32_t> uids, const Action& action,
                                   bool stopsAtMissingFile, Walk& walk) {
    const auto listing = getListing(folder);
    if (!listing) {
        walk.status = listing.status();
        return uids.size();
    }
    std::vector<MailState> before, after;
    std::size_t done = 0;
    for (; done < uids.size(); ++done) {
        const auto mail = listing->findByUid(uids[done]);
        auto stepped = mail ? action.step(*mail) : platform::Cause::absent();
        if (stepped) {
            before.push_back(*mail);
            if (action.target) after.push_back(std::move(*stepped));
        } else if (!mail) {
            ++walk.gone;
        } else if (!stepped.isAbsent() || !platform::fileIsAbsent(mail->getPath())) {
            if (walk.status) walk.status = accessFailed(stepped.cause());
            walk.refused.push_back(*mail);
        } else if (stopsAtMissingFile) {
            break;
        } else {
            ++walk.gone;
        }
    }
    if (action.target == &folder && action.leavesSource) {
        follow(folder, before, after);
    } else {
        if (action.leavesSource) follow(folder, before, {});
        if (action.target) follow(*action.target, {}, after);
    }
    append(walk.before, std::move(before));
    append(walk.after, std::move(after));
    return done;
}

}  // namespace ovx
