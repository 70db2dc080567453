#include "message/recipient.h"
namespace ovx {

// A list is a section with a value for each name: a name may hold any character.
void readValue(const SettingsFileIni& file, std::string_view key, NameList& value) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    value.clear();
    for (std::size_t i = 0; i < section->getValueCount(); ++i) value.add(section->getValueAt(i));
}
void writeValue(SettingsFileIni& file, std::string_view key, const NameList& value, const WriteOptions&) {
    if (value.empty()) return;
    if (SettingsFileIni* section = file.addSection(key))
        for (const std::string& name : value.items()) section->setValue("-", name);
}

void loadRecipient(const SettingsFileIni& section, Recipient& recipient) {
    readValue(section, "sentonby", recipient.sentOnBy);
    recipient.broughtBy = section.getValue("broughtby").value_or("");
    recipient.customer = section.getValue("customer").value_or("");
    recipient.concernsSender = section.getBool("isnamed").value_or(true);
    recipient.isMember = section.getBool("ismember").value_or(false);
    recipient.isWarned = section.getBool("iswarned").value_or(false);
    recipient.hasRoom = section.getBool("hasroom").value_or(false);
    recipient.isBackedUp = section.getBool("isbackedup").value_or(false);
    recipient.isLastReader = section.getBool("islastreader").value_or(false);
}
void saveRecipient(SettingsFileIni& section, const Recipient& recipient) {
    writeValue(section, "sentonby", recipient.sentOnBy, {});
    if (!recipient.broughtBy.empty()) section.setValue("broughtby", recipient.broughtBy);
    if (!recipient.customer.empty()) section.setValue("customer", recipient.customer);
    if (!recipient.concernsSender) section.setBool("isnamed", false);
    if (recipient.isMember) section.setBool("ismember", true);
    if (recipient.isWarned) section.setBool("iswarned", true);
    if (recipient.hasRoom) section.setBool("hasroom", true);
    if (recipient.isBackedUp) section.setBool("isbackedup", true);
    if (recipient.isLastReader) section.setBool("islastreader", true);
}

void readValue(const SettingsFileIni& file, std::string_view key, std::vector<Recipient>& list) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    list.clear();
    for (std::size_t i = 0; i < section->getSectionCount(); ++i) {
        Recipient& recipient = list.emplace_back();
        recipient.load(section->getSectionAt(i));
        loadRecipient(section->getSectionAt(i), recipient);
    }
}
void writeValue(SettingsFileIni& file, std::string_view key, const std::vector<Recipient>& list, const WriteOptions&) {
    if (SettingsFileIni* section = file.addSection(key))
        for (const Recipient& recipient : list) {
            SettingsFileIni& entry = *section->addSection("-");
            recipient.save(entry);
            saveRecipient(entry, recipient);
        }
}

}  // namespace ovx
