#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "core/text/list_paging.h"
#include "store/account_sub_dir_state.h"
namespace ovx {
class AccountControl;

// The folder that a session looks at, as its message list shows it: in an order, narrowed by a search, on a page. Other
// requests name their messages by the numbers in this folder.
class FolderView {
public:
    struct Search {
        std::string text, mode;
        std::unordered_set<std::uint32_t> hits;
    };

    void show(AccountSubDirState listing);  // another folder: without a search, in the same order
    void follow(AccountSubDirState later);  // the same folder as it is now
    const std::string& getName() const { return listing_.getName(); }  // empty while there is none
    const AccountSubDirState& listing() const { return listing_; }

    // The order is chosen at once and made when the next page is turned to.
    MailOrder sortField = MailOrder::date;
    bool sortReverse = true;

    void setSearch(std::optional<Search> search);
    const std::optional<Search>& search() const { return search_; }
    std::string searchMode;  // that of the search, or the one that the form was last given

    // 0 is the first, and none is beyond the last.
    void turnTo(AccountControl& account, std::uint32_t page, std::uint32_t pageSize);
    const LargeListControl& pager() const { return pager_; }

    // --- The messages of all pages.
    std::size_t getCount() const { return search_ ? hitsInOrder_.size() : listing_.getCount(); }
    MailState getMail(std::size_t index) const;
    std::optional<std::size_t> indexOfUid(std::uint32_t uid) const;

private:
    void arrangeHits();
    void fitPager();

    AccountSubDirState listing_;
    std::optional<Search> search_;
    std::vector<std::uint32_t> hitsInOrder_;
    LargeListControl pager_{1, 25, 11};
};

}  // namespace ovx
