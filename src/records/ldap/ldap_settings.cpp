#include "records/ldap/ldap_settings.h"

#include <algorithm>

#include "address/address_rules.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {

Status LDAPDatabaseSettings::validate() const {
    if (name.size() < 3 || !isValidMailDomain(name)) return MessageId::invalidDatabaseName;
    if (filePath.empty()) return MessageId::invalidDatabaseFile;
    return {};
}

void LDAPSettings::setDatabasesPath(std::string_view path) { databasesPath = normalizeFolderPath(path); }

const LDAPDatabaseSettings* LDAPSettings::findDatabase(std::string_view name) const {
    for (const LDAPDatabaseSettings& database : databases)
        if (equalsNoCase(database.name, name)) return &database;
    return nullptr;
}

LDAPDatabaseSettings LDAPSettings::makeNewDatabase(std::string_view name) const {
    LDAPDatabaseSettings database;
    database.name = name;
    database.filePath = databasesPath + database.name + ".ldap";
    for (unsigned i = 1; platform::fileExists(platform::findAnyCase(database.filePath)); ++i)
        database.filePath = databasesPath + database.name + "_" + uintToString(i) + ".ldap";
    return database;
}

Status LDAPSettings::storeDatabase(std::string_view oldName, LDAPDatabaseSettings database) {
    if (const Status valid = database.validate(); !valid) return valid;
    if (!equalsNoCase(oldName, database.name) && hasDatabase(database.name)) return MessageId::databaseAlreadyExists;
    if (!oldName.empty()) removeDatabase(oldName);
    const auto place = std::ranges::find_if(
        databases, [&](const LDAPDatabaseSettings& other) { return !lessNoCase(other.name, database.name); });
    databases.insert(place, std::move(database));
    return {};
}

void LDAPSettings::removeDatabase(std::string_view name) {
    if (const LDAPDatabaseSettings* found = findDatabase(name))
        databases.erase(databases.begin() + (found - databases.data()));
}

void LDAPSettings::check(Checks& checks) {
    ServiceSettingsListening::check(checks);
    for (LDAPDatabaseSettings& database : databases)
        checks.orEntryOff(databases, database.name, database.enabled, database.validate());
    if (!enabled) return;
    checks.orUsual(databasesPath, !databasesPath.empty(), MessageId::noLdapDirectory);
    checks.orOff(useDefault, defaultDatabase, hasDatabase(defaultDatabase), MessageId::invalidDefaultDatabase);
    checks.orUsual(autoCompileIntervalMins, !useAutoCompile || autoCompileIntervalMins > 0,
                   MessageId::autoCompileIntervalIsZero);
}

std::vector<std::string> LDAPSettings::describe() const {
    std::vector<std::string> lines = ServiceSettingsListening::describe();
    lines.push_back("LDAP Directory: \"" + databasesPath + "\"");
    lines.push_back("Database Count: " + uintToString(databases.size()));
    lines.push_back("Default Database: " + defaultDatabase);
    return lines;
}

}  // namespace ovx
