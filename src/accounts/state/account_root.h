#pragma once
#include <string>
#include <string_view>

#include "accounts/state/shared_text.h"
#include "core/result.h"
namespace ovx {

// The folder of all accounts, which may lie on a disk that is not there yet, or no more. A note among the settings says
// which one has held accounts. Where that is missing or empty, or the settings name another one that holds none,
// nobody takes it for a new installation's: nothing is made or written there, nobody's mail is refused for good, and
// all goes on when the accounts are there.
class AccountRoot {
public:
    void keepNoteIn(std::string_view folder) { noteFile_.set(std::string(folder) + "accountroot.txt"); }

    Status check(const std::string& root) const;    // a failure when its accounts are missing
    Status provide(const std::string& root) const;  // makes the folder, too, for a new installation
    void note(const std::string& root);             // it holds accounts, if it does

private:
    SharedText noteFile_, noted_;
};

}  // namespace ovx
