#include "accounts/registry/allowed_users.h"

#include <algorithm>

#include "core/text/strings.h"

namespace ovx {

platform::Outcome<std::shared_ptr<const AllowedUsers>> AllowedUsers::load(std::string_view file,
                                                                          std::shared_ptr<const AllowedUsers> former) {
    auto list = std::make_shared<AllowedUsers>();
    if (former && former->file_ == file) list->stamp_ = former->stamp_;
    list->file_ = file;
    switch (list->stamp_.loadLinesIfChanged(file, list->names_)) {
        case FileStamp::Change::none: return former;
        case FileStamp::Change::unreadable: return list->stamp_.whyUnreadable();
        case FileStamp::Change::changed: break;
    }
    auto& names = list->names_;
    std::stable_sort(names.begin(), names.end(), LessNoCase());
    names.erase(std::unique(names.begin(), names.end(), EqualNoCase()), names.end());
    return {std::move(list)};
}

bool AllowedUsers::contains(std::string_view user) const {
    return std::binary_search(names_.begin(), names_.end(), user, LessNoCase());
}

}  // namespace ovx
