#include "records/store/account_filter.h"

#include <algorithm>

#include "core/settings/edited_record.h"
#include "core/text/strings.h"
#include "platform/letters.h"
namespace ovx {
namespace {
constexpr std::size_t longestPattern = EmailAddress::longestAddress;
bool isSenderPattern(std::string_view text) { return isMadeOf(text, "!#$%&-='+^_`{}~.@*"); }
AccountFilter::Decision decide(bool junk, bool intoDir, const std::string& dir) {
    return {!intoDir, junk, intoDir ? dir : std::string()};
}
}  // namespace

void putChange(const AccountCustomFilters& shown, const AccountCustomFilters& made, AccountCustomFilters& now) {
    const auto keepsPlaces = [&](const AccountCustomFilters& list) {
        if (list.size() != shown.size()) return false;
        for (std::size_t i = 0; i < list.size(); ++i)
            if (list[i] != shown[i] && std::ranges::count(shown, list[i]) > 0) return false;
        return true;
    };
    if (!keepsPlaces(made) || !keepsPlaces(now)) return putChange<AccountCustomFilters>(shown, made, now);
    for (std::size_t i = 0; i < now.size(); ++i) putChange(shown[i], made[i], now[i]);
}

std::string AccountCustomFilter::describe() const {
    std::string text = ifSubjectContains ? "If subject contains \"" + subjectContains.str()
                                         : "If from contains \"" + fromAddress.getAddress();
    return text + (useIntoDir ? "\", place in \"" + intoDir.str() + "\" directory." : "\", delete mail.");
}

void AccountFilter::applyGroupLimits(const Group& group) {
    maxBlockListEntries = group.maxBlockListEntries;
    maxCustomFilters = group.maxCustomFilters;
}
void AccountFilter::readValues(const SettingsFileIni&) {
    const SortedNames stored = std::move(blockList);
    blockList.clear();
    for (const std::string& pattern : stored)
        if (isSenderPattern(pattern)) blockList.add(pattern.substr(0, longestPattern + 1));  // to be seen and deleted
}
Status AccountFilter::validate() const {
    if (useFlaggedAsSpam && useFlaggedAsSpamIntoDir && flaggedAsSpamIntoDir.empty())
        return MessageId::invalidSpamOptionDirectory;
    if (useBlockList && useBlockListIntoDir && blockListIntoDir.empty()) return MessageId::invalidBlockListDirectory;
    if (useOnlyIfInAddressBook && useOnlyIfInAddressBookIntoDir && onlyIfInAddressBookIntoDir.empty())
        return MessageId::invalidExclusiveOptionDirectory;
    return {};
}

std::optional<AccountFilter::Decision> AccountFilter::evaluate(const Incoming& mail,
                                                               const AddressBook* addressBook) const {
    const std::string& address = mail.from.getAddress();
    const std::string sender = "\"" + mail.from.getPersonalName() + "\" <" + address + ">";
    for (const AccountCustomFilter& filter : customFilters) {
        const bool matches = filter.ifSubjectContains
                                 ? platform::containsInAnyCase(mail.subject, filter.subjectContains.str())
                                 : platform::containsInAnyCase(sender, filter.fromAddress.getAddress());
        if (matches) return decide(false, filter.useIntoDir, filter.intoDir);
    }
    if (useFlaggedAsSpam && mail.isFlaggedAsSpam) return decide(true, useFlaggedAsSpamIntoDir, flaggedAsSpamIntoDir);
    if (useBlockList && blocks(mail.from)) return decide(true, useBlockListIntoDir, blockListIntoDir);
    if (useOnlyIfInAddressBook && addressBook && (address.empty() || !addressBook->hasEmailAddress(mail.from)))
        return decide(true, useOnlyIfInAddressBookIntoDir, onlyIfInAddressBookIntoDir);
    return {};
}

bool AccountFilter::blocks(const EmailAddress& sender) const {
    return std::any_of(blockList.begin(), blockList.end(), [&](const std::string& pattern) {
        return pattern.size() <= longestPattern && matchWildcard(sender.getAddress(), pattern);
    });
}
Status AccountFilter::canAddBlockListAddress() const {
    return blockList.size() < maxBlockListEntries ? Status() : Status(MessageId::maxBlockAddressesReached);
}
Status AccountFilter::addBlockListAddress(std::string_view pattern) {
    if (!isSenderPattern(pattern) || pattern.size() > longestPattern) return MessageId::invalidEmailAddressFormat;
    if (const Status room = canAddBlockListAddress(); !room) return room;
    blockList.add(std::string(pattern));
    return {};
}

Status AccountFilter::canAddCustomFilter() const {
    return customFilters.size() < maxCustomFilters ? Status() : Status(MessageId::maxCustomFiltersReached);
}
Status AccountFilter::addCustomFilter(const AccountCustomFilter& filter) {
    if (const Status room = canAddCustomFilter(); !room) return room;
    customFilters.push_back(filter);
    return {};
}
void AccountFilter::removeCustomFilter(std::size_t index) {
    customFilters.erase(customFilters.begin() + std::ptrdiff_t(index));
}
std::size_t AccountFilter::moveCustomFilterUp(std::size_t index) { return moveItemUp(customFilters, index); }
std::size_t AccountFilter::moveCustomFilterDown(std::size_t index) { return moveItemDown(customFilters, index); }
std::string AccountFilter::getCustomFilterText(std::size_t index) const {
    return std::to_string(index + 1) + " - " + customFilters[index].describe();
}

}  // namespace ovx
