#include "records/accounts/domain.h"

#include "core/files/paths.h"
#include "platform/random.h"

namespace ovx {

void readValue(const SettingsFileIni& file, std::string_view key, DomainMode& value) {
    unsigned stored = unsigned(value);
    readValue(file, key, stored);
    value = stored <= unsigned(DomainMode::backup) ? DomainMode(stored) : DomainMode::standard;
}
void writeValue(SettingsFileIni& file, std::string_view key, const DomainMode& value, const WriteOptions& options) {
    writeValue(file, key, unsigned(value), options);
}

void Domain::setDirs(const ExtensionList& folders) {
    ExtensionList normal;
    for (const std::string& folder : folders.items()) normal.add(normalizeFolderPath(folder));
    dirs = std::move(normal);
}

std::string Domain::getRandomDir() const {
    if (dirs.empty()) return {};
    return dirs.getItem(platform::randomBelow(std::uint32_t(dirs.getItemCount())));
}

Status Domain::validate() const {
    if (!isValidMailDomain(name.str())) return MessageId::invalidDomainName;
    if (isStandard() && dirs.empty()) return MessageId::noDomainDirectory;
    if (!enabled) return {};
    switch (mode) {
        case DomainMode::standard:
            if (useCatchAllUser && catchAllUser.empty()) return MessageId::invalidCatchAllUser;
            if (useDomainAdmins && domainAdmins.empty()) return MessageId::invalidDomainAdminUser;
            if (useMultiDomainAdmin && multiDomainAdmin.empty()) return MessageId::invalidMultiDomainAdminList;
            if (useDomainAdmins && useDomainAdminPutInGroup && domainAdminPutInGroup.empty())
                return MessageId::invalidDomainAdminGroup;
            break;
        case DomainMode::alias:
            if (useConvertDomain && !isValidMailDomain(convertDomain.str())) return MessageId::invalidConversionDomain;
            if (!useConvertDomain && !convertAddress.isValid()) return MessageId::invalidConversionAddress;
            break;
        case DomainMode::backup:
            if (useBackupAllowUsers && backupAllowUsersFile.empty()) return MessageId::invalidBackupUserListFile;
            break;
    }
    return {};
}

}  // namespace ovx
