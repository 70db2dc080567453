#pragma once
#include <string_view>
#include <unordered_set>

#include "core/files/file_access.h"
#include "core/result.h"
#include "platform/ascii.h"
namespace ovx {

// What earlier runs have brought here. Whoever imports once more wants what is new, and not those back whom he has
// deleted since. A file among the settings keeps a number for each thing; without it, all comes again.
class FormerImports {
public:
    static constexpr std::string_view file = "config\\imported.txt";
    FormerImports();
    const Status& status() const { return status_; }  // of the list: unless it could be read, nobody knows what came
    void begin();                                     // this run brings something: before the first note

    // Names tell things apart without regard to letter case.
    bool brought(std::string_view thing) const { return known_.contains(HashNoCase()(thing)); }
    void note(std::string_view thing);  // this run has brought it, or it is here

    // Settings come with the first import that has them whole. Later ones bring people and mail: what was set up here
    // since is newer.
    bool broughtSettings() const { return broughtSettings_; }
    void noteSettings() { note(settings); }

private:
    static constexpr std::string_view begun = "begun", settings = "settings";
    std::unordered_set<std::size_t> known_;  // of earlier runs alone
    bool broughtSettings_ = false;
    Status status_;
    FileAccessTxt list_;
};

}  // namespace ovx
