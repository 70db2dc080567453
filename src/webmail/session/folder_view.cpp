#include "webmail/session/folder_view.h"

#include <algorithm>

#include "store/account_control.h"
namespace ovx {

void FolderView::show(AccountSubDirState listing) {
    listing_ = std::move(listing);
    setSearch({});
    pager_.setPage(1);
}

void FolderView::follow(AccountSubDirState later) {
    listing_.follow(std::move(later));
    arrangeHits();
    fitPager();
}

void FolderView::setSearch(std::optional<Search> search) {
    search_ = std::move(search);
    searchMode = search_ ? search_->mode : "";
    arrangeHits();
    fitPager();
}

void FolderView::turnTo(AccountControl& account, std::uint32_t page, std::uint32_t pageSize) {
    if (!listing_.isSortedBy(sortField, sortReverse)) {
        account.inTurn([&] { listing_.sortBy(sortField, sortReverse); });
        arrangeHits();
    }
    pager_.setPageSize(pageSize);
    pager_.setPage(page);
}

MailState FolderView::getMail(std::size_t index) const {
    return search_ ? *listing_.findByUid(hitsInOrder_[index]) : listing_.getMail(index);
}

std::optional<std::size_t> FolderView::indexOfUid(std::uint32_t uid) const {
    if (!search_) return listing_.indexOfUid(uid);
    const auto hit = std::find(hitsInOrder_.begin(), hitsInOrder_.end(), uid);
    if (hit == hitsInOrder_.end()) return {};
    return std::size_t(hit - hitsInOrder_.begin());
}

void FolderView::arrangeHits() {
    hitsInOrder_.clear();
    for (std::size_t i = 0; search_ && i < listing_.getCount(); ++i)
        if (const std::uint32_t uid = listing_.getMail(i).uid; search_->hits.contains(uid)) hitsInOrder_.push_back(uid);
}

void FolderView::fitPager() {
    pager_.setItemCount(std::uint32_t(getCount()));
    pager_.setPage(pager_.getPage());
}

}  // namespace ovx
