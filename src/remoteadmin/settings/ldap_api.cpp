#include <algorithm>

#include "accounts/server_places.h"
#include "core/settings/password_mask.h"
#include "records/ldap/ldap_settings.h"
#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey ldapErrors[] = {
    {MessageId::invalidLdapPort,               "errorLdapPort"},
    {MessageId::ldapMaxConnectionsIsZero,      "errorLdapMaxConnections"},
    {MessageId::invalidLdapTimeout,            "errorLdapTimeout"},
    {MessageId::invalidLdapBindIP,             "errorLdapNoBindIPs"},
    {MessageId::invalidLdapSSLPort,            "errorLdapSSLPort"},
    {MessageId::invalidLdapSSLCertificate,     "errorLdapSSLCert"},
    {MessageId::illegalCharactersInLdapBindIP, "errorLdapBadBindIPs"},
    {MessageId::invalidDatabaseName,           "errorLdapDatabaseInvalidName"},
    {MessageId::invalidDatabaseFile,           "errorLdapDatabaseInvalidFilePath"},
    {MessageId::noLdapDirectory,               "errorLdapInvalidFilePath"},
    {MessageId::invalidDefaultDatabase,        "errorLdapDefaultNotExist"},
    {MessageId::databaseAlreadyExists,         "errorLdapDatabaseAlreadyExists"},
    {MessageId::autoCompileIntervalIsZero,     "errorLdapAutoCompileIntervalTooSmall"},
};
// clang-format on

void databaseFields(Fields& field, LDAPDatabaseSettings& d) {
    field("enabled", d.enabled);
    field("name", d.name);
    field("usePassword", d.usePass);
    field.shown("password", [&] { return d.usePass ? maskPassword(d.pass.text) : ""; });
    field.posted("password", [&](const PostedValue& password) { d.pass.text = d.usePass ? password.text() : ""; });
    field("outputFilePath", d.filePath);
    field.texts("domains", d.domains);
    field.texts("groups", d.groups);
    field.texts("sharedAddressBooks", d.sharedAddressBooks);
}

// Gives it the password that its mask stands for, and keeps it from being compiled over what is not its own.
Status completeDatabase(LDAPDatabaseSettings& database, const std::vector<LDAPDatabaseSettings>& stored,
                        const std::function<bool(std::string_view)>& isServerFile) {
    if (const Status valid = database.validate(); !valid) return valid;
    const auto withItsFile = std::ranges::find(stored, platform::nativePath(database.filePath),
                                               [](const auto& one) { return platform::nativePath(one.filePath); });
    if (withItsFile == stored.end() && isServerFile(database.filePath)) return MessageId::invalidDatabaseFile;
    if (database.pass.text != passwordMask) return {};

    auto former = std::ranges::find_if(stored, [&](const auto& one) { return equalsNoCase(one.name, database.name); });
    if (former == stored.end()) former = withItsFile;  // it was renamed
    if (former == stored.end()) return MessageId::databaseDoesNotExist;
    database.pass = former->pass;
    return {};
}

auto ldapTable(RAApi& api) {
    return [&api](Fields& field, LDAPSettings& s) {
        ldapFields(field, s, [&](std::string_view path) {
            return api.accounts().getServerPlaces().include(path, ServerPlace::directories);
        });
    };
}

}  // namespace

// clang-format off
void ldapFields(Fields& field, LDAPSettings& s, const std::function<bool(std::string_view)>& isServerFile) {
    listeningFields(field, s);
    field.text("databasesPath",      s.databasesPath, [&](const std::string& path) { s.setDatabasesPath(path); });
    field("useDefault",              s.useDefault);
    field("defaultDatabase",         s.defaultDatabase);
    field("useAutoCompile",          s.useAutoCompile);
    field("autoCompileIntervalMins", s.autoCompileIntervalMins);
    field.records("databases", s.databases, databaseFields, [&](const JsonValue& element, const auto& stored) {
        auto database = recordFromJson<LDAPDatabaseSettings>(element, databaseFields);
        const Status complete = completeDatabase(database, stored, isServerFile);
        return complete ? s.addDatabase(database) : complete;
    });
}
// clang-format on

BaseVM getLDAP(RAApi& api) {
    BaseVM reply = showSettings<LDAPSettings>(api, ldapTable(api));
    reply.data["domains"] = jsonList(api.accounts().getDomainNames());
    reply.data["groups"] = jsonList(api.accounts().getGroupNames());
    reply.data["sharedAddressBooks"] = jsonList(api.accounts().getSharedAddressBookNames());
    return reply;
}
BaseVM postLDAP(RAApi& api) {
    return answerSave(api, "Update LDAP Settings", updateFromForm<LDAPSettings>(api, ldapTable(api)), ldapErrors);
}

}  // namespace ovx
