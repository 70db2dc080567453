#pragma once
#include <string>
#include <string_view>

#include "accounts/accounts.h"
#include "core/files/lock_file.h"
namespace ovx {

// For whoever writes the registry's files behind its back: no edit is open and none begins, here or in another process,
// so nobody saves over them. The registry can be loaded meanwhile.
class RegistryHeldAlone {
public:
    explicit RegistryHeldAlone(Accounts& accounts) : accounts_(accounts), noEditBegins_(accounts) {}
    // Also after the root has become another. Fails with `accountsDirectoryLocked` while somebody edits.
    Status take(std::string_view accountRoot);

private:
    Accounts& accounts_;
    const Accounts::LoadHold noEditBegins_;
    std::string root_;
    LockFileGateway editLock_;
};

}  // namespace ovx
