#include "webmail/session/session_data.h"

#include "webmail/session/web_mail_context.h"
namespace ovx {
namespace {

const auto& renewed(auto& seen, auto&& load) {
    if (seen.isCurrent) return seen.value;
    if (auto loaded = load()) seen = {std::move(*loaded), true};
    return seen.value;
}

}  // namespace

WebMailSessionData::WebMailSessionData(std::string sessionId, std::shared_ptr<AccountControl> account)
    : sessionId_(std::move(sessionId)),
      account_(std::move(account)),
      login_(*account_, &AccountControl::canUseWebMail) {}

bool WebMailSessionData::check() {
    invalidated_ = invalidated_ || !login_.check();
    if (!invalidated_ && account_->checkForChanges(accountChangeStamp_))
        accountOptions_.isCurrent = folderList_.isCurrent = folderView_.isCurrent = false;
    return !invalidated_;
}

const AccountOptions& WebMailSessionData::accountOptions() {
    return renewed(accountOptions_, [&] { return account_->load<AccountOptions>(); });
}

const DirListEx& WebMailSessionData::folderList() {
    return renewed(folderList_, [&] { return account_->viewDirectoryListingEx(webMailClient); });
}

FolderView& WebMailSessionData::folderView() {
    FolderView& view = folderView_.value;
    if (std::exchange(folderView_.isCurrent, true) || view.getName().empty()) return view;
    if (auto listing = account_->viewDirectory(webMailClient, view.getName()))
        view.follow(std::move(*listing));
    else if (listing.error() == MessageId::accountAccessFailed)
        folderView_.isCurrent = false;  // it may pass
    else
        view.show({});
    return view;
}

FileStoreDirState WebMailSessionData::fileStore() {
    if (!account_->canUseFileStore()) return {};
    auto files = account_->viewFileStore(webMailClient);
    return files ? std::move(*files) : FileStoreDirState();
}

platform::Outcome<std::string> WebMailSessionData::createHandedFile(std::string_view extension) {
    return handedFiles_.create(handedFilesApi, HandedFiles::Life::once, extension);
}

}  // namespace ovx
