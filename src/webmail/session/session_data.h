#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <typeindex>
#include <unordered_map>

#include "http/handed_files.h"
#include "http/shown_forms.h"
#include "store/account_control.h"
#include "store/standing_login.h"
#include "webmail/session/folder_view.h"
namespace ovx {

// What a login keeps from one request to the next. Its requests run one after the other, so nothing here locks. What it
// shows of the account is read when somebody asks, and again only after the account has changed.
class WebMailSessionData {
public:
    WebMailSessionData(std::string sessionId, std::shared_ptr<AccountControl> account);

    const std::string& sessionId() const { return sessionId_; }
    AccountControl& account() const { return *account_; }

    [[nodiscard]] bool check();  // before each request; a session that has failed it once fails it for good
    bool isInvalidated() const { return invalidated_; }
    void goOnWithPassword(std::string_view password) { login_.goOnWithPassword(password); }  // which it is setting

    // --- For looking at: what cannot be read stays as it was, so never save one of them.
    const AccountOptions& accountOptions();
    const DirListEx& folderList();
    FolderView& folderView();       // the folder that the message list shows
    FileStoreDirState fileStore();  // empty without the right to it

    ShownForms& shown() { return shown_; }

    // What some endpoints keep for each other: the mail being written, the contact being edited. There is one of each
    // type, made when it is first asked for and gone with the session.
    template <class State>
    State& workingCopy() {
        std::shared_ptr<void>& kept = workingCopies_[typeid(State)];
        if (!kept) kept = std::make_shared<State>();
        return *static_cast<State*>(kept.get());
    }

    // A new empty file that the browser may fetch once, by its path, from "file". Only the last 16 are kept.
    platform::Outcome<std::string> createHandedFile(std::string_view extension);
    HandedFiles& handedFiles() { return handedFiles_; }
    static constexpr std::string_view handedFilesApi = "file";

private:
    template <class Value>
    struct Seen {
        Value value;
        bool isCurrent = false;
    };

    const std::string sessionId_;
    const std::shared_ptr<AccountControl> account_;
    StandingLogin login_;
    bool invalidated_ = false;
    std::uint32_t accountChangeStamp_ = UINT32_MAX;
    Seen<AccountOptions> accountOptions_;
    Seen<DirListEx> folderList_;
    Seen<FolderView> folderView_;
    std::unordered_map<std::type_index, std::shared_ptr<void>> workingCopies_;
    ShownForms shown_{2'097'152};
    HandedFiles handedFiles_{16};
};

}  // namespace ovx
