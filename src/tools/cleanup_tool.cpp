#include "tools/cleanup_tool.h"

#include <algorithm>
#include <optional>

#include "accounts/registry/registry.h"
#include "accounts/registry/registry_files.h"
#include "accounts/server_places.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "records/ldap/ldap_settings.h"
#include "server/mail_system.h"
#include "store/mailbox_files.h"
namespace ovx {
namespace {

// What was never read seems to have no files at all.
Status checkKnown(const Registry& registry) {
    for (const RecordKind kind : {RecordKind::domains, RecordKind::users, RecordKind::mailingLists})
        if (!registry.isKnown(kind)) return textsOf(kind).notLoaded;
    return {};
}

}  // namespace

// The one question that both the scan and the deletion ask, of settings and registry as they were when it was made.
class AccountToolCleanup::Orphans {
public:
    explicit Orphans(MailServer& server)
        : server_(server), ldap(server.getSettings<LDAPSettings>()), places(server.getAccounts().getServerPlaces()) {}
    bool isCurrent() const {
        return records.registry() == server_.getAccounts().getRegistry() && ldap == server_.getSettings<LDAPSettings>();
    }

    bool include(std::string_view given, bool isFolder) {
        const std::string_view path = given.substr(0, given.find_last_not_of("\\/") + 1), name = getFileNamePart(path);
        if (!checkKnown(*records.registry()) || name.empty() || name == "." || name == "..") return false;
        const std::string holder = realPathOf(path.substr(0, path.size() - name.size())) + "\\",
                          real = realPathOf(path);
        if (records.isTaken(holder + std::string(name)) || places.include(path) || isNamedInSettings(path) ||
            holdsAnswer(real))
            return false;
        if (!isFolder && holder == realLdapFolder) return true;
        return !realRoot.empty() && holder.starts_with(realRoot) && !realLdapFolder.starts_with(real + "\\") &&
               places.kindOf(path) == ServerPlaces::Kind::none;
    }

private:
    static std::string resolve(const std::string& folder) {
        return folder.empty() ? folder : realPathOf(folder) + "\\";
    }
    // The users' database, a filter's script, the folder for its attachments: whatever a settings file names is in use.
    // The name and that of its folder are enough to know it by, however the path is written.
    bool isNamedInSettings(std::string_view path) {
        if (!settings_) settings_ = readSettings();
        if (settings_->empty()) return true;  // nobody could look
        const std::string_view name = getFileNamePart(path),
                               holder = path.substr(0, path.size() - std::min(path.size(), name.size() + 1));
        const std::string wanted = toLowerCase(std::string(getFileNamePart(holder)) + "\\" + std::string(name));
        const auto isEdge = [&](std::size_t at) {
            return at >= settings_->size() ||
                   std::string_view("\\\r\n\t \"'=;,:").find((*settings_)[at]) != std::string_view::npos;
        };
        for (auto at = settings_->find(wanted); at != std::string::npos; at = settings_->find(wanted, at + 1))
            if (isEdge(at - 1) && isEdge(at + wanted.size())) return true;
        return false;
    }
    std::string readSettings() const {
        std::string all = "\n";
        const auto names = platform::listNames(server_.getBaseFolder());
        if (!names) return {};
        for (const std::string& name : *names) {
            if (!equalsNoCase(getFileExtension(name), "ini")) continue;
            const auto text = platform::readFile(server_.getBaseFolder() + name);
            if (!text && !text.isAbsent()) return {};
            all += toLowerCase(text.value_or("")) + "\n";
        }
        replaceAll(all, "/", "\\");
        return all;
    }

    // Automatic answers may have their texts anywhere. Only an orphan costs the look into every mailbox.
    bool holdsAnswer(const std::string& real) {
        if (!answers_) {
            answers_.emplace();
            for (const RegistryDomain& domain : records.registry()->domains)
                for (const User& user : domain.users)
                    if (const std::string file = findAnswerFile(user.dir); !file.empty())
                        answers_->push_back(realPathOf(file));
        }
        return std::ranges::any_of(*answers_, [&](const std::string& answer) {
            return equalsNoCase(answer, real) || startsWithNoCase(answer, real + "\\");
        });
    }
    MailServer& server_;
    std::optional<std::string> settings_;              // the texts of all their files, in small letters
    std::optional<std::vector<std::string>> answers_;  // where they really lie

public:
    const std::shared_ptr<const LDAPSettings> ldap;
    const ServerPlaces places;
    const RecordPlaces& records = places.records();
    const std::string root = ensureTrailingBackslash(records.registry()->accountRoot);
    const std::string realRoot = resolve(root), realLdapFolder = resolve(ldap->databasesPath);
};

class AccountToolCleanup::Scan {
public:
    explicit Scan(AccountToolCleanup& tool) : tool_(tool), orphans_(tool.system_.server()) {}

    void run() {
        if (!orphans_.root.empty()) {
            ++counts_.scannedDirs;
            scanFolder(orphans_.root, orphans_.realRoot);
        }
        if (!orphans_.ldap->databasesPath.empty()) scanLDAPFolder();
        tell();
        for (Entries* list : {&dirs_, &files_})
            std::ranges::sort(*list, [](const auto& a, const auto& b) { return lessNoCase(a.path, b.path); });
        tool_.change([&] {
            tool_.dirs_ = std::move(dirs_);
            tool_.files_ = std::move(files_);
        });
    }

private:
    using Entry = platform::KindOfEntry;

    // Nearly all is a mailbox, which costs one look into memory.
    void scanFolder(const std::string& path, const std::string& real) {
        for (const Entry& entry : platform::listKinds(path).value_or({})) {
            if (tool_.shouldStop()) return;
            const auto standing = orphans_.records.standingOf(real + entry.name);
            if (entry.kind != Entry::folder) {
                if (standing == RecordPlaces::Standing::none && real != orphans_.realLdapFolder)
                    consider(path + entry.name, false);
                continue;
            }
            if (++counts_.scannedDirs % 256 == 0) tell();
            if (standing == RecordPlaces::Standing::around ||
                (standing == RecordPlaces::Standing::none && orphans_.places.isAround(path + entry.name)))
                scanFolder(path + entry.name + "\\", real + entry.name + "\\");
            else if (standing == RecordPlaces::Standing::none)
                consider(path + entry.name + "\\", true);
        }
    }

    void scanLDAPFolder() {
        const std::string& folder = orphans_.ldap->databasesPath;
        ++counts_.scannedDirs;
        for (const Entry& entry : platform::listKinds(folder).value_or({}))
            if (!tool_.shouldStop() && entry.kind != Entry::folder) consider(folder + entry.name, false);
    }

    void consider(std::string path, bool isFolder) {
        if (!orphans_.include(path, isFolder)) return;
        (isFolder ? dirs_ : files_).push_back({std::move(path), true});
        ++(isFolder ? counts_.foundDirs : counts_.foundFiles);
        tell();
    }
    void tell() {
        tool_.change([&] { tool_.counts_ = counts_; });
    }

    AccountToolCleanup& tool_;
    Orphans orphans_;
    Counts counts_;
    Entries dirs_, files_;
};

AccountToolCleanup::AccountToolCleanup(MailSystem& system)
    : ToolJob(system.server().getThreadPool()), system_(system) {}

bool AccountToolCleanup::startScan(bool reload, std::vector<MessageId>& errors) {
    endFormerRun();
    change([&] {
        isDeleting_ = false;
        counts_ = {};
        dirs_.clear();
        files_.clear();
    });
    Accounts& accounts = system_.server().getAccounts();
    if (reload && !accounts.load(errors)) return false;
    Status started = checkKnown(*accounts.getRegistry());
    if (started) started = launch([this] { Scan(*this).run(); });
    if (!started) errors.push_back(started.error());
    return bool(started);
}

Status AccountToolCleanup::startDelete() {
    endFormerRun();
    Entries dirs, files;
    const auto swapLists = [&] {
        dirs.swap(dirs_);
        files.swap(files_);
    };
    change([&] {
        isDeleting_ = true;
        counts_.deletedDirs = counts_.deletedFiles = 0;
        swapLists();
    });
    const Status started = launch([this, dirs, files] { deleteSelected(dirs, files); });
    if (!started) change(swapLists);
    return started;
}

void AccountToolCleanup::deleteSelected(Entries dirs, Entries files) {
    std::optional<Orphans> orphans;
    const auto remove = [&](const CleanupEntry& entry, bool isFolder) {
        if (!entry.selected || shouldStop()) return false;
        if (!orphans || !orphans->isCurrent()) orphans.emplace(system_.server());
        if (!orphans->include(entry.path, isFolder)) return false;
        const auto gone = isFolder ? deleteFolder(entry.path) : platform::removeFile(entry.path);
        if (!gone && !(isFolder ? platform::folderIsAbsent(entry.path) : gone.isAbsent())) return false;
        change([&] { ++(isFolder ? counts_.deletedDirs : counts_.deletedFiles); });
        return true;
    };
    std::erase_if(dirs, [&](const CleanupEntry& entry) { return remove(entry, true); });
    std::erase_if(files, [&](const CleanupEntry& entry) { return remove(entry, false); });
    change([&] {
        dirs_ = std::move(dirs);
        files_ = std::move(files);
    });
}

void AccountToolCleanup::select(Entries& list, std::size_t index, bool selected) {
    change([&] {
        if (index < list.size()) list[index].selected = selected;
    });
}
void AccountToolCleanup::add(Entries& list, std::string_view path) {
    if (!isRunning()) change([&] { list.push_back({std::string(path), true}); });
}

}  // namespace ovx
