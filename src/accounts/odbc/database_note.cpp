#include "accounts/odbc/database_note.h"

#include "core/settings/edited_record.h"
#include "core/settings/settings_store.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {

DatabaseNote::DatabaseNote(std::string_view accountRoot) : path_(std::string(accountRoot) + "usersindatabase.txt") {
    SettingsFileIni file;
    if (!file.load(path_)) return;
    for (std::size_t i = 0; i < file.getSectionCount(); ++i) {
        const SettingsFileIni& section = file.getSectionAt(i);
        const SettingsFileIni* before = section.getSection("before");
        if (before)
            waiting_.push_back({std::string(section.getValue("domain").value_or("")),
                                SettingsStoreIni<User>::read(*before), SettingsStoreIni<User>::read(section)});
    }
}
bool DatabaseNote::save() const {
    SettingsFileIni file;
    for (const auto& [domain, before, user] : waiting_) {
        SettingsFileIni* section = file.addSection("-");
        section->setValue("domain", domain);
        writeFields(*section, user, {});
        writeFields(*section->addSection("before"), before, {});
    }
    return bool(file.save(path_));
}
bool DatabaseNote::Waiting::putInto(User& now) const {
    const User there = now;
    putChange(before, user, now);
    return now != there;
}

bool DatabaseNote::saysUsers() const { return platform::fileExists(path_); }
void DatabaseNote::setUsers(bool hasUsers) const {
    if (saysUsers() == hasUsers) return;
    (void)(hasUsers ? platform::replaceFile(path_, {}).cause() : platform::removeFile(path_).cause());
}

void DatabaseNote::remove(std::string_view domain, std::string_view user) {
    std::erase_if(waiting_,
                  [&](const Waiting& one) { return equalsNoCase(one.domain, domain) && one.user.hasName(user); });
}
bool DatabaseNote::keep(std::string_view domain, const User& before, const User& user) {
    for (Waiting& one : waiting_)
        if (equalsNoCase(one.domain, domain) && one.user.hasName(user.name.str())) {
            one.user = user;
            return save();
        }
    waiting_.push_back({std::string(domain), before, user});
    return save();
}
void DatabaseNote::forget(std::string_view domain, std::string_view user) {
    const std::size_t before = waiting_.size();
    remove(domain, user);
    if (waiting_.size() != before) (void)save();
}

std::string DatabaseNote::bringTo(ODBCAccess& table, bool scramble) {
    std::string failure;
    for (const Waiting& one : std::vector(waiting_)) {
        ODBCUserRow before, row;
        one.before.toOdbcRow(before, scramble);
        one.user.toOdbcRow(row, scramble);
        before.domain = row.domain = one.domain;
        if (std::string error = table.updateUser(before, row); error.empty())
            remove(one.domain, row.user);
        else
            failure = std::move(error);
    }
    (void)save();
    return failure;
}

}  // namespace ovx
