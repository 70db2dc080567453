#include "tools/backup/backup_packs.h"

#include <algorithm>

#include "accounts/registry/registry.h"
#include "core/files/paths.h"
#include "platform/files.h"
#include "records/ldap/ldap_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "server/mail_server.h"
#include "tools/server_files.h"
namespace ovx {
namespace {

BackupPlace below(MailServer& server, std::string_view folder) {
    return {server.getBaseFolder() + std::string(folder)};
}
BackupPlace singleFile(std::string_view path, std::string item = {}) {
    return {platform::findAnyCase(path), BackupPlace::file, std::move(item), true};
}

BackupPlaces configuration(MailServer& server) {
    return {below(server, ""),
            below(server, "messages\\"),
            {.path = server.getBaseFolder() + "pop3retr\\", .reach = BackupPlace::tree, .mayBeAbsent = true}};
}
BackupPlaces registryFiles(MailServer& server) {
    return {{.path = server.getSettings<MailServerSettings>()->accountPath.str(), .mayBeAbsent = true}};
}
BackupPlaces allowLists(MailServer& server) {
    BackupPlaces places;
    const auto registry = server.getAccounts().getRegistry();
    for (const RegistryDomain& domain : registry->domains)
        if (domain->mode == DomainMode::backup && !domain->backupAllowUsersFile.empty())
            places.push_back(singleFile(domain->backupAllowUsersFile));
    return places;
}
BackupPlaces mailingLists(MailServer& server) {
    BackupPlaces places;
    const auto registry = server.getAccounts().getRegistry();
    for (const RegistryDomain& domain : registry->domains)
        for (const MailingListSettings& list : domain.mailingLists)
            places.push_back(singleFile(list.file.str(), joinAddress(list.name.str(), domain->name.str())));
    return places;
}
BackupPlaces directories(MailServer& server) {
    BackupPlaces places;
    const auto settings = server.getSettings<LDAPSettings>();
    for (const LDAPDatabaseSettings& database : settings->databases) places.push_back(singleFile(database.filePath));
    return places;
}
BackupPlaces templates(MailServer& server) {
    BackupPlaces places;
    const auto add = [&](const std::string& folder) {
        if (std::ranges::none_of(places, [&](const BackupPlace& taken) { return equalsNoCase(taken.item, folder); }))
            places.push_back({ensureTrailingBackslash(platform::findAnyCase(folder)), BackupPlace::tree, folder});
    };
    const auto settings = server.getSettings<WebMailSettings>();
    add(settings->defaultTemplateDir);
    for (const WebMailDomainTemplate& entry : settings->domainTemplates) add(entry.dir);
    return places;
}
BackupPlaces logs(MailServer& server) { return {below(server, "logs\\")}; }
BackupPlaces queue(MailServer& server) { return {below(server, "outmail\\")}; }
BackupPlaces certificates(MailServer&) { return {{"config\\certs\\"}}; }
BackupPlaces dkimKeys(MailServer&) { return {{"config\\dkim\\"}}; }
BackupPlaces antiSpamData(MailServer&) { return {{"config\\spam\\"}}; }

using Section = BackupSections;
// clang-format off
constexpr BackupPack packs[] = {
    {Section::config,    "Configuration and Messages", "Configuration and Messages", configuration},
    {Section::accounts,  registryPackName,             "Accounts",                   registryFiles},
    {Section::accounts,  registryPackName,             "Accounts",                   allowLists,   true, true},
    {Section::accounts,  "Mailing List Data",          "Mailing List Data",          mailingLists, true},
    {Section::logs,      "System Logs",                "System Logs",                logs},
    {Section::outMail,   "Outgoing Email Queue",       "Outgoing Email Queue",       queue},
    {Section::ldap,      "LDAP Compiled Data",         "LDAP Compiled Data",         directories,  true},
    {Section::certs,     "SSL Certificates",           "SSL Certificates",           certificates},
    {Section::dkim,      "DKIM Keys",                  "DKIM Keys",                  dkimKeys},
    {Section::templates, "WebMail Templates",          "WebMail Templates",          templates,    true},
    {Section::bayes,     "Bayesian Filter Database",   "SPAM Filtering Data",        antiSpamData},
    {Section::mails,     mailboxPackPrefix,            "Account/User Data",          nullptr,      true},
};
// clang-format on

}  // namespace

std::span<const BackupPack> backupPacks() { return packs; }

const BackupPack* findBackupPack(std::string_view title) {
    const auto found =
        std::ranges::find(packs, title.starts_with(mailboxPackPrefix) ? mailboxPackPrefix : title, &BackupPack::name);
    return found == std::end(packs) ? nullptr : found;
}

std::string findSpool(MailServer& server) { return realPathOf(server.getBaseFolder() + "accepted") + "\\"; }

bool isBackupablePath(std::string_view folder) {
    const std::size_t firstName = folder.find_first_not_of("\\/");
    return firstName == 0 || firstName == 1;
}

}  // namespace ovx
