#include "store/mailbox/folder_content.h"

#include <algorithm>
#include <utility>

#include "platform/files.h"
#include "platform/large_list.h"
namespace ovx {
namespace {
// A copy that was broken off leaves a file of its own.
bool isUnfinished(std::string_view name) { return name.ends_with(".new"); }

// Of several messages with one number the oldest keeps it.
std::vector<MailState> takeOutRepeated(std::vector<MailState>& mails) {
    std::sort(mails.begin(), mails.end(), [](const MailState& a, const MailState& b) {
        return a.uid != b.uid ? a.uid < b.uid : a.time != b.time ? a.time < b.time : a.getPath() < b.getPath();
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

}  // namespace

platform::Outcome<FolderContent> FolderContent::read(const MailFolder& folder, std::vector<MailState>& repeated) {
    FolderContent content;
    content.path_ = folder.path;
    if (const auto marked = content.mark_.set(folder.path); !marked) return marked.cause();

    const auto listing = std::make_shared<AccountSubDirState>(folder.entry.name, folder.entry.uid);
    const auto path = std::make_shared<const std::string>(folder.path);
    std::vector<MailState> mails;
    const auto read = platform::eachFile(folder.path, [&](const platform::FolderEntry& file) {
        auto mail = isUnfinished(file.name) ? std::nullopt : MailState::fromEntry(path, file);
        if (!mail) return listing->addToSize(file.size);
        platform::prepareForMany(mails);
        mails.push_back(std::move(*mail));
    });
    if (!read && !read.isAbsent()) return read.cause();
    repeated = takeOutRepeated(mails);
    listing->put(std::move(mails));
    content.totals_ = {folder.entry.name, folder.entry.uid, listing->getCount(), listing->getUnseenCount(),
                       listing->getTotalSize()};
    content.listing_ = listing;
    return content;
}

void FolderContent::follow(const std::vector<MailState>& gone, const std::vector<MailState>& come) {
    (void)mark_.set(path_);  // without a mark it is read anew
    for (const MailState& mail : gone) count(mail, -1);
    for (const MailState& mail : come) count(mail, 1);
    if (!listing_) return;
    std::vector<std::uint32_t> uids;
    for (std::size_t i = 0; i < gone.size(); ++i)
        if (i >= come.size() || come[i].uid != gone[i].uid) uids.push_back(gone[i].uid);
    auto next = std::make_shared<AccountSubDirState>(*listing_);
    if (!uids.empty()) next->remove(std::move(uids));
    if (!come.empty()) next->put(come);
    listing_ = std::move(next);
}
void FolderContent::count(const MailState& mail, int sign) {
    const std::size_t one = std::size_t(sign);
    totals_.messageCount += one;
    if (!mail.flags.has(MailFlags::seen)) totals_.unseenCount += one;
    totals_.sizeBytes += std::uint64_t(sign) * mail.size;
}

}  // namespace ovx
