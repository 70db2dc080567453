#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "store/account_sub_dir_state.h"
namespace ovx {

// The selected folder as its client knows it. A message's number is its place in this view, so the view changes only by
// telling the client: `announce` brings it in line with the disk. Until then a message that is gone keeps its place.
class IMAP4SelectedFolder {
public:
    void open(AccountSubDirState listing, std::string_view name, bool readOnly);
    void close() { *this = {}; }

    bool isOpen() const { return !name_.empty(); }
    const std::string& getName() const { return name_; }  // as the client wrote it
    bool isReadOnly() const { return readOnly_; }
    std::uint32_t getDirUid() const { return view_.getDirUid(); }

    // The view, in ascending order of the UIDs. The message with the number n has the index n - 1. Its flags are those
    // that the client was last told of, or could have been.
    std::size_t getCount() const { return view_.getCount(); }
    MailState getMail(std::size_t index) const { return view_.getMail(index); }
    std::optional<std::size_t> indexOfUid(std::uint32_t uid) const { return view_.indexOfUid(uid); }
    const MailList& mails() const { return view_.mails(); }

    // Tells what is different in `now`: the messages that are gone, then EXISTS and RECENT when there are others than
    // the client counts by then, then changed flags. Without `withExpunges`, while a command's numbers must keep their
    // meaning, messages that are gone stay in the view for the next time.
    using Send = std::function<void(std::string_view line)>;
    void announce(const AccountSubDirState& now, bool withExpunges, const Send& send);
    bool isBehind() const { return isBehind_; }  // messages that are gone wait to be told

    // The client has been told the flags of these messages in another way, as in the answer to a command.
    void noteFlagsTold(std::vector<MailState> mails) { view_.put(std::move(mails)); }

    static std::string flagsText(MailFlags flags);  // "\Seen \Flagged"

private:
    std::string name_;
    bool readOnly_ = false, isBehind_ = false;
    AccountSubDirState view_;
};

}  // namespace ovx
