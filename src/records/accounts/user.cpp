#include "records/accounts/user.h"

#include "address/address_rules.h"
#include "core/crypto/digests.h"
#include "core/files/paths.h"
#include "core/text/strings.h"

namespace ovx {
namespace {
// A name that begins or ends with a blank is not the same on every disk.
bool isValidAccountFolder(std::string_view dir) {
    if (dir.empty() || dir == "\\") return false;
    for (const std::string_view trap : {"\\ ", "/ ", " \\", " /"})
        if (containsText(dir, trap)) return false;
    return true;
}
}  // namespace

void readValue(const SettingsFileIni& file, std::string_view key, UserPassword& value) {
    if (const auto text = file.getValue(key)) value = decodePassword(*text);
}
void writeValue(SettingsFileIni& file, std::string_view key, const UserPassword& value, const WriteOptions& options) {
    file.setValue(key, storedPassword(value.str(), options.encryptPasswords));
}

void User::setDir(std::string_view folder) { dir = normalizeFolderPath(truncateString(folder, 255)); }

bool User::checkPassword(std::string_view text) const {
    return !password.empty() && equalSecrets(password.str(), text);
}

Status User::setPassword(const std::string& text) {
    password = text;
    return password.str() == text ? Status() : Status(MessageId::invalidPassword);
}

void User::check(Checks& checks, const User* before) {
    const auto isAsItWas = [&](auto User::*field) { return before && this->*field == before->*field; };
    const bool isName = isValidLocalPart(name.str()) && !containsText(name.str(), "..");
    checks.orLeftOut(name, isAsItWas(&User::name) || isName, MessageId::invalidUserName);
    checks.orAsItIs(password, isAsItWas(&User::password) || isPasswordText(password.str()), MessageId::invalidPassword);
    checks.orAsItIs(dir, isAsItWas(&User::dir) || isValidAccountFolder(dir), MessageId::invalidAccountDirectory);
}

void User::tidyStored() {
    std::string local = name;
    if (replaceChar(local, '@', '-') > 0) name = local;
    dir = normalizeFolderPath(dir);
    if (dir == "\\") dir.clear();  // nobody's mailbox is the whole disk
}

User User::fromOdbcRow(const ODBCUserRow& row) {
    User user;
    user.enabled = row.enabled;
    user.name = row.user;
    user.password = decodePassword(row.password);
    user.group = row.group;
    user.dir = row.directory;
    user.tidyStored();
    return user;
}

void User::toOdbcRow(ODBCUserRow& row, bool scramble) const {
    row.enabled = enabled;
    row.user = name;
    row.password = storedPassword(password.str(), scramble);
    row.group = group;
    row.directory = dir;
}

}  // namespace ovx
