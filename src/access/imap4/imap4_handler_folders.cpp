// The commands that work on whole folders.
#include <algorithm>

#include "access/imap4/imap4_folder_pattern.h"
#include "access/imap4/imap4_handler.h"
#include "core/text/strings.h"
#include "platform/system.h"
namespace ovx {
namespace {

bool isInbox(std::string_view name) { return equalsNoCase(name, inboxName); }
std::string shownName(std::string_view name) { return isInbox(name) ? "INBOX" : std::string(name); }

std::string inQuotes(std::string_view name) {
    std::string out = "\"";
    for (const char c : name) {
        if (c == '"' || c == '\\') out += '\\';
        out += c;
    }
    return out += '"';
}

// What the next message's UID is at the least. A message can have come between the question and the listing.
std::string uidNext(std::uint32_t asked, const AccountSubDirState& listing) {
    const std::uint32_t last = listing.mails().empty() ? 0 : listing.mails().uidAt(listing.getCount() - 1);
    return uintToString(std::max(asked, last + 1));
}

// A mail program looks for its new folder under the very name that it gave, so none is made under a similar one. A
// separator at the end only says that others are to lie below.
bool staysAsItIs(std::string_view name) {
    const auto clean = cleanStoreName(name);
    if (name.ends_with('.')) name.remove_suffix(1);
    return clean == name && !containsText(name, " .");
}

}  // namespace

void IMAP4Handler::logStatus(std::string_view action, std::string_view details, Status status) const {
    if (status)
        log().logResult(action, details, true);
    else
        log().logError(action, details, status);
}

// --- Opening one

void IMAP4Handler::openFolder(bool readOnly) {
    const std::string name = readOnly ? "Examine" : "Select", action = name + " Directory";
    const std::string& folder = args()[0].text;
    selected_.close();

    const std::uint32_t nextUid = account_->getNextMailUid();
    changesSeen_ = ~0u;
    auto listing = account_->viewDirectory(client, folder);
    if (!listing && listing.error() == MessageId::accountDirectoryDoesNotExist) {
        log().logResult(action, folder + ": Does not exist.", false);
        return no(name + " Failure: Mailbox does not exist or is not accessible.");
    }
    if (!listing) {
        log().logError(action, folder, listing.status());
        return no(name, listing.error());
    }
    log().logResult(action, folder, true);
    const std::size_t recent = readOnly ? listing->getRecentCount() : resetRecentFlags(*listing);

    constexpr std::string_view flags = "(\\Seen \\Answered \\Deleted \\Flagged \\Draft $MDNSent)";
    queueLine("* " + uintToString(listing->getCount()) + " EXISTS");
    queueLine("* " + uintToString(recent) + " RECENT");
    queueLine("* FLAGS " + std::string(flags));
    if (const auto unseen = listing->firstUnseenIndex())
        queueLine("* OK [UNSEEN " + uintToString(*unseen + 1) + "] First unseen mail.");
    if (readOnly)
        queueLine("* OK [PERMANENTFLAGS ()] No permanent flags permitted.");
    else
        queueLine("* OK [PERMANENTFLAGS " + std::string(flags) + "] Limited to these flags.");
    queueLine("* OK [UIDNEXT " + uidNext(nextUid, *listing) + "] Next mail UID number.");
    queueLine("* OK [UIDVALIDITY " + uintToString(listing->getDirUid()) + "] UIDVALIDITY value.");
    selected_.open(std::move(*listing), folder, readOnly);
    ok(readOnly ? "[READ-ONLY] EXAMINE completed." : "[READ-WRITE] SELECT completed.");
}

// Whoever opens a folder for writing takes its new messages for itself: the next one finds none (RFC 3501 2.3.2).
// Answers how many there are, and makes the listing one of afterwards.
std::size_t IMAP4Handler::resetRecentFlags(AccountSubDirState& listing) {
    if (listing.getRecentCount() == 0) return 0;
    std::vector<std::uint32_t> recent;
    listing.mails().each([&](const MailState& mail) {
        if (mail.flags.has(MailFlags::recent)) recent.push_back(mail.uid);
    });
    const std::string name = listing.getName();
    logStatus("Reset Recent Flags", name, account_->changeFlags(client, name, recent, {0, MailFlags::recent}).status);
    if (auto now = account_->viewDirectory(client, name); now && now->getDirUid() == listing.getDirUid())
        listing = std::move(*now);
    constexpr std::size_t many = 1000;
    if (recent.size() > many) platform::giveBackFreeMemory();  // both listings were there for a moment
    std::size_t count = 0;
    listing.mails().each([&](const MailState& mail) {
        count += mail.flags.has(MailFlags::recent) || std::binary_search(recent.begin(), recent.end(), mail.uid);
    });
    return count;
}

void IMAP4Handler::handleClose() {
    const std::string folder = selected_.getName();
    if (!selected_.isReadOnly()) {
        const Status removed = account_->deleteEmails(client, folder, true).status;
        if (!removed) {
            log().logError("Close Selected Directory", folder + ": During deletion of flagged emails.", removed);
            return no("Close", removed.error());
        }
    }
    log().logResult("Close Selected Directory", folder, true);
    selected_.close();
    ok("CLOSE completed.");
}

// --- Making, deleting and renaming

void IMAP4Handler::handleCreate() {
    const std::string& folder = args()[0].text;
    const Status created =
        staysAsItIs(folder) ? account_->createDirectory(client, folder).status : MessageId::illegalDirectory;
    logStatus("Create Directory", folder, created);
    if (!created) return no("Create", created.error());
    if (subscribesAutomatically()) {
        bool hasRoom = true;
        const Status saved = account_->changeSubscribedDirectories(
            client, [&](SubscribedDirsList& list) { return hasRoom = list.add(cleanStoreName(folder).value_or("")); });
        if (hasRoom) logStatus("Auto Subscribe Directory", "Add=" + folder, saved);
    }
    ok("CREATE completed.");
}

void IMAP4Handler::handleDelete() {
    const std::string& folder = args()[0].text;
    const Status deleted = account_->deleteDirectory(client, folder, true);
    logStatus("Delete Directory", folder, deleted);
    if (!deleted) return no("Delete", deleted.error());
    if (subscribesAutomatically()) {
        bool wasSubscribed = false;
        const Status saved = account_->changeSubscribedDirectories(client, [&](SubscribedDirsList& list) {
            return wasSubscribed = list.remove(cleanStoreName(folder).value_or(""));
        });
        if (wasSubscribed) logStatus("Auto Subscribe Directory", "Remove=" + folder, saved);
    }
    sendUpdates(Updates::all, By::client);  // when it was the selected one, nothing is selected any more
    ok("DELETE completed.");
}

void IMAP4Handler::handleRename() {
    const std::string &from = args()[0].text, &to = args()[1].text;
    const auto rename = [&]() -> Status {
        if (!staysAsItIs(to)) return MessageId::illegalDirectory;
        if (!isInbox(from)) return account_->renameDirectory(client, from, to).status;
        // The inbox stays: its messages move there (RFC 3501 6.3.5).
        const Status made = account_->createDirectory(client, to).status;
        return made ? account_->moveAllEmails(client, inboxName, to).status : made;
    };
    const Status renamed = rename();
    logStatus("Rename Directory", "From=" + (isInbox(from) ? std::string(inboxName) : from) + ", To=" + to, renamed);
    if (!renamed) return no("Rename", renamed.error());

    // Subscriptions follow their folders, also those of sub-folders. Where it is asked for, the new name becomes one.
    const bool isAutomatic = subscribesAutomatically();
    const std::string oldName = cleanStoreName(from).value_or(""), newName = cleanStoreName(to).value_or("");
    bool wasSubscribed = false, isAdded = false;
    const Status saved = account_->changeSubscribedDirectories(client, [&](SubscribedDirsList& list) {
        wasSubscribed = !isInbox(from) && list.contains(oldName);
        const bool hasMoved = !isInbox(from) && list.renameHierarchy(oldName, newName);
        isAdded = isAutomatic && list.add(newName);
        return isAdded || hasMoved;
    });
    if (isAdded)
        logStatus("Auto Subscribe Directory", (wasSubscribed ? "Remove=" + from + ", " : "") + "Add=" + to, saved);
    sendUpdates(Updates::all, By::client);
    ok("RENAME completed.");
}

// --- Subscriptions

void IMAP4Handler::handleSubscribe() {
    const std::string& folder = args()[0].text;
    if (controlCharactersToBlanks(folder) != folder) {  // a line break would end the lines of LSUB
        logStatus("Subscribe Directory", folder, MessageId::illegalDirectory);
        return no("Subscribe", MessageId::illegalDirectory);
    }
    bool hasRoom = true;
    const Status saved = account_->changeSubscribedDirectories(
        client, [&](SubscribedDirsList& list) { return hasRoom = list.add(folder); });
    if (!hasRoom) {
        log().logResult("Subscribe Directory", folder + ": Limit reached.", false);
        return no("Subscribe Failure: Subscribe folder limit reached.");
    }
    logStatus("Subscribe Directory", folder, saved);
    if (!saved) return no("Subscribe", saved.error());
    ok("SUBSCRIBE completed.");
}

void IMAP4Handler::handleUnsubscribe() {
    const std::string& folder = args()[0].text;
    const Status saved =
        account_->changeSubscribedDirectories(client, [&](SubscribedDirsList& list) { return list.remove(folder); });
    logStatus("Unsubscribe Directory", folder, saved);
    if (!saved) return no("Unsubscribe", saved.error());
    ok("UNSUBSCRIBE completed.");
}

// --- Lists

// One folder of an answer to LIST or LSUB. Names are kept as clients encode them (RFC 3501 5.1.3), so one with 8-bit
// bytes came in another way.
std::string IMAP4Handler::listLine(std::string_view name, std::string_view attributes) const {
    const std::string shown = shownName(name);
    if (containsNonAscii(shown))
        return "* OK [ALERT] Folder " + inQuotes(shown) +
               " contains illegal 8 bit characters. Cannot display using IMAP4";
    return "* " + toUpperCase(command().word) + " (" + std::string(attributes) + ") \".\" " + inQuotes(shown);
}

void IMAP4Handler::handleList() {
    if (args()[1].text.empty()) {
        queueLine(listLine({}, "\\Noselect \\HasChildren"));
    } else {
        const auto folders = account_->viewDirectoryListing(client);
        if (!folders) {
            log().logError("List Directories", {}, folders.status());
            return no("List", folders.error());
        }
        const std::string pattern = args()[0].text + args()[1].text;
        const DirList all = folders->expandParents();
        for (std::size_t i = 0; i < all.getCount(); ++i) {
            const DirListEntry& folder = all.getEntry(i);
            if (!matchFolderPattern(pattern, folder.name)) continue;
            const std::string missing = folder.uid == 0 ? "\\Noselect " : "";
            queueLine(listLine(folder.name, missing + (all.hasChildren(i) ? "\\HasChildren" : "\\HasNoChildren")));
        }
    }
    log().logResult("List Directories", {}, true);
    ok("LIST completed.");
}

void IMAP4Handler::handleLsub() {
    if (args()[1].text.empty()) {
        queueLine(listLine({}, "\\Noselect \\HasChildren"));
    } else {
        const auto names = account_->viewSubscribedDirectories(client);
        if (!names) {
            log().logError("List Subscribed Directories", {}, names.status());
            return no("Lsub", names.error());
        }
        const std::string pattern = args()[0].text + args()[1].text;
        for (std::size_t i = 0; i < names->getItemCount(); ++i)
            if (matchFolderPattern(pattern, names->getItem(i)))
                queueLine(listLine(names->getItem(i), names->hasChildren(i) ? "\\HasChildren" : "\\HasNoChildren"));
    }
    log().logResult("List Subscribed Directories", {}, true);
    ok("LSUB completed.");
}

// --- Counters

void IMAP4Handler::handleStatus() {
    const std::string& folder = args()[0].text;
    const std::uint32_t nextUid = account_->getNextMailUid();
    const auto listing = account_->viewDirectory(client, folder);
    if (!listing) {
        log().logError("View Status", folder, listing.status());
        return no("Status", listing.error());
    }

    std::vector<std::string> items;  // of equal ones the last counts
    for (auto item = args().begin() + 1; item != args().end(); ++item) {
        const std::string text = item->joined();
        std::erase_if(items, [&](const std::string& earlier) { return equalsNoCase(earlier, text); });
        items.push_back(text);
    }
    std::string values;
    for (std::string_view item : items) {
        if (item.starts_with('(')) item.remove_prefix(1);
        if (item.ends_with(')')) item.remove_suffix(1);
        const std::string name = toUpperCase(item);
        std::string value;
        if (name == "MESSAGES")
            value = uintToString(listing->getCount());
        else if (name == "RECENT")
            value = uintToString(listing->getRecentCount());
        else if (name == "UIDNEXT")
            value = uidNext(nextUid, *listing);
        else if (name == "UIDVALIDITY")
            value = uintToString(listing->getDirUid());
        else if (name == "UNSEEN")
            value = uintToString(listing->getUnseenCount());
        else
            return no("Status Failure: Invalid status field specified.");
        values.append(values.empty() ? "" : " ").append(name).append(" ").append(value);
    }
    log().logResult("View Status", folder, true);
    queueLine("* STATUS " + inQuotes(shownName(folder)) + " (" + values + ")");
    ok("STATUS completed.");
}

}  // namespace ovx
