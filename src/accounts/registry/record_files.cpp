#include "accounts/registry/record_files.h"

#include "address/address_rules.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"

namespace ovx {
namespace {
bool isFileName(std::string_view name) { return isValidLocalPart(name) && !containsText(name, "..") && name != "."; }

// `folder` and then a number until `isFree` likes it. The folder is drawn anew for each try.
template <class IsFree>
std::string allocate(const Domain& domain, std::string_view given, std::string_view ending, IsFree&& isFree) {
    const std::string name(trim(given));
    if (!isFileName(name) || domain.dirs.empty()) return {};
    for (unsigned n = 0;; ++n) {
        const std::string number = n == 0 ? std::string() : "_" + std::to_string(n);
        std::string path = domain.getRandomDir() + name + number + std::string(ending);
        if (isFree(path)) return path;
    }
}

// Paths that are written in one way compare as texts. Most are.
bool isCanonical(std::string_view path) { return path.starts_with('\\') && !containsText(path, "\\."); }
std::string canonical(std::string_view path) {
    return path.empty() || isCanonical(path) ? std::string(path) : platform::absolutePath(path);
}
bool isWithin(std::string_view inner, std::string_view outer) { return startsWithNoCase(inner, outer); }

template <class Matches>
bool anyAccount(const Registry& registry, const RecordKey& except, Matches&& matches) {
    for (const RegistryDomain& domain : registry.domains)
        for (const User& user : domain.users)
            if (!user.dir.empty() && !(RecordKey(domain->name.str(), user.name.str()) == except) &&
                (isCanonical(user.dir) ? matches(user.dir) : matches(canonical(user.dir))))
                return true;
    return false;
}
}  // namespace

std::string getDomainFolder(const Registry& registry, std::string_view domain) {
    return registry.accountRoot + std::string(trim(domain)) + "\\";
}

std::string allocateUserFolder(const Registry& registry, const Domain& domain, std::string_view name) {
    return allocate(domain, name, "\\", [&](const std::string& folder) {
        if (platform::folderExists(platform::findAnyCase(folder))) return false;
        const std::string path = canonical(folder);
        return !anyAccount(registry, noRecord, [&](const std::string& other) { return isWithin(other, path); });
    });
}
std::string allocateListFileName(const Registry& registry, const Domain& domain, std::string_view name) {
    return allocate(domain, name, ".ini", [&](const std::string& file) {
        return !platform::fileExists(platform::findAnyCase(file)) && findListOfFile(registry, file).empty();
    });
}

bool isSharedFolder(const Registry& registry, std::string_view folder) {
    const std::string path = canonical(folder);
    if (isWithin(canonical(registry.accountRoot), path)) return true;
    for (const RegistryDomain& domain : registry.domains)
        for (const std::string& shared : domain->dirs.items())
            if (isWithin(canonical(shared), path)) return true;
    return false;
}
bool isAccountFolder(const Registry& registry, std::string_view folder, const RecordKey& except) {
    const std::string path = canonical(folder);
    return anyAccount(registry, except,
                      [&](const std::string& other) { return isWithin(other, path) || isWithin(path, other); });
}
std::string findListOfFile(const Registry& registry, std::string_view file, const RecordKey& except) {
    const std::string path = canonical(file);
    for (const RegistryDomain& domain : registry.domains)
        for (const MailingListSettings& list : domain.mailingLists)
            if (!(RecordKey(domain->name.str(), list.name.str()) == except) &&
                equalsNoCase(canonical(list.file.str()), path))
                return joinAddress(list.name.str(), domain->name.str());
    return {};
}

bool deleteAccountFolder(const Registry& registry, std::string_view baseFolder, const std::string& folder) {
    if (folder.empty() || folder == "\\" || folder.find('\\') == folder.npos || !platform::folderExists(folder))
        return true;
    const std::string path = canonical(folder);
    if (isWithin(canonical(registry.accountRoot), path) || isWithin(canonical(baseFolder), path)) return true;
    return !isAccountFolder(registry, folder) && deleteFolder(folder);
}
bool deleteListFile(const Registry& registry, const std::string& file) {
    if (file.empty() || !platform::fileExists(file)) return true;
    return findListOfFile(registry, file).empty() && platform::removeFile(file);
}

}  // namespace ovx
