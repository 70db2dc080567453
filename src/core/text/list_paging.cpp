#include "core/text/list_paging.h"

#include <algorithm>

namespace ovx {

LargeListControl::LargeListControl(std::uint32_t page, std::uint32_t pageSize, std::uint32_t linkCount) {
    setPageSize(pageSize);
    setLinkCount(linkCount);
    setPage(page);
}
void LargeListControl::setPageSize(std::uint32_t n) { pageSize_ = std::max(n, 1u); }
void LargeListControl::setLinkCount(std::uint32_t n) { linkCount_ = std::max(n, 3u); }
void LargeListControl::setPage(std::uint32_t page) { page_ = std::clamp(page, 1u, getPageCount()); }
void LargeListControl::setPageOfItem(std::uint32_t index) { setPage(index / pageSize_ + 1); }

std::uint32_t LargeListControl::getPageCount() const { return itemCount_ == 0 ? 1 : (itemCount_ - 1) / pageSize_ + 1; }
// Both stay within the list, even while the page waits to be adjusted to a shorter one.
std::uint32_t LargeListControl::getPageStart() const {
    return std::uint32_t(std::min<std::uint64_t>(std::uint64_t(page_ - 1) * pageSize_, itemCount_));
}
std::uint32_t LargeListControl::getPageEnd() const {
    return std::uint32_t(std::min<std::uint64_t>(std::uint64_t(page_) * pageSize_, itemCount_));
}

}  // namespace ovx
