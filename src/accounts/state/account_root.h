#pragma once
#include <string>
#include <string_view>

#include "accounts/state/shared_text.h"
#include "core/result.h"
namespace ovx {

// The folder of all accounts, which may lie on a disk that is not there yet, or no more. A note among the settings says
// which one has held accounts. Where that is missing or empty, or the settings name another one that holds none,
// nobody takes it for a new installation's: nothing is made or written there, nobody's mail is refused for good, and
// all goes on when the accounts are there. The same holds for a disk that is mounted on the very folder in which
// mailboxes lie, as on that of one domain, or on a mailbox: the note names it, too.
class AccountRoot {
public:
    void keepNoteIn(std::string_view folder) { noteFile_.set(std::string(folder) + "accountroot.txt"); }

    Status check(const std::string& root) const;    // a failure when its accounts are missing
    Status provide(const std::string& root) const;  // makes the folder, too, for a new installation
    void note(const std::string& root);             // it holds accounts, if it does

    // Makes a mailbox's own folder, unless it is there.
    platform::Done provideMailbox(const std::string& folder);
    bool isMissing(const std::string& mailbox) const;  // since its disk is; the same for a mailing list's file

private:
    bool isDiskGone(const std::string& folder) const;  // the one that was mounted on it
    void noteDisk(const std::string& folder);

    SharedText noteFile_, noted_;
    platform::Mutex noting_;
};

}  // namespace ovx
