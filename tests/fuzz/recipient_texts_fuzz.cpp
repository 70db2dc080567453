// Whatever is typed as recipients gives valid addresses, each once.
#include <cstdint>
#include <cstdlib>
#include <set>

#include "webmail/compose/recipient_texts.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    // The contact's name contains a comma, which also separates recipients, and the group refers
    // to its member by that name.
    static const AddressBook book = [] {
        AddressBook made;
        AddressBookEntry contact;
        contact.commonName = "Smith, John";
        contact.setEmailAddress(EmailAddress("john@example.org"));
        AddressBookGroup team;
        team.commonName = "Team";
        team.members.add("Smith, John");
        if (!made.addEntry(contact) || !made.addGroup(team)) std::abort();
        return made;
    }();
    std::set<std::string> seen;
    for (const EmailAddress& address : splitRecipients({reinterpret_cast<const char*>(data), size}, book))
        if (!address.isValid() || !seen.insert(toLowerCase(address.getAddress())).second) std::abort();
    return 0;
}
