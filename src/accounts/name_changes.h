#pragma once
#include <array>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "platform/ascii.h"
namespace ovx {

// The records of the registry; each kind has a file.
enum class RecordKind { domains, groups, sharedAddressBooks, users, mailingLists, aliases };
constexpr std::size_t recordKinds = 6;

// A record gets another name, moves to another domain or, without a new name, goes. Only lists and users have a domain.
struct NameChange {
    RecordKind kind;
    std::string oldDomain, oldName, newDomain = {}, newName = {};
    bool isRemoval() const { return newName.empty(); }
    NameChange reversed() const { return {kind, newDomain, newName, oldDomain, oldName}; }
};

// What a field of a record names.
enum class Names {
    domain,
    group,
    sharedAddressBook,
    address,  // anybody's, who may be a user or a mailing list here; it lives on when its whole domain leaves
    account,  // a user or a mailing list, which means nothing without its domain
    member,   // the same, and that is the record's own domain: it is left out
    certificate,
};

// Any number of such changes, for those who name somebody: accounts/references.h says who does.
class NameChanges {
public:
    NameChanges() = default;
    NameChanges(const NameChange& change) { add(change); }
    void add(const NameChange& change);
    void add(const NameChanges& others);
    bool empty() const;
    NameChanges reversed() const;  // without those who went
    void addRemovedCertificate(std::string_view name) { put(Names::certificate, name, {}); }

    bool isAbout(Names what) const;
    // The new name, which is empty when it names nobody any more; nothing for a name that none of them is about.
    std::optional<std::string> follow(Names what, std::string_view name, std::string_view ofDomain = {}) const;

private:
    void put(Names what, std::string_view oldName, std::string newName);
    const std::string* find(Names what, std::string_view name) const;

    std::array<std::map<std::string, std::string, LessNoCase>, std::size_t(Names::certificate) + 1> changes_;
};

}  // namespace ovx
