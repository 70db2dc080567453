#include "accounts/registry/former_addresses.h"

#include <set>

#include "core/files/file_access.h"
namespace ovx {
namespace {
using Lines = std::set<std::string, LessNoCase>;

std::string pathIn(const Registry& registry) { return registry.accountRoot + std::string(formerAddressesFile); }

platform::Outcome<Lines> readLines(const Registry& registry) {
    const auto text = platform::readFile(pathIn(registry));
    if (!text && !text.isAbsent()) return text.cause();
    const auto lines = splitString(stripCarriageReturns(text.value_or("")), '\n');
    return Lines(lines.begin(), lines.end());
}

// Of the records that are in a list before a change and not after it.
template <class Record, class Take>
void eachGone(const NamedList<Record>& before, const NamedList<Record>& after, const Take& take) {
    NamedList<Record>::eachDifference(before, after, [&](const Record* was, const Record* is) {
        if (was && !is) take(*was);
    });
}
}  // namespace

platform::Done noteFormerAddresses(const Registry& before, const Registry& after) {
    std::vector<std::string> gone;
    const auto take = [&](std::string_view name, std::string_view domain) {
        if (after.isNameFree(name, domain)) gone.push_back(joinAddress(name, domain));
    };
    NamedList<RegistryDomain>::eachDifference(
        before.domains, after.domains, [&](const RegistryDomain* was, const RegistryDomain* is) {
            static const RegistryDomain none;
            if (!was) return;
            const auto takeRecord = [&](const auto& record) { take(record.name.str(), (*was)->name.str()); };
            eachGone(was->users, (is ? is : &none)->users, takeRecord);
            eachGone(was->mailingLists, (is ? is : &none)->mailingLists, takeRecord);
        });
    eachGone(before.aliases.all(), after.aliases.all(), [&](const Alias& one) { take(one.localPart, one.domain); });
    if (gone.empty()) return {};

    const auto known = readLines(after);
    FileAccessTxt file;
    if (const auto opened = file.open(pathIn(after), FileOpen::append); !opened) return opened;
    for (const std::string& address : gone)
        if (!(known && known->contains(address))) (void)file.writeLine(address);
    return file.flush(true) ? platform::Done() : platform::Done(file.cause());
}

platform::Outcome<bool> isFormerAddress(const Registry& registry, const EmailAddress& address) {
    const auto known = readLines(registry);
    if (!known) return known.cause();
    return known->contains(address.getAddress());
}

}  // namespace ovx
