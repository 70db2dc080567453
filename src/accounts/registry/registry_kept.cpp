#include "accounts/registry/registry.h"

// Sections that the registry could not take over and only carries along.
namespace ovx {
namespace {
SettingsFileIni parsed(const std::string& text) {
    SettingsFileIni section;
    section.parse(text);
    return section;
}
bool aliasLeadsTo(const SettingsFileIni& section, std::string_view user, std::string_view domain) {
    return equalsNoCase(section.getValue("foruser").value_or(""), user) &&
           equalsNoCase(section.getValue("fordomain").value_or(""), domain);
}
// Removes the sections that `matches` says, from a list of few.
template <class Matches>
void removeSections(NamedList<KeptSections>& list, Matches&& matches) {
    const NamedList<KeptSections> former = list;
    for (const KeptSections& entry : former) {
        KeptSections rest = entry;
        std::erase_if(rest.texts, [&](const std::string& text) { return matches(entry, parsed(text)); });
        if (rest.texts.empty())
            list.remove(entry.key());
        else if (rest.texts.size() < entry.texts.size())
            list.put(std::move(rest));
    }
}
}  // namespace

void Registry::keepSection(RecordKind kind, const RecordKey& key, const SettingsFileIni& section,
                           bool standsForRecord) {
    KeptSections entry{.domain = std::string(key.domain), .name = std::string(key.name), .texts = {}};
    auto& list = kept_[std::size_t(kind)];
    if (const KeptSections* former = list.find(key)) entry = *former;
    entry.texts.push_back(section.text());
    entry.standForRecord |= standsForRecord;
    list.put(std::move(entry));
}

void Registry::forgetKeptOfDomain(std::string_view domain) {
    forgetKept(RecordKind::domains, domain);
    for (const RecordKind kind : {RecordKind::users, RecordKind::mailingLists})
        removeSections(kept_[std::size_t(kind)], [&](const KeptSections& entry, const SettingsFileIni&) {
            return equalsNoCase(entry.domain, domain);
        });
    removeSections(kept_[std::size_t(RecordKind::aliases)], [&](const KeptSections& entry,
                                                                const SettingsFileIni& section) {
        return equalsNoCase(entry.domain, domain) || equalsNoCase(section.getValue("fordomain").value_or(""), domain);
    });
}
void Registry::forgetKeptAliasesOf(std::string_view user, std::string_view domain) {
    removeSections(kept_[std::size_t(RecordKind::aliases)], [&](const KeptSections&, const SettingsFileIni& section) {
        return aliasLeadsTo(section, user, domain);
    });
}

void Registry::moveKeptToDomain(std::string_view oldDomain, std::string_view newDomain) {
    for (const RecordKind kind : {RecordKind::users, RecordKind::mailingLists, RecordKind::aliases}) {
        const std::string_view key = kind == RecordKind::aliases ? "fordomain" : "domain";
        auto& list = kept_[std::size_t(kind)];
        const NamedList<KeptSections> former = list;
        for (const KeptSections& entry : former) {
            KeptSections moved = entry;
            const bool isInIt = equalsNoCase(entry.domain, oldDomain);
            if (isInIt) moved.domain = newDomain;
            for (std::string& text : moved.texts) {
                SettingsFileIni section = parsed(text);
                const bool namesIt = equalsNoCase(section.getValue(key).value_or(""), oldDomain);
                if (namesIt) section.replaceValue(key, newDomain);
                if (isInIt && kind == RecordKind::aliases)
                    section.replaceValue("address", joinAddress(entry.name, newDomain));
                if (isInIt || namesIt) text = section.text();
            }
            if (moved == entry) continue;
            list.remove(entry.key());
            list.put(std::move(moved));
        }
    }
}

}  // namespace ovx
