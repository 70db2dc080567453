#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "records/service/service_settings_listening.h"
namespace ovx {

// One directory that mail programs bind to by its name: whose cards are compiled into it, and into which file.
// clang-format off
struct LDAPDatabaseSettings {
    bool          enabled = true;  // a disabled one is compiled all the same, but nobody binds to it
    std::string   name;
    bool          usePass = false;
    Password      pass;
    ExtensionList domains;
    ExtensionList groups;
    ExtensionList sharedAddressBooks;
    std::string   filePath;

    bool operator==(const LDAPDatabaseSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",            r.enabled);
        field("name",               r.name);
        field("usepass",            r.usePass);
        field("pass",               r.pass);
        field("domains",            r.domains);
        field("groups",             r.groups);
        field("sharedaddressbooks", r.sharedAddressBooks);
        field("filepath",           r.filePath);
    }

    Status validate() const;
};

// The settings of the LDAP service; the file "ldap.ini".
struct LDAPSettings : ServiceSettingsListening {
    LDAPSettings() : ServiceSettingsListening({.index = 4, .ports = "389", .sslPorts = "636"}) {}

    std::string databasesPath = "config\\ldap\\";  // where new databases get their files; see `setDatabasesPath`
    bool        useDefault    = false;             // for a bind name that no database has
    std::string defaultDatabase;
    bool        useAutoCompile          = false;
    int         autoCompileIntervalMins = 60;
    std::vector<LDAPDatabaseSettings> databases;  // in the order of the file; `storeDatabase` sorts in by name

    bool operator==(const LDAPSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettingsListening::eachField(r, field);
        field("databasespath",           r.databasesPath);
        field("usedefault",              r.useDefault);
        field("default",                 r.defaultDatabase);
        field("useautocompile",          r.useAutoCompile);
        field("autocompileintervalmins", r.autoCompileIntervalMins);
        field("dbs",                     r.databases);
    }
    void readValues(const SettingsFileIni&) { setDatabasesPath(databasesPath); }

    void setDatabasesPath(std::string_view path);  // with backslashes, and one at its end

    // Names compare without regard to letter case.
    const LDAPDatabaseSettings* findDatabase(std::string_view name) const;  // null when there is none
    bool hasDatabase(std::string_view name) const { return findDatabase(name) != nullptr; }
    LDAPDatabaseSettings makeNewDatabase(std::string_view name) const;  // with a path at which no file lies yet
    Status addDatabase(const LDAPDatabaseSettings& database) { return storeDatabase({}, database); }
    // The old name tells which one it was; a new one renames it.
    Status storeDatabase(std::string_view oldName, LDAPDatabaseSettings database);
    void removeDatabase(std::string_view name);

    void check(Checks& checks);
    Status validate() const { return firstFault(*this); }
    std::vector<std::string> describe() const;
};
// clang-format on

}  // namespace ovx
