#include "tools/older_installation/older_files.h"

#include "accounts/registry/record_places.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {

bool isLeftOut(const std::string& folder) {
    static const std::vector<std::string> leftOut = {"config\\logs", "config\\accepted", "temp",    "scan",  "backup",
                                                     "remoteadmin",  "webmailenhanced",  "webmail", "certs", "dkim"};
    return listContainsNoCase(leftOut, folder) || equalsNoCase(getFileNamePart(folder), "@@@logs");
}

bool isStoredByUser(const std::string& file) { return containsTextNoCase(file, "\\@@@filestore\\"); }

bool isLockFile(const std::string& file) {
    const std::string_view name = getFileNamePart(file);
    return (equalsNoCase(name, "sync") || equalsNoCase(name, "editsync")) && !isStoredByUser(file);
}

// The server spells its own names in small letters; what is there already keeps its spelling.
std::string findTargetFolder(const std::string& folder) {
    const std::string_view name = getFileNamePart(folder);
    const bool isOwn =
        name.starts_with("@@@") || equalsNoCase(folder, "config") || equalsNoCase(getFolderPart(folder), "config");
    return platform::findAnyCase(folder.substr(0, folder.size() - name.size()) +
                                 (isOwn ? toLowerCase(name) : std::string(name)));
}
std::string findTargetName(const std::string& file) {
    static const std::vector<std::string> inMailboxes = {"config.ini",   "delivery.ini", "addrbook.ini",
                                                         "pop3retr.ini", "personal.ini", "signtr.ini"};
    static const std::vector<std::string> ofRegistry = {"domains.ini", "groups.ini",       "users.ini",
                                                        "aliases.ini", "mailinglists.ini", "addressbooks.ini"};
    const std::string_view name = getFileNamePart(file);
    const bool isOwn = equalsNoCase(getFolderPart(file), "config") || listContainsNoCase(inMailboxes, name) ||
                       listContainsNoCase(ofRegistry, name);
    return isOwn && endsWithNoCase(name, ".ini") && !isStoredByUser(file) ? toLowerCase(name) : std::string(name);
}

}  // namespace

OlderFiles::OlderFiles(const std::string& folder, const platform::WakeUp& stop)
    : folder_(platform::findAnyCase(folder)), stop_(stop) {}

Status OlderFiles::check() const {
    if (const auto names = platform::listNames(folder_); !names) return {MessageId::importCopyFailed, names.cause()};
    if (realPathOf(folder_) == realPathOf({})) return {MessageId::importCopyFailed, "the program's own folder"};
    if (platform::fileExists(platform::findAnyCase(folder_ + "config\\lastversion.dta")))
        return MessageId::importVersion1Directory;
    return {};
}

platform::Done OlderFiles::walk(const WalkStep& visit, const WalkStep& enter) const {
    const std::string own = realPathOf({});
    const auto visitData = [&](const std::string& file) {
        return !stop_.isSet() && (!containsText(file, "\\") || isLockFile(file) || visit(file));
    };
    const auto enterData = [&](const std::string& folder) {
        return !stop_.isSet() && !isLeftOut(folder) && realPathOf(folder_ + folder) != own && enter(folder);
    };
    return walkFolder(folder_, visitData, enterData);
}

std::uint64_t OlderFiles::measure() const {
    std::uint64_t bytes = 0;
    const auto count = [&](const std::string& file) {
        bytes += platform::getFileSize(folder_ + file).value_or(0);
        return true;
    };
    (void)walk(count, [](const std::string&) { return true; });
    return bytes;
}

void OlderFiles::copy(const Progress& tell, const Failure& fail) const {
    const auto enter = [&](const std::string& folder) {
        tell(folder);
        const auto made = createFolderPath(findTargetFolder(folder));
        if (!made) fail(folder, statusOf(made, MessageId::importDirectoryNotCreated));
        return bool(made);
    };
    const auto copyFile = [&](const std::string& file) {
        const std::string target = findTargetFolder(std::string(getFolderPart(file))) + "\\" + findTargetName(file);
        if (const auto copied = platform::copyFile(folder_ + file, target, true); !copied)
            fail(file, statusOf(copied, MessageId::importCopyFailed));
        return true;
    };
    if (const auto walked = walk(copyFile, enter); !walked) fail("All", statusOf(walked, MessageId::importCopyFailed));
    copyKeys("certs", "SSL Certificates", tell, fail);
    copyKeys("dkim", "DKIM Keys", tell, fail);
}

void OlderFiles::copyKeys(std::string_view name, std::string_view label, const Progress& tell,
                          const Failure& fail) const {
    const std::string source = platform::findAnyCase(folder_ + std::string(name) + "\\");
    const std::string target = "config\\" + std::string(name) + "\\";
    if (stop_.isSet() || platform::folderIsAbsent(source)) return;
    tell(label);
    if (const auto made = createFolderPath(target); !made)
        return fail(target, statusOf(made, MessageId::importDirectoryNotCreated));
    const auto copyFile = [&](const std::string& file) {
        const auto copied = isLockFile(file)
                                ? platform::Done()
                                : platform::copyFile(source + file, platform::findAnyCase(target + file), true);
        if (!copied) fail(target + file, statusOf(copied, MessageId::importCopyFailed));
        return !stop_.isSet();
    };
    if (const auto walked = walkFolder(source, copyFile, [](const std::string&) { return false; }); !walked)
        fail(target, statusOf(walked, MessageId::importCopyFailed));
}

void spellAsGiven(const std::string& path) {
    if (platform::findAnyCase(path) == path) return;
    for (std::size_t end = 0; end != path.npos;) {
        end = path.find('\\', end + 1);
        const std::string wanted = path.substr(0, end), found = platform::findAnyCase(wanted);
        if (found != wanted) (void)platform::moveFile(found, wanted);
    }
}

}  // namespace ovx
