#include "records/webmail/web_mail_settings.h"

#include <algorithm>

#include "core/catalogue/languages.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {

bool isFolder(const std::string& path) { return !path.empty() && platform::folderExists(platform::findAnyCase(path)); }

bool comesBefore(const WebMailSignupDomain& a, const WebMailSignupDomain& b) {
    if (!equalsNoCase(a.domain, b.domain)) return lessNoCase(a.domain, b.domain);
    if (a.useOnlyVisibleOnDomain != b.useOnlyVisibleOnDomain) return b.useOnlyVisibleOnDomain;
    return lessNoCase(a.onlyVisibleOnDomain, b.onlyVisibleOnDomain);
}

auto placeOfHost(const std::vector<WebMailDomainTemplate>& templates, std::string_view host) {
    return std::lower_bound(templates.begin(), templates.end(), host,
                            [](const auto& entry, std::string_view name) { return lessNoCase(entry.domain, name); });
}

// The entries of a list's section that have all their keys.
template <class Entry>
std::vector<Entry> readCompleteEntries(const SettingsFileIni& file, std::string_view key) {
    std::vector<Entry> entries;
    const SettingsFileIni* list = file.getSection(key);
    for (std::size_t i = 0; list && i < list->getSectionCount(); ++i) {
        const SettingsFileIni& section = list->getSectionAt(i);
        Entry entry;
        bool complete = true;
        Entry::eachField(entry, [&](std::string_view name, auto&) { complete = complete && section.contains(name); });
        readFields(section, entry);
        if (complete) entries.push_back(std::move(entry));
    }
    return entries;
}

}  // namespace

Status WebMailDomainTemplate::validate(MissingFiles missing) const {
    if (!isValidMailDomain(domain)) return MessageId::invalidSignUpDomain;
    if (dir.empty() || (missing == MissingFiles::refused && !isFolder(dir)))
        return MessageId::invalidDomainTemplateDirectory;
    return {};
}

Status WebMailSignupDomain::validate() const {
    if (!isValidMailDomain(domain)) return MessageId::invalidSignUpDomain;
    if (onlyVisibleOnDomain.empty() ? useOnlyVisibleOnDomain : !isValidMailDomain(onlyVisibleOnDomain))
        return MessageId::invalidVisibleToDomain;
    return {};
}

void setItems(std::vector<WebMailDomainTemplate>& list, std::vector<WebMailDomainTemplate> items) {
    list = std::move(items);
    std::ranges::stable_sort(list, lessNoCase, &WebMailDomainTemplate::domain);
}
void setItems(std::vector<WebMailSignupDomain>& list, std::vector<WebMailSignupDomain> items) {
    list = std::move(items);
    std::ranges::stable_sort(list, comesBefore);
}

void WebMailSettings::readValues(const SettingsFileIni& file) {
    defaultTemplateDir = normalizeFolderPath(defaultTemplateDir);
    setDefaultLanguage(std::string(defaultLanguage));

    domainTemplates.clear();
    for (auto& entry : readCompleteEntries<WebMailDomainTemplate>(file, "domaintemplates")) {
        // A folder that cannot be looked at just now is not gone: the next save must not forget it.
        if (!platform::folderIsAbsent(platform::findAnyCase(entry.dir)))
            (void)storeDomainTemplate(std::move(entry), MissingFiles::accepted);
    }
    signupDomains.clear();
    for (auto& entry : readCompleteEntries<WebMailSignupDomain>(file, "signupdomains"))
        (void)storeSignupDomain(std::move(entry));
}

void WebMailSettings::check(Checks& checks) {
    ServiceSettingsListening::check(checks);
    if (!enabled) return;
    checks.orUsual(maxSessions, maxSessions > 0, MessageId::maxSessionsIsZero);
    checks.orUsual(idleSessionTimeoutMins, idleSessionTimeoutMins > 0, MessageId::idleSessionTimeoutIsZero);
    checks.orUsual(maxMailsPerPage, maxMailsPerPage > 0, MessageId::mailsPerPageTooLow);
    checks.orOff(useArchiveButton, archiveButtonToDir, !archiveButtonToDir.empty(), MessageId::invalidArchiveDirectory);
    checks.orOff(useJunkButton, junkButtonToDir, !junkButtonToDir.empty(), MessageId::invalidJunkDirectory);
    // A folder that cannot be looked at just now may be there again soon.
    const bool isGone =
        defaultTemplateDir.empty() || platform::folderIsAbsent(platform::findAnyCase(defaultTemplateDir));
    checks.orUsual(defaultTemplateDir, !isGone, MessageId::invalidDefaultTemplateDirectory);
    checks.orAsItIs(defaultTemplateDir, isGone || isFolder(defaultTemplateDir),
                    MessageId::invalidDefaultTemplateDirectory);
    for (const WebMailDomainTemplate& entry : domainTemplates) checks.orAsItIs(domainTemplates, entry.validate());
    if (enableAutoSignups) checkSignups(checks);
}

void WebMailSettings::checkSignups(Checks& checks) {
    checks.orOff(useSendNoticeMail, signupNoticeAddresses, signupNoticeAddresses.isValid(),
                 MessageId::invalidNoticeAddress);
    checks.orOff(enableAutoSignups, placeInGroup, !placeInGroup.empty(), MessageId::invalidPlaceInGroup);
    checks.orOff(useCloneUser, cloneUser, cloneUser.isValid(), MessageId::invalidCloneUser);
    checks.orUsual(maxSignupsPerDay, maxSignupsPerDay > 0, MessageId::maxSignUpsIsZero);
    checks.orUsual(maxSignupsPerDayPerIP, maxSignupsPerDayPerIP > 0, MessageId::maxSignUpsPerIPIsZero);
    checks.orOff(useRequiredSignupFields, requiredSignupFields, !requiredSignupFields.empty(),
                 MessageId::invalidSignUpOptions);
    checks.orOff(enableAutoSignups, signupDomains, !signupDomains.empty(), MessageId::noSignUpDomain);
    for (const WebMailSignupDomain& entry : signupDomains) checks.orAsItIs(signupDomains, entry.validate());
}

std::vector<std::string> WebMailSettings::describe() const {
    std::vector<std::string> lines = ServiceSettingsListening::describe();
    lines.push_back("Maximum Sessions: " + uintToString(maxSessions));
    lines.push_back("Default Template Directory: \"" + defaultTemplateDir + "\"");
    lines.push_back("Domain Specific Template Count: " + uintToString(domainTemplates.size()));
    lines.push_back(enableAutoSignups ? "Automatic Sign-ups: Enabled" : "Automatic Sign-ups: Disabled");
    if (enableAutoSignups) {
        lines.push_back("Place Sign-ups in Group: " + placeInGroup);
        lines.push_back("Sign-up Domain Count: " + uintToString(signupDomains.size()));
    }
    return lines;
}

void WebMailSettings::setDefaultTemplateDir(std::string_view path) {
    defaultTemplateDir = path.ends_with('/') ? std::string(path) : ensureTrailingBackslash(path);
}

void WebMailSettings::setDefaultLanguage(std::string_view code) {
    defaultLanguage = code.empty() ? "en" : normalizeLanguageCode(code);
}

Result<bool> WebMailSettings::storeDomainTemplate(WebMailDomainTemplate entry, MissingFiles missing) {
    if (Status status = entry.validate(missing); !status) return status;
    removeDomainTemplate(entry.domain);
    if (domainTemplates.size() >= mostDomainTemplates) return false;
    entry.dir = normalizeFolderPath(entry.dir);
    const auto place = placeOfHost(domainTemplates, entry.domain);
    domainTemplates.insert(place, std::move(entry));
    return true;
}

Result<bool> WebMailSettings::storeSignupDomain(WebMailSignupDomain entry) {
    if (Status status = entry.validate(); !status) return status;
    removeSignupDomain(entry);
    if (signupDomains.size() >= mostSignupDomains) return false;
    const auto place = std::lower_bound(signupDomains.begin(), signupDomains.end(), entry, comesBefore);
    signupDomains.insert(place, std::move(entry));
    return true;
}

void WebMailSettings::removeDomainTemplate(std::string_view domain) {
    const auto place = placeOfHost(domainTemplates, domain);
    if (place != domainTemplates.end() && equalsNoCase(place->domain, domain)) domainTemplates.erase(place);
}

void WebMailSettings::removeSignupDomain(const WebMailSignupDomain& entry) {
    const auto place = std::lower_bound(signupDomains.begin(), signupDomains.end(), entry, comesBefore);
    if (place != signupDomains.end() && !comesBefore(entry, *place)) signupDomains.erase(place);
}

const std::string& WebMailSettings::getTemplateDirForHost(std::string_view host) const {
    const auto place = placeOfHost(domainTemplates, host);
    return place != domainTemplates.end() && equalsNoCase(place->domain, host) ? place->dir : defaultTemplateDir;
}

std::vector<std::string> WebMailSettings::getVisibleSignupDomains(std::string_view host) const {
    std::vector<std::string> domains;
    for (const WebMailSignupDomain& entry : signupDomains) {
        const bool visible = !entry.useOnlyVisibleOnDomain || equalsNoCase(entry.onlyVisibleOnDomain, host);
        if (visible && !listContainsNoCase(domains, entry.domain)) domains.push_back(entry.domain);
    }
    return domains;
}

}  // namespace ovx
