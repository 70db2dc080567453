#pragma once
#include <array>
#include <span>
#include <string>
#include <string_view>

#include "ldap/directory/directory_file.h"
namespace ovx {

// A name under which clients see a field of the records.
struct LDAPAttribute {
    std::string_view name;
    std::size_t source;  // a `directory::Field`, or one of these two
    static constexpr std::size_t address = directory::fieldCount, objectClass = address + 1, sourceCount = address + 2;

    directory::Fields fields() const;  // that its values are made of

    static std::span<const LDAPAttribute> all();              // in the order in which they are sent
    static const LDAPAttribute* find(std::string_view name);  // in any letter case; null when there is none
};

// Records as clients see them: what cannot be shown, being a control byte or no UTF-8, is "\" and two hexadecimal
// digits.
class LDAPEntry {
public:
    explicit LDAPEntry(std::string_view databaseName);

    // The record stays as it is until the next is shown.
    void show(const directory::Record& record) {
        record_ = &record;
        isKnown_.reset();
    }
    // With its values in quotes, an older form than that of RFC 4514: clients send a name back as they got it.
    const std::string& entryDN();
    std::span<const std::string_view> values(const LDAPAttribute& attribute) {  // none of them is empty
        static constexpr std::string_view classes[] = {"inetOrgPerson", "dcObject"};
        if (attribute.source == attribute.objectClass) return classes;
        const std::string_view& one = value(attribute.source);
        return {&one, one.empty() ? 0u : 1u};
    }

private:
    const std::string_view& value(std::size_t source) {
        if (!isKnown_[source]) workOut(source);
        return values_[source];
    }
    void workOut(std::size_t source);

    const std::string nameEnd_;
    const directory::Record* record_ = nullptr;
    std::bitset<LDAPAttribute::sourceCount> isKnown_;
    std::array<std::string_view, LDAPAttribute::sourceCount> values_;
    std::array<std::string, LDAPAttribute::sourceCount> made_;  // of those that do not stand in the record as they are
    std::string name_;
};

}  // namespace ovx
