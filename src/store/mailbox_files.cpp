#include "store/mailbox_files.h"

#include <algorithm>

#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/settings/settings_store.h"
#include "platform/clock.h"
#include "records/store/delivery_control.h"
#include "store/account_data.h"
#include "store/mail_state.h"
namespace ovx {
using platform::Cause, platform::Done;
namespace {

// A file that a crash kept from taking its place: "NAME.PROCESS.NUMBER.new".
std::string_view withoutLeftover(std::string_view name) {
    if (!name.ends_with(".new")) return name;
    std::string_view place = name.substr(0, name.size() - 4);
    for (int numbers = 0; numbers < 2; ++numbers) {
        const std::size_t dot = place.rfind('.');
        if (dot == place.npos || !isAllDigits(place.substr(dot + 1))) return name;
        place = place.substr(0, dot);
    }
    return place;
}

// "12_16_SUFFIX.txt", or with the ending that other programs give to a message.
bool isMessageFileName(std::string_view name) {
    const std::size_t first = name.find('_'), second = first == name.npos ? first : name.find('_', first + 1);
    return second != name.npos && isAllDigits(name.substr(0, first)) &&
           isAllDigits(name.substr(first + 1, second - first - 1)) &&
           (equalsNoCase(getFileExtension(name), "txt") || equalsNoCase(getFileExtension(name), "eml"));
}

bool isInReservedFolder(std::string_view below, std::string_view folder) {
    return below.size() > folder.size() && startsWithNoCase(below, folder) && below[folder.size()] == '\\';
}

struct MailboxEntry {
    std::string below;
    bool isFolder = false;  // a link to one is a file, which goes without what it leads to
};
// What lies directly in a mailbox's folder or in one of its folders.
platform::Outcome<std::vector<MailboxEntry>> listMailboxFolder(const std::string& mailbox, const std::string& below) {
    const auto entries = platform::listKinds(mailbox + below);
    if (!entries) return entries.cause();
    std::vector<MailboxEntry> found;
    for (const platform::KindOfEntry& entry : *entries)
        found.push_back({below + entry.name, entry.kind == platform::KindOfEntry::folder && !entry.isLink});
    return found;
}

// Only the account's own folders may hold further ones.
bool isOwnTree(std::string_view below) {
    return equalsNoCase(below, logsFolderName) || equalsNoCase(below, fileStoreFolderName) ||
           equalsNoCase(below, retrievalsFolderName);
}

}  // namespace

Done makeMailboxFolder(std::string_view path) {
    if (platform::folderExists(path)) return {};
    const Done made = platform::makeFolder(path);
    return made || platform::folderExists(path) ? Done() : made;
}

bool isMailboxFile(std::string_view below) {
    if (isInReservedFolder(below, fileStoreFolderName)) return true;
    const std::string_view name = withoutLeftover(getFileNamePart(below));
    if (isInReservedFolder(below, logsFolderName)) return equalsNoCase(getFileExtension(name), "txt");
    if (isInReservedFolder(below, retrievalsFolderName)) return equalsNoCase(getFileExtension(name), "ini");
    const std::size_t folder = below.find('\\');
    if (folder == below.npos) return isAccountFileName(name);
    return below.find('\\', folder + 1) == below.npos && isMessageFileName(name);
}

std::string findAnswerFile(const std::string& mailboxFolder) {
    SettingsStoreIni<DeliveryControl> delivery;
    (void)delivery.loadIfChanged(mailboxFolder + "delivery.ini");
    return delivery.get()->autoResponses.bodyFilePath;
}
std::string findAnswerText(const std::string& mailboxFolder) {
    const std::string file = findAnswerFile(mailboxFolder);
    const std::string real = platform::realPath(file), folder = platform::realPath(mailboxFolder);
    const std::string_view ending = getFileExtension(real);
    const bool isText = std::ranges::any_of(std::initializer_list<std::string_view>{"txt", "htm", "html"},
                                            [&](std::string_view text) { return equalsNoCase(ending, text); });
    const std::string start = ensureTrailingBackslash(folder);
    return isText && startsWithNoCase(real, start) ? real.substr(start.size()) : std::string();
}

bool isFreeForMailbox(const std::string& folder) {
    if (platform::folderIsAbsent(folder)) return platform::fileIsAbsent(folder);
    const auto top = listMailboxFolder(folder, {});
    if (!top) return false;
    const std::string answer = findAnswerText(folder);
    const auto isOwn = [&](const MailboxEntry& file) {
        return !file.isFolder && (isMailboxFile(file.below) || equalsNoCase(file.below, answer));
    };
    return std::ranges::all_of(*top, [&](const MailboxEntry& entry) {
        if (!entry.isFolder || isOwnTree(entry.below)) return entry.isFolder || isOwn(entry);
        const auto inside = listMailboxFolder(folder, entry.below + "\\");
        return inside && std::ranges::all_of(*inside, isOwn);
    });
}

Done deleteMailbox(const std::string& folder) {
    const auto top = listMailboxFolder(folder, {});
    if (!top) return top.cause();
    const std::string answer = findAnswerText(folder);
    Cause failure;
    const auto remove = [&](const MailboxEntry& file) {
        const bool isLink = platform::isLink(folder + file.below);
        if (!isLink && !isMailboxFile(file.below) && !equalsNoCase(file.below, answer)) return;
        if (const Done gone = platform::removeFile(folder + file.below); !gone && !gone.isAbsent() && !failure)
            failure = gone.cause();
    };
    for (const MailboxEntry& entry : *top) {
        if (!entry.isFolder) {
            remove(entry);
        } else if (isOwnTree(entry.below)) {
            if (const Done gone = deleteFolder(folder + entry.below); !gone && !failure) failure = gone.cause();
        } else if (const auto inside = listMailboxFolder(folder, entry.below + "\\")) {
            for (const MailboxEntry& file : *inside)
                if (!file.isFolder) remove(file);
            (void)platform::removeFolder(folder + entry.below);
        }
    }
    if (failure) return failure;
    const bool isLink = platform::isLink(folder);  // to another disk
    const Done gone = platform::removeFolder(platform::realPath(folder));
    return gone && isLink ? deleteFolder(folder) : gone;
}

std::uint32_t highestMailUid(const std::string& folder) {
    SettingsFileIni data;
    // Not what is reserved: new mailboxes would run ahead of the clock, and that is all that a restart leaves to go by.
    const std::uint32_t next = data.load(folder + "config.ini") ? data.getUInt("nextmailuid").value_or(0) : 0;
    // Nor what is far ahead: somebody wrote it there by hand, and all new mailboxes would soon run out of numbers.
    return next / 2 < platform::now() / 1'000'000'000 ? next : 0;
}

}  // namespace ovx
