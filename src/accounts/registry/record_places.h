#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "platform/ascii.h"
namespace ovx {

class Registry;

// What the registry names on disk: mailboxes, the files of mailing lists and the allow lists of backup domains. Making
// one costs a walk over all records; letter case does not count.
class RecordPlaces {
public:
    explicit RecordPlaces(std::shared_ptr<const Registry> registry);
    const std::shared_ptr<const Registry>& registry() const { return registry_; }

    void add(std::string_view fileOrFolder);  // counts as one of those that the registry names

    // The path is a real one without a closing "\".
    enum class Standing { none, named, around };
    Standing standingOf(std::string_view realPath) const;
    bool isNamedOrInside(std::string_view realPath) const;
    bool isTaken(std::string_view realPath) const {
        return standingOf(realPath) != Standing::none || isNamedOrInside(realPath);
    }

private:
    struct Folder {
        std::string realPath;  // with its closing "\"
        std::unordered_set<std::string, HashNoCase, EqualNoCase> links;
    };
    void addKeptSections();
    const Folder& folderAt(std::string_view path);
    void markAround(std::string_view realPath);

    std::shared_ptr<const Registry> registry_;
    std::unordered_map<std::string, Standing, HashNoCase, EqualNoCase> standings_;
    std::unordered_map<std::string, Folder> folders_;  // in which named things lie, as they are written
};

// Where a path really leads, without a closing "\"; the root is the empty text.
std::string realPathOf(std::string_view path);

}  // namespace ovx
