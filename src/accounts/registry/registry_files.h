#pragma once
#include <array>
#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/registry/registry.h"
#include "accounts/registry/registry_load.h"
#include "accounts/registry/waiting_users.h"
#include "core/files/lock_file.h"
#include "core/logs/logging.h"
#include "core/settings/settings_store.h"
#include "records/server/mail_server_settings.h"
namespace ovx {

// Keeps the registry in step with the files of the account root, and with the database when users live there. Other
// processes are kept out by the root's lock file "sync". One call at a time.
class RegistryFiles {
public:
    using Errors = std::vector<MessageId>;
    explicit RegistryFiles(Logging log) : log_(log) {}

    // Reads what changed since the last time. False when errors were added: what could not be read stays as it was. So
    // does what a file said that has gone: somebody may be moving the folder, or its disk is not there.
    bool load(Registry& registry, const MailServerSettings& settings, Errors& errors,
              RegistryLoad what = RegistryLoad::changed);
    // Writes the files whose records changed and those that are missing, but none that was never read. They count
    // together: the next to read them finds all of them new, or none. False when errors were added.
    bool save(const Registry& registry, bool encryptPasswords, Errors& errors);
    bool hasLostAny(const Registry& registry) const;  // of the files that hold its records
    // What users changed themselves, and "users.ini" does not have yet: writing all of them takes long.
    WaitingUsers& waiting() { return waiting_; }
    // Changes nothing but their passwords there. Those of users who are not there yet still wait.
    bool savePasswords(const Registry& registry, bool encryptPasswords, Errors& errors);

private:
    friend class RegistryLoader;
    void adoptSettings(Registry& registry, const MailServerSettings& settings);
    LockFileGateway lockRoot(const Registry& registry, std::string_view action, Errors& errors) const;

    bool isUpToDate(const Registry& registry, RecordKind kind, bool encryptPasswords) const;

    struct Stored {
        Registry registry;
        bool encryptPasswords;
    };
    Logging log_;
    std::array<FileStamp, recordKinds> stamps_;
    std::array<std::optional<Stored>, recordKinds> stored_;  // a state whose records the file holds, if one is known
    WaitingUsers waiting_;
    std::string odbcSource_;  // what tells one database and table from another; empty for "users.ini"
    bool isDatabaseRead_ = false;
    // Whom the database has had and lacks, by the steady clock; an empty address when nobody knows who it was.
    std::map<std::string, std::chrono::milliseconds, LessNoCase> missingSince_;
};

// The file among them that says who waits.
inline constexpr std::string_view changedPasswords = "changedpasswords.txt";
// Beside the files of its records the registry keeps these in the account root. They are about the accounts of this
// server, and go to no other.
inline constexpr std::string_view registryNotes[] = {"formernames.ini", "formeraddresses.txt", changedPasswords,
                                                     "usersindatabase.txt"};

struct RecordKindTexts {
    std::string_view file, name;  // as in "Loaded mailing lists."
    MessageId notLoaded, notSaved, notThere;
};
const RecordKindTexts& textsOf(RecordKind kind);
// Keeps all others out of the files below an account root, and finishes a change of them that was broken off.
platform::Done lockRegistryFiles(LockFileGateway& lock, const std::string& root);

}  // namespace ovx
