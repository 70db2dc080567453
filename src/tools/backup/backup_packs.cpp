#include "tools/backup/backup_packs.h"

#include <algorithm>

#include "core/files/folders.h"
#include "core/text/strings.h"
#include "server/mail_server.h"
namespace ovx {
namespace {

using Section = BackupSections;
using Place = ServerPlace;
// clang-format off
constexpr BackupPack packs[] = {
    {Section::config,    "Configuration and Messages", "Configuration and Messages",
     {Place::settings, Place::texts, Place::downloadHistories}},
    {Section::accounts,  registryPackName,             "Accounts",
     {Place::registry, Place::allowLists}, false, true},
    {Section::accounts,  "Mailing List Data",          "Mailing List Data",
     {Place::memberFiles}, true, false, true},
    {Section::logs,      "System Logs",                "System Logs",          {Place::logs}},
    {Section::outMail,   "Outgoing Email Queue",       "Outgoing Email Queue", {Place::outgoingMail}},
    {Section::ldap,      "LDAP Compiled Data",         "LDAP Compiled Data",   {Place::directories}, true},
    {Section::certs,     "SSL Certificates",           "SSL Certificates",     {Place::certificates}},
    {Section::dkim,      "DKIM Keys",                  "DKIM Keys",            {Place::dkimKeys}},
    {Section::templates, "WebMail Templates",          "WebMail Templates",
     {Place::mailPages}, true, false, false, MessageId::invalidTemplateDirectory},
    {Section::bayes,     "Bayesian Filter Database",   "SPAM Filtering Data",  {Place::antiSpamData}},
    {Section::mails,     mailboxPackPrefix,            "Account/User Data",    {}, true},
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

Status withFile(MessageId error, std::string_view file, platform::Cause cause) {
    return {error, (file.empty() ? "" : controlCharactersToBlanks(file) + ": ") + cause.text()};
}

Status lockFolder(LockFileGateway& lock, const std::string& folder) {
    lock.setPath(folder + "sync");
    const platform::Done made = createFolderPath(folder);
    return statusOf(made ? lock.acquire(packLockLimit) : made, MessageId::backupFilesNotExtracted);
}

platform::Done rewrite(const std::string& extracted, std::string_view text) {
    return platform::File(extracted, platform::File::Open::createEmpty).write(text);
}

bool isBackupablePath(std::string_view folder) {
    const std::size_t firstName = folder.find_first_not_of("\\/");
    return firstName == 0 || firstName == 1;
}

}  // namespace ovx
