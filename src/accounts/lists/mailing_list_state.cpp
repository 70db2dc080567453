#include "accounts/lists/mailing_list_state.h"

#include <algorithm>

#include "core/time/date_time.h"

namespace ovx {
namespace {
template <class List>
void applyChanges(List& list, const List& was, const List& now) {
    for (const auto& item : now)
        if (!was.contains(List::nameOf(item))) list.put(item);
    for (const auto& item : was)
        if (!now.contains(List::nameOf(item))) list.remove(List::nameOf(item));
}
}  // namespace

MailingListMembers MailingListMembers::withChanges(const MailingListMembers& was, const MailingListMembers& now) const {
    MailingListMembers result = *this;
    applyChanges(result.addresses, was.addresses, now.addresses);
    applyChanges(result.groups, was.groups, now.groups);
    applyChanges(result.domains, was.domains, now.domains);
    return result;
}

void MailingListDay::rollDay() {
    const std::string today = DateTime::now().toText().substr(0, 8);
    if (date == today) return;
    *this = {};
    date = today;
}

void MailingListDay::recordAdd(const IPAddress& ip) {
    if (ip.isZero()) return;
    ++addedCount;
    const auto entry =
        std::find_if(entryIps.begin(), entryIps.end(), [&](const EntryIp& e) { return e.ip.isSameClient(ip); });
    if (entry == entryIps.end())
        entryIps.push_back({ip, 1});
    else
        ++entry->count;
}

void MailingListDay::countTrigger(bool byStranger) {
    ++triggerCount;
    strangersTriggerCount += byStranger;
}

void MailingListDay::readValues(const SettingsFileIni&) {
    strangersTriggerCount = std::min(strangersTriggerCount, triggerCount);
    std::erase_if(entryIps, [](const EntryIp& entry) { return entry.ip.isZero(); });
}

void readValue(const SettingsFileIni& file, std::string_view key, IPAddress& value) {
    if (const auto text = file.getValue(key)) value = IPAddress(*text);
}
void writeValue(SettingsFileIni& file, std::string_view key, const IPAddress& value, const WriteOptions&) {
    file.setValue(key, value.toString());
}

}  // namespace ovx
