#pragma once
#include <string_view>
#include <unordered_set>

#include "core/files/file_access.h"
#include "platform/ascii.h"
namespace ovx {

// What earlier runs have brought here. Whoever imports once more wants what is new, and not those back whom he has
// deleted since. A file among the settings keeps a number for each thing; without it, all comes again.
class FormerImports {
public:
    static constexpr std::string_view file = "config\\imported.txt";
    FormerImports();

    // Names tell things apart without regard to letter case.
    bool brought(std::string_view thing) const { return known_.contains(HashNoCase()(thing)); }
    void note(std::string_view thing);  // this run has brought it, or it is here

private:
    std::unordered_set<std::size_t> known_;  // of earlier runs alone
    FileAccessTxt list_;
};

}  // namespace ovx
