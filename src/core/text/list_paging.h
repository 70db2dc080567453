#pragma once
#include <cstdint>
namespace ovx {

// Splits a long list into pages, numbered from 1, and says which items the current page shows.
class LargeListControl {
public:
    LargeListControl(std::uint32_t page, std::uint32_t pageSize, std::uint32_t linkCount);
    void setItemCount(std::uint32_t n) { itemCount_ = n; }  // the page is not adjusted: call setPage again
    void setPageSize(std::uint32_t n);
    void setLinkCount(std::uint32_t n);
    void setPage(std::uint32_t page);
    void setPageOfItem(std::uint32_t index);

    std::uint32_t getPage() const { return page_; }
    std::uint32_t getLinkCount() const { return linkCount_; }
    std::uint32_t getPageCount() const;
    std::uint32_t getPageStart() const;  // the first item shown
    std::uint32_t getPageEnd() const;    // behind the last one
    bool isFirstPage() const { return page_ == 1; }
    bool isLastPage() const { return page_ == getPageCount(); }

private:
    std::uint32_t itemCount_ = 0, pageSize_ = 1, linkCount_ = 3, page_ = 1;
};

}  // namespace ovx
