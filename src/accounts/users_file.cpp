#include "accounts/users_file.h"

#include "accounts/registry/registry_files.h"
#include "core/files/folders.h"
#include "core/files/lock_file.h"
#include "core/settings/settings_store.h"
#include "records/accounts/user.h"
#include "records/server/mail_server_settings.h"
namespace ovx {
namespace {
template <class Work>
Status withUsersFile(std::string_view root, Work&& work) {
    if (root.empty()) return MessageId::accountDirectoryAccessFailed;
    const std::string folder = FolderPath(root).str();
    LockFileGateway lock;
    const platform::Done made = createFolderPath(folder);
    if (const auto held = made ? lockRegistryFiles(lock, folder) : made; !held)
        return statusOf(held, MessageId::accountsDirectoryAccessFailed);
    return work(folder + std::string(textsOf(RecordKind::users).file));
}
}  // namespace

Status readUsersFile(std::string_view root, SettingsFileIni& tree) {
    return withUsersFile(root, [&](const std::string& path) -> Status {
        FileStamp stamp;
        stamp.loadIfChanged(path, tree);
        return statusOf(stamp.whyUnreadable(), MessageId::usersNotLoaded);
    });
}
Status writeUsersFile(std::string_view root, const SettingsFileIni& tree) {
    return withUsersFile(
        root, [&](const std::string& path) -> Status { return statusOf(tree.save(path), MessageId::usersNotSaved); });
}

ODBCUserRow toUserRow(const SettingsFileIni& section, bool scramble) {
    ODBCUserRow row;
    SettingsStoreIni<User>::read(section).toOdbcRow(row, scramble);
    row.domain = section.getValue("domain").value_or("");
    return row;
}
void putUserRow(SettingsFileIni& section, const ODBCUserRow& row, bool scramble) {
    section.clear();
    section.setValue("domain", row.domain);
    writeFields(section, User::fromOdbcRow(row), {scramble});
}

}  // namespace ovx
