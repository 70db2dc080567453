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

bool Domain::namesRecipients() const {
    switch (mode) {
        case DomainMode::standard: return true;
        case DomainMode::alias:
            return useConvertDomain ? isValidMailDomain(convertDomain.str()) : convertAddress.isValid();
        case DomainMode::backup: return !useBackupAllowUsers || !backupAllowUsersFile.empty();
    }
    return true;
}

void Domain::check(Checks& checks) {
    checks.orLeftOut(name, isValidMailDomain(name.str()), MessageId::invalidDomainName);
    checks.orAsItIs(dirs, !isStandard() || !dirs.empty(), MessageId::noDomainDirectory);
    if (!enabled) return;
    switch (mode) {
        case DomainMode::standard:
            checks.orOff(useCatchAllUser, catchAllUser, !catchAllUser.empty(), MessageId::invalidCatchAllUser);
            checks.orOff(useDomainAdmins, domainAdmins, !domainAdmins.empty(), MessageId::invalidDomainAdminUser);
            checks.orOff(useMultiDomainAdmin, multiDomainAdmin, !multiDomainAdmin.empty(),
                         MessageId::invalidMultiDomainAdminList);
            if (useDomainAdmins)
                checks.orOff(useDomainAdminPutInGroup, domainAdminPutInGroup, !domainAdminPutInGroup.empty(),
                             MessageId::invalidDomainAdminGroup);
            break;
        // Without them nobody knows whom there is in the domain, and its mail waits.
        case DomainMode::alias:
            if (useConvertDomain)
                checks.orAsItIs(convertDomain, namesRecipients(), MessageId::invalidConversionDomain);
            else
                checks.orAsItIs(convertAddress, namesRecipients(), MessageId::invalidConversionAddress);
            break;
        case DomainMode::backup:
            checks.orAsItIs(backupAllowUsersFile, namesRecipients(), MessageId::invalidBackupUserListFile);
            break;
    }
}

}  // namespace ovx
