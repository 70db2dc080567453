#include "tools/older_installation/older_files.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "accounts/registry/record_places.h"
#include "accounts/registry/registry_files.h"
#include "accounts/server_places.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "store/mail_state.h"
#include "tools/older_installation/former_imports.h"
#include "tools/older_installation/older_accounts.h"
namespace ovx {
namespace {

bool isLeftOut(const std::string& folder) {
    static const std::vector<std::string> leftOut = {"config\\logs", "config\\accepted", "temp",    "scan",  "backup",
                                                     "remoteadmin",  "webmailenhanced",  "webmail", "certs", "dkim"};
    return listContainsNoCase(leftOut, folder) || equalsNoCase(getFileNamePart(folder), "@@@logs");
}

bool isStoredByUser(const std::string& file) { return containsTextNoCase(file, "\\@@@filestore\\"); }

bool isQueued(const std::string& file) { return startsWithNoCase(file, "config\\outmail\\"); }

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
    const std::string_view name = getFileNamePart(file);
    const bool isOwn = equalsNoCase(getFolderPart(file), "config") || listContainsNoCase(inMailboxes, name);
    return isOwn && endsWithNoCase(name, ".ini") && !isStoredByUser(file) ? toLowerCase(name) : std::string(name);
}

bool isOfRegistry(std::string_view name) {
    for (std::size_t kind = 0; kind < recordKinds; ++kind)
        if (equalsNoCase(textsOf(RecordKind(kind)).file, name)) return true;
    return std::ranges::any_of(registryNotes, [&](std::string_view note) { return equalsNoCase(note, name); });
}

// Half of a settings file would be in force here as if somebody had chosen that.
platform::Done copyWhole(const std::string& from, const std::string& to) {
    SettingsFileIni settings;
    if (endsWithNoCase(from, ".ini") && !isStoredByUser(from))
        if (const auto whole = readWhole(from, settings); !whole) return whole;
    return platform::copyFile(from, to, true).cause();
}

// What tells a file of an account from all others, wherever its owner has moved a message within the mailbox.
std::string identityOf(const std::string& file, std::uint64_t size) {
    const auto mail = MessageFileName::parse(file);
    if (!mail || mail->suffix.empty()) return file;
    return std::string(getFolderPart(getFolderPart(file))) + "\n" + mail->suffix + "\n" + uintToString(size);
}

// A mailbox that was here before its mail comes to it, wherever its owner has moved that since: a message's suffix
// never changes. Paths are as they are here, and those of a mailbox follow each other.
class KnownMailbox {
public:
    void noteBrought(const std::string& file) {  // with it the mailbox is as the older installation had it
        if (file.ends_with("\\config.ini")) brought_ = getFolderPart(file);
    }
    bool has(const std::string& source, const std::string& target) {
        const auto mail = MessageFileName::parse(target);
        if (!mail || mail->suffix.empty()) return false;
        open(target);
        const auto [from, to] = sizes_.equal_range(mail->suffix);
        const std::uint64_t size = from == to ? 0 : platform::getFileSize(source).value_or(0);
        return std::any_of(from, to, [&](const auto& known) { return known.second == size; });
    }
    // Mail programs look for new mail above the numbers that they know from here.
    std::string withNewNumber(const std::string& target) {
        auto mail = MessageFileName::parse(target);
        const std::string folder(getFolderPart(target));
        if (!mail || mail->uid == 0 || getFileNamePart(folder).starts_with("@@@")) return target;
        open(target);
        if (mail->uid >= nextUid_ || mail->uid > UINT32_MAX - reservedUids_) return target;
        mail->uid += reservedUids_;
        return folder + "\\" + mail->text();
    }

private:
    void open(const std::string& mail) {
        const std::string mailbox(getFolderPart(getFolderPart(mail)));
        if (std::exchange(mailbox_, mailbox) == mailbox) return;
        sizes_.clear();
        for (const auto& folder : platform::listFolder(mailbox_, platform::Entries::folders).value_or({}))
            for (const auto& file : platform::listManyFiles(mailbox_ + "\\" + folder.name).value_or({}))
                if (const auto known = MessageFileName::parse(file.name)) sizes_.emplace(known->suffix, file.size);
        SettingsFileIni data;
        if (mailbox != brought_) (void)data.load(mailbox + "\\config.ini");
        nextUid_ = data.getUInt("nextmailuid").value_or(0);
        reservedUids_ = std::max(nextUid_, data.getUInt("mailuidsreserved").value_or(0));
    }
    std::string mailbox_, brought_;
    std::unordered_multimap<std::string, std::uint64_t> sizes_;
    std::uint32_t nextUid_ = 0, reservedUids_ = 0;
};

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

void OlderFiles::copy(const OlderAccounts& accounts, FormerImports& former, const Progress& tell,
                      const Failure& fail) const {
    const std::string& accountRoot = accounts.root();
    KnownMailbox known;
    std::vector<std::string> ownerless;
    const auto enter = [&](const std::string& folder) {
        if (accounts.isMailboxOfNobody(folder)) {  // whoever is missing gets his mail when he comes
            ownerless.push_back(folder);
            return false;
        }
        tell(folder);
        const bool isOfAccount = accounts.holds(folder + "\\");
        if (isOfAccount && former.brought(folder)) return true;  // who has deleted it gets it again with new mail alone
        const auto made = createFolderPath(findTargetFolder(accounts.placeHere(folder)));
        if (made && isOfAccount) former.note(folder);
        if (!made) fail(folder, statusOf(made, MessageId::importDirectoryNotCreated));
        return bool(made);
    };
    const auto copyFile = [&](const std::string& file) {
        std::string target =
            findTargetFolder(accounts.placeHere(std::string(getFolderPart(file)))) + "\\" + findTargetName(file);
        if (equalsNoCase(target, "config\\mailserver.ini") || equalsNoCase(target, FormerImports::file) ||
            equalsNoCase(target, "config\\" + std::string(accountRootNote)))
            return true;
        // Or the administrator would lose the page that shows him how it went.
        if (equalsNoCase(target, "config\\remoteadmin.ini") && platform::fileExists(target)) return true;
        const bool isOfAccount = accounts.holds(file), comesOnce = isOfAccount || isQueued(target);
        if (!comesOnce && former.broughtSettings()) return true;
        std::string identity;
        if (comesOnce) {
            if (isOfAccount && startsWithNoCase(file, accountRoot) &&
                file.size() == accountRoot.size() + getFileNamePart(file).size() && isOfRegistry(getFileNamePart(file)))
                return true;
            const std::uint64_t size = platform::getFileSize(folder_ + file).value_or(0);
            identity = identityOf(file, size);
            if (former.brought(identity)) return true;
            // Of a mail it may be the part that came when a copy had broken off.
            if (MessageFileName::parse(target) && platform::getFileSize(target).value_or(size) < size)
                (void)platform::removeFile(target);
            if (platform::fileExists(target) || (isOfAccount && known.has(folder_ + file, target))) {
                former.note(identity);
                return true;
            }
            (void)createFolderPath(getFolderPart(target));
            if (isOfAccount) target = known.withNewNumber(target);
        }
        if (const auto copied = copyWhole(folder_ + file, target); !copied)
            fail(file, statusOf(copied, MessageId::importCopyFailed));
        else if (comesOnce)
            former.note(identity), known.noteBrought(target);
        return true;
    };
    if (const auto walked = walk(copyFile, enter); !walked) fail("All", statusOf(walked, MessageId::importCopyFailed));
    if (!ownerless.empty())
        fail("Mailboxes left behind: " + uintToString(ownerless.size()) + ", such as " + ownerless.front(),
             {MessageId::userDoesNotExist, "is \"users.ini\" a whole copy?"});
    if (former.broughtSettings()) return;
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

}  // namespace ovx
