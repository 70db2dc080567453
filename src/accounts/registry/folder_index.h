#pragma once
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "accounts/registry/registry.h"
namespace ovx {

// Makes paths compare as texts: absolute, and without steps that lead nowhere or back. Most cost no system call.
class CanonicalPaths {
public:
    std::string operator()(std::string_view path);

private:
    std::string currentFolder_;
};

// The accounts by their folders. The states of a registry share one, which is brought to the state that asks: the first
// question costs a walk over all users, the others as much as changed since. Any thread may ask.
class FolderIndex {
public:
    enum class Where { within, withinOrAround };  // the folder itself is within
    // Whether an account's folder lies there; that of `except` does not count.
    bool hasAccount(const Registry& registry, Where where, std::string_view folder, const RecordKey& except);

private:
    struct Account {
        std::string domain, user;
        RecordKey key() const { return {domain, user}; }
    };
    void follow(const NamedList<RegistryDomain>& domains);
    void remove(const std::string& folder, const RecordKey& account);

    std::mutex lock_;                     // guards the two below
    NamedList<RegistryDomain> followed_;  // as the index has them
    std::multimap<std::string, Account, LessNoCase> byFolder_;
};

}  // namespace ovx
