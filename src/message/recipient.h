#pragma once
#include <string_view>
#include <utility>
#include <vector>

#include "address/email_address.h"
#include "core/settings/settings_fields.h"
#include "core/text/extension_list.h"
namespace ovx {

// Names in the order added, none empty, each once whatever its letter case.
class NameList : public ExtensionList {
public:
    void add(std::string_view name) { addFromText(name, '\0'); }  // whole, whatever is in it
    void addAll(const NameList& others) {
        for (const std::string& name : others.items()) add(name);
    }
};
void readValue(const SettingsFileIni& file, std::string_view key, NameList& value);
void writeValue(SettingsFileIni& file, std::string_view key, const NameList& value, const WriteOptions&);

// Somebody whom a message is for, with what holds for him alone. It goes with him into every copy and every file, since
// it says what becomes of the message when he cannot have it.
struct Recipient : EmailAddress {
    using EmailAddress::EmailAddress;
    Recipient(EmailAddress address) : EmailAddress(std::move(address)) {}

    NameList sentOnBy;  // accounts that sent it on to him and kept no copy: it is theirs if he does not take it
    std::string broughtBy = {};  // who redirects to him, and whose places he takes; empty if the sender names him, too
    std::string customer = {};   // whose account that is, as the queue for other servers counts it
    bool concernsSender = true;  // the sender hears of it if he does not take it; else somebody here has a copy
    bool isMember = false;       // of a mailing list: once one member has the message, it goes back to nobody
    bool hasRoom = false;        // in his mailbox: it was promised when the message was accepted
    bool isBackedUp = false;     // this server took it for the first one of his domain
    bool isLastReader = false;   // the administrator, with a mail that nobody else got

    bool isWarned = false;  // a mailing list's owners, that it takes no more today and this waits

    bool operator==(const Recipient&) const = default;
    // Somebody names him once more. All who have named him hear of it if he does not take it: the sender, and each
    // account that kept no copy. Whom the sender has named takes the sender's places, whoever redirects to him.
    void join(const Recipient& same) {
        sentOnBy.addAll(same.sentOnBy);
        if (same.broughtBy.empty()) broughtBy.clear();
        concernsSender |= same.concernsSender;
        hasRoom |= same.hasRoom;
    }
    void forgetOwners(const NameList& owners) {  // they have it back
        for (const std::string& owner : owners.items()) sentOnBy.remove(owner);
    }
};
// With the keys of an address; what is usual has none.
void loadRecipient(const SettingsFileIni& section, Recipient& recipient);
void saveRecipient(SettingsFileIni& section, const Recipient& recipient);
void readValue(const SettingsFileIni& file, std::string_view key, std::vector<Recipient>& list);
void writeValue(SettingsFileIni& file, std::string_view key, const std::vector<Recipient>& list, const WriteOptions&);

}  // namespace ovx
