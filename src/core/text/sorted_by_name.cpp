#include "core/text/sorted_by_name.h"
namespace ovx {

void readValue(const SettingsFileIni& file, std::string_view key, SortedNames& list) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    list.clear();
    for (std::size_t i = 0; i < section->getValueCount(); ++i) list.add(section->getValueAt(i));
}
void writeValue(SettingsFileIni& file, std::string_view key, const SortedNames& list, const WriteOptions&) {
    if (SettingsFileIni* section = file.addSection(key))
        for (const std::string& name : list) section->setValue("-", name);
}

}  // namespace ovx
