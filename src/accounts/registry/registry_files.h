#pragma once
#include <array>
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/registry/registry.h"
#include "accounts/registry/registry_load.h"
#include "core/files/lock_file.h"
#include "core/logs/logging.h"
#include "core/settings/settings_store.h"
#include "records/server/mail_server_settings.h"
namespace ovx {

// A password that a user changed and that "users.ini" does not have yet.
struct PendingPasswordChange {
    std::string user, domain;
    UserPassword password;
};
using PendingPasswords = std::vector<PendingPasswordChange>;
// Puts the changed passwords in their places. Answers those whose users are not there.
PendingPasswords applyPendingPasswords(SettingsFileIni& users, const PendingPasswords& changes, bool encrypt);

// Keeps the registry in step with the files of the account root, and with the database when users live there. Other
// processes are kept out by the root's lock file "sync". One call at a time.
class RegistryFiles {
public:
    using Errors = std::vector<MessageId>;
    explicit RegistryFiles(Logging log) : log_(log) {}

    // Reads what changed since the last time. False when errors were added: what could not be read stays as it was. So
    // does what a file said that has gone: somebody may be moving the folder, or its disk is not there.
    // Passwords that wait to be saved are taken over, or dropped when the users now come from elsewhere.
    bool load(Registry& registry, const MailServerSettings& settings, PendingPasswords& passwords, Errors& errors,
              RegistryLoad what = RegistryLoad::changed);
    // Writes the files whose records changed and those that are missing, but none that was never read. They count
    // together: the next to read them finds all of them new, or none. False when errors were added.
    bool save(const Registry& registry, bool encryptPasswords, Errors& errors);
    // Changes nothing but the passwords in "users.ini". Those of users who are not there yet still wait.
    bool savePasswords(const Registry& registry, PendingPasswords& passwords, bool encryptPasswords, Errors& errors);

private:
    friend class RegistryLoader;
    bool adoptSettings(Registry& registry, const MailServerSettings& settings);  // true when the source is another
    LockFileGateway lockRoot(const Registry& registry, std::string_view action, Errors& errors) const;

    bool isUpToDate(const Registry& registry, RecordKind kind, bool encryptPasswords) const;

    struct Stored {
        Registry registry;
        bool encryptPasswords;
    };
    Logging log_;
    std::array<FileStamp, recordKinds> stamps_;
    std::array<std::optional<Stored>, recordKinds> stored_;  // a state whose records the file holds, if one is known
    std::string odbcSource_;  // what tells one database and table from another; empty for "users.ini"
    bool isDatabaseRead_ = false;
    std::optional<std::chrono::milliseconds> emptySince_;  // by the steady clock: the database, which had users
};

struct RecordKindTexts {
    std::string_view file, name;  // as in "Loaded mailing lists."
    MessageId notLoaded, notSaved;
};
const RecordKindTexts& textsOf(RecordKind kind);
// Keeps all others out of the files below an account root, and finishes a change of them that was broken off.
platform::Done lockRegistryFiles(LockFileGateway& lock, const std::string& root);

}  // namespace ovx
