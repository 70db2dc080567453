#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "accounts/server_places.h"
#include "platform/ascii.h"
namespace ovx {

class MailServer;
class Registry;

// Whether a path, links resolved, is the server's own: a program, a settings or registry file, among its texts, keys,
// logs, anti-spam data, queue or spool, in a mailbox, one of a list's files or a backup domain's allow list, or a
// folder that holds one of these. Nothing that an administrator names may be written there. The path need not exist.
bool isServerFile(MailServer& server, std::string_view path);

// The same for many questions, as settings and registry were when it was made. Letter case does not count.
class ServerFiles {
public:
    explicit ServerFiles(MailServer& server);
    const std::shared_ptr<const Registry>& registry() const { return registry_; }
    const ServerPlaces& fixedPlaces() const { return fixed_; }

    void add(std::string_view fileOrFolder);  // counts as one of those that the registry names

    bool contains(std::string_view path) const;

    // Of what the registry names alone, and without a look at the disk: the path is a real one without a closing "\".
    enum class Standing { none, named, around };
    Standing standingOf(std::string_view realPath) const;
    bool isNamedOrInside(std::string_view realPath) const;

private:
    struct Folder {
        std::string realPath;  // with its closing "\"
        std::unordered_set<std::string, HashNoCase, EqualNoCase> links;
    };
    void addKeptSections();
    const Folder& folderAt(std::string_view path);
    void markAround(std::string_view realPath);

    std::shared_ptr<const Registry> registry_;
    ServerPlaces fixed_;
    std::unordered_map<std::string, Standing, HashNoCase, EqualNoCase> standings_;
    std::unordered_map<std::string, Folder> folders_;  // in which named things lie, as they are written
};

// Where a path really leads, without a closing "\"; the root is the empty text.
std::string realPathOf(std::string_view path);

}  // namespace ovx
