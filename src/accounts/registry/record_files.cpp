#include "accounts/registry/record_files.h"

#include "accounts/registry/folder_index.h"
#include "address/address_rules.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "store/mailbox_files.h"

namespace ovx {
namespace {
bool isFileName(std::string_view name) { return isValidLocalPart(name) && !containsText(name, "..") && name != "."; }

// `folder` and then a number, until nothing stands there and `isFree` likes it. The folder is drawn anew for each try.
// Where nobody can look, there may be somebody's mail: nothing is offered.
template <class IsFree>
std::string allocate(const Domain& domain, std::string_view given, std::string_view ending, IsFree&& isFree) {
    const std::string name(trim(given));
    if (!isFileName(name) || domain.dirs.empty()) return {};
    for (unsigned n = 0;; ++n) {
        const std::string number = n == 0 ? std::string() : "_" + std::to_string(n);
        const std::string path = domain.getRandomDir() + name + number + std::string(ending);
        if (platform::folderExists(path) || platform::fileExists(path)) continue;
        if (!platform::fileIsAbsent(path)) return {};
        if (isFree(path)) return path;
    }
}

// The one place that `allocate` may have given and that `isLeft`.
template <class IsLeft>
std::string findAllocated(const Domain& domain, std::string_view name, std::string_view ending, IsLeft&& isLeft) {
    constexpr unsigned mostNumbers = 10;
    std::string found;
    for (const std::string& folder : domain.dirs.items())
        for (unsigned n = 0; n < mostNumbers; ++n) {
            const std::string number = n == 0 ? std::string() : "_" + std::to_string(n);
            const std::string path = folder + std::string(name) + number + std::string(ending);
            if (!isLeft(path)) continue;
            if (!found.empty()) return {};
            found = path;
        }
    return found;
}
}  // namespace

std::string getDomainFolder(const Registry& registry, std::string_view domain) {
    return registry.accountRoot + std::string(trim(domain)) + "\\";
}

std::string allocateUserFolder(const Registry& registry, const Domain& domain, std::string_view name) {
    return ensureTrailingBackslash(allocate(domain, name, {}, [&](const std::string& folder) {
        return !registry.folderIndex().hasAccount(registry, FolderIndex::Where::within, folder, noRecord);
    }));
}
std::string allocateListFileName(const Registry& registry, const Domain& domain, std::string_view name) {
    return allocate(domain, name, ".ini", [&](const std::string& file) {
        return !platform::fileExists(platform::findAnyCase(file)) && findListOfFile(registry, file).empty();
    });
}

std::string findUserFolder(const Registry& registry, const Domain& domain, std::string_view name) {
    return ensureTrailingBackslash(findAllocated(domain, name, {}, [&](const std::string& folder) {
        return platform::folderExists(folder) && !isAccountFolder(registry, folder);
    }));
}
std::string findListFile(const Registry& registry, const Domain& domain, std::string_view name) {
    return findAllocated(domain, name, ".ini", [&](const std::string& file) {
        return platform::fileExists(file) && findListOfFile(registry, file).empty();
    });
}

bool isSharedFolder(const Registry& registry, std::string_view folder) {
    CanonicalPaths canonical;
    const std::string path = canonical(folder);
    if (startsWithNoCase(canonical(registry.accountRoot), path)) return true;
    for (const RegistryDomain& domain : registry.domains)
        for (const std::string& shared : domain->dirs.items())
            if (startsWithNoCase(canonical(shared), path)) return true;
    return false;
}
bool isAccountFolder(const Registry& registry, std::string_view folder, const RecordKey& except) {
    return registry.folderIndex().hasAccount(registry, FolderIndex::Where::withinOrAround, folder, except);
}
std::string findListOfFile(const Registry& registry, std::string_view file, const RecordKey& except) {
    CanonicalPaths canonical;
    const std::string path = canonical(file);
    for (const RegistryDomain& domain : registry.domains)
        for (const MailingListSettings& list : domain.mailingLists)
            if (!(RecordKey(domain->name.str(), list.name.str()) == except) &&
                equalsNoCase(canonical(list.file.str()), path))
                return joinAddress(list.name.str(), domain->name.str());
    return {};
}

platform::Done deleteAccountFolder(const Registry& registry, const ServerPlaces& places, const std::string& folder) {
    if (folder.find('\\') == folder.npos || platform::folderIsAbsent(folder) ||
        places.kindOf(folder) == ServerPlaces::Kind::own)
        return {};
    return isAccountFolder(registry, folder) ? platform::Cause::locked()
                                             : deleteMailbox(ensureTrailingBackslash(folder));
}
platform::Done deleteListFile(const Registry& registry, const ServerPlaces& places, const std::string& file) {
    if (file.empty() || platform::fileIsAbsent(file) || places.kindOf(file) == ServerPlaces::Kind::own) return {};
    return findListOfFile(registry, file).empty() ? platform::removeFile(file) : platform::Cause::locked();
}

}  // namespace ovx
