#include "store/mail_folders.h"

#include <algorithm>
#include <utility>

#include "platform/files.h"
namespace ovx {
namespace {
constexpr std::size_t mostListed = 500000;  // messages of one folder; the newest ones
constexpr std::size_t mostKept = 9999;      // messages in listings that nobody looks at

// A copy that was broken off leaves a file of its own.
bool isUnfinished(std::string_view name) { return name.ends_with(".new"); }

// Of several messages with one number the oldest keeps it.
std::vector<MailState> takeOutRepeated(std::vector<MailState>& mails) {
    std::sort(mails.begin(), mails.end(), [](const MailState& a, const MailState& b) {
        return a.uid != b.uid ? a.uid < b.uid : a.time != b.time ? a.time < b.time : a.suffix < b.suffix;
    });
    std::vector<MailState> repeated;
    std::size_t kept = 0;
    for (std::size_t i = 0; i < mails.size(); ++i) {
        if (kept > 0 && mails[kept - 1].uid == mails[i].uid)
            repeated.push_back(std::move(mails[i]));
        else if (kept++ != i)
            mails[kept - 1] = std::move(mails[i]);
    }
    mails.resize(kept);
    return repeated;
}

std::optional<AccountSubDirState> readListing(const DirListEntry& dir, const std::string& path,
                                              std::vector<MailState>& repeated) {
    AccountSubDirState listing(dir.name, dir.uid);
    auto files = platform::listManyFiles(path);
    if (!files) return platform::folderExists(path) ? std::nullopt : std::optional(listing);

    const auto folder = std::make_shared<const std::string>(path);
    std::vector<MailState> mails;
    mails.reserve(files->size());
    for (auto& file : *files) {
        auto name = isUnfinished(file.name) ? std::nullopt : MessageFileName::parse(file.name);
        if (name && !name->suffix.empty())
            mails.push_back({name->uid, name->flags, std::move(name->suffix), file.size, file.lastWrite, folder});
        else
            listing.addToSize(file.size);
    }
    repeated = takeOutRepeated(mails);
    if (mails.size() > mostListed) {
        const auto end = mails.end() - std::ptrdiff_t(mostListed);
        for (auto old = mails.begin(); old != end; ++old) listing.addToSize(old->size);
        mails.erase(mails.begin(), end);
    }
    listing.put(std::move(mails));
    return listing;
}

}  // namespace

void MailFolders::count(Folder& folder, const MailState& mail, int sign) {
    const std::size_t one = std::size_t(sign);
    const std::uint64_t bytes = std::uint64_t(sign) * mail.size;
    folder.totals.messageCount += one;
    if (!mail.flags.has(MailFlags::seen)) folder.totals.unseenCount += one;
    folder.totals.sizeBytes += bytes;
    knownBytes_ += bytes;
}
void MailFolders::forget(std::string_view dir) {
    const auto known = folders_.find(dir);
    if (known == folders_.end()) return;
    knownBytes_ -= known->second.totals.sizeBytes;
    folders_.erase(known);
}
void MailFolders::clear() {
    folders_.clear();
    knownBytes_ = 0;
}

MailFolders::Folder* MailFolders::find(std::string_view dir) {
    const auto found = folders_.find(dir);
    return found == folders_.end() ? nullptr : &found->second;
}
MailFolders::Folder* MailFolders::load(const DirListEntry& dir, const std::string& path, bool withListing) {
    Folder* known = find(dir.name);
    if (known && known->totals.uid == dir.uid && (known->listing || !withListing)) {
        known->lastUse = ++uses_;
        return known;
    }
    std::vector<MailState> repeated;
    auto listing = readListing(dir, path, repeated);
    if (!listing) return nullptr;
    forget(dir.name);
    Folder& folder = folders_[dir.name];
    knownBytes_ += listing->getTotalSize();
    folder.totals = {dir.name, dir.uid, listing->getCount(), listing->getUnseenCount(), listing->getTotalSize()};
    folder.highestUid = listing->mails().empty() ? 0 : listing->mails()[listing->getCount() - 1].uid;
    folder.listing = std::move(listing);
    folder.repeated = std::move(repeated);
    folder.lastUse = ++uses_;
    dropUnused(folder);
    return &folder;
}

std::optional<AccountSubDirState> MailFolders::getListing(const DirListEntry& dir, const std::string& path) {
    const Folder* folder = load(dir, path, true);
    return folder ? folder->listing : std::nullopt;
}
std::optional<DirListExEntry> MailFolders::getTotals(const DirListEntry& dir, const std::string& path) {
    const Folder* folder = load(dir, path, false);
    return folder ? std::optional(folder->totals) : std::nullopt;
}

std::vector<MailState> MailFolders::takeRepeated(std::string_view dir) {
    Folder* folder = find(dir);
    return folder ? std::exchange(folder->repeated, {}) : std::vector<MailState>();
}
std::uint32_t MailFolders::getHighestUid(std::string_view dir) const {
    const auto found = folders_.find(dir);
    return found == folders_.end() ? 0 : found->second.highestUid;
}

void MailFolders::add(std::string_view dir, const std::vector<MailState>& mails) {
    Folder* folder = find(dir);
    if (!folder) return;
    for (const MailState& mail : mails) count(*folder, mail, 1);
    if (folder->listing) folder->listing->put(mails);
}
void MailFolders::remove(std::string_view dir, const std::vector<MailState>& mails) {
    Folder* folder = find(dir);
    if (!folder) return;
    std::vector<std::uint32_t> uids;
    uids.reserve(mails.size());
    for (const MailState& mail : mails) {
        count(*folder, mail, -1);
        uids.push_back(mail.uid);
    }
    if (folder->listing) folder->listing->remove(std::move(uids));
}
void MailFolders::change(std::string_view dir, const std::vector<MailState>& before,
                         const std::vector<MailState>& after) {
    Folder* folder = find(dir);
    if (!folder) return;
    for (const MailState& mail : before) count(*folder, mail, -1);
    for (const MailState& mail : after) count(*folder, mail, 1);
    if (folder->listing) folder->listing->put(after);
}

// Listings that somebody looks at are in memory anyway.
void MailFolders::dropUnused(const Folder& keep) {
    const auto isIdle = [&](const Folder& folder) {
        return &folder != &keep && folder.listing && !folder.listing->mails().isShared();
    };
    for (;;) {
        std::size_t kept = keep.listing->getCount();
        Folder* oldest = nullptr;
        for (auto& [name, folder] : folders_) {
            if (!isIdle(folder)) continue;
            kept += folder.listing->getCount();
            if (folder.listing->getCount() > 0 && (!oldest || folder.lastUse < oldest->lastUse)) oldest = &folder;
        }
        if (kept <= mostKept || !oldest) return;
        oldest->listing.reset();
    }
}

}  // namespace ovx
