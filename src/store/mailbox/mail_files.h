#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "platform/ascii.h"
#include "store/mailbox/folder_content.h"
namespace ovx {

// The message files of an account, and what is known of them so that nobody need look again: the listings of the
// folders opened last and the totals of all. Each change of a file changes that in the same step, and what others did
// to a folder is noticed before it is used. New numbers are taken from the account's data, which the caller saves.
class MailFiles {
public:
    using Uids = std::vector<std::uint32_t>;
    MailFiles(AccountDataFile& data, const FolderTree& tree) : data_(data), tree_(tree) {}

    // --- Looking; afterwards the next message's number is above all that were seen ---
    Result<AccountSubDirState> getListing(const MailFolder& folder);
    Result<DirListExEntry> getTotals(const MailFolder& folder);
    Result<Uids> find(const MailFolder& folder, const std::function<bool(const MailState&)>& wanted);
    // Of all folders but those that cannot be read, which keep no mail out of the others.
    enum class Size { asLastSeen, asNow };
    std::uint64_t getBytes(Size how);
    std::uint64_t getBytesOnDisk();  // the same without further names of a file: it looks at each
    void lookForChanges();           // in the folders whose listings were asked for
    std::vector<std::weak_ptr<const AccountSubDirState>> getKeptListings() const;  // of those that are as last seen
    void dropLargeListings() { dropUnused(nullptr); }                              // nobody looks any more

    // --- Changing ---
    // Makes a new message of what `put` links or writes to the path that it is given. It is safe on disk afterwards,
    // and its name tells `messageId`.
    using Put = std::function<platform::Done(const std::string& path)>;
    Result<MailState> store(const MailFolder& folder, MailFlags flags, const Put& put, std::string_view messageId = {});

    // What became of several messages, in the order of `uids`.
    struct Walk {
        std::vector<MailState> before, after;  // of those that worked, in the same order; no `after` for removed ones
        std::vector<MailState> refused;        // the disk left them as they were
        std::size_t gone = 0;                  // there is no message of that number
        Status status;                         // the first refusal of the disk
    };
    Walk copy(const MailFolder& from, const Uids& uids, const MailFolder& to, FlagChange change);
    Walk move(const MailFolder& from, const Uids& uids, const MailFolder& to, FlagChange change);
    Walk changeFlags(const MailFolder& folder, const Uids& uids, FlagChange change);
    Walk remove(const MailFolder& folder, const Uids& uids);

private:
    struct Known {
        FolderContent content;
        std::uint32_t foreignWrites = 0;  // of the account's data, when the folder was read
        std::uint64_t lastListed = 0;     // the higher the later; 0: nobody has asked for its mails
    };
    Known* findKnown(const DirListEntry& dir);
    enum class Need { size, totals, listing };
    Result<Known*> load(const MailFolder& folder, Need need);
    Result<FolderContent> readAndNumber(const MailFolder& folder);
    void dropUnused(const Known* loaded);
    Status prepareTarget(const MailFolder& folder);
    void follow(const MailFolder& folder, const std::vector<MailState>& gone, const std::vector<MailState>& come);

    // What a walk does to each file, and where that shows.
    struct Action {
        std::function<platform::Outcome<MailState>(const MailState& mail)> step;  // the message as it is afterwards
        const MailFolder* target = nullptr;                                       // null: nowhere
        bool leavesSource = true;
    };
    using Transfer = platform::Done (*)(std::string_view from, std::string_view to);
    platform::Outcome<MailState> transfer(const MailState& mail, MailState to, Transfer how);
    Walk walk(const MailFolder& folder, const Uids& uids, const Action& action);
    std::size_t walkListing(const MailFolder& folder, std::span<const std::uint32_t> uids, const Action& action,
                            bool stopsAtMissingFile, Walk& walk);

    AccountDataFile& data_;
    const FolderTree& tree_;
    std::map<std::string, Known, LessNoCase> known_;
    std::uint64_t listings_ = 0;  // so many were asked for
};

}  // namespace ovx
