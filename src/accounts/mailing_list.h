#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/records/mailing_list_settings.h"
#include "core/ip_address.h"
#include "core/message_store.h"
#include "message/email.h"
namespace ovx {

// A mailing list with its members. The registry knows the settings; whoever works with a list makes one of these from
// them, loads its state, changes it and saves it, all under the list's own lock.
class MailingList {
public:
    MailingList() = default;
    explicit MailingList(MailingListSettings listSettings) : settings(std::move(listSettings)) {}
    bool operator==(const MailingList&) const;

    MailingListSettings settings;

    // The state in the list's own file. A missing file is an empty list. False when the file cannot be read or written;
    // both try for some seconds.
    [[nodiscard]] bool loadState();
    [[nodiscard]] bool saveState();
    bool isStateChanged() const { return stateChanged_; }  // by a message: save it

    // Members: addresses, and groups and domains whose users all are members. Sorted, each once in any letter case.
    Status addAddress(const EmailAddress& address);
    bool removeAddress(const EmailAddress& address);
    bool hasAddress(const EmailAddress& address) const;
    const std::vector<EmailAddress>& getAddresses() const { return addresses_; }
    void addGroup(std::string_view name);
    bool removeGroup(std::string_view name);
    bool hasGroup(std::string_view name) const;
    const std::vector<std::string>& getGroups() const { return groups_; }
    void addDomain(std::string_view name);
    bool removeDomain(std::string_view name);
    bool hasDomain(std::string_view name) const;
    const std::vector<std::string>& getDomains() const { return domains_; }

    // What the registry says of a message's envelope sender.
    struct Sender {
        bool isLocal = false;    // a user or a list of this server
        std::string group;       // a local user's
        bool isGenuine = false;  // nothing speaks against the sender's having sent it
    };
    // Hands the message on to the members, or carries out the command that it holds. What is to be sent, the copy for
    // the members included, is added to `newMails`.
    void handleMessage(Email& mail, const EmailAddress& listAddress, const Sender& sender,
                       const EmailAddress& adminAddress, const MessageStore& texts, std::vector<EmailPtr>& newMails);

private:
    struct IpEntry {
        IPAddress ip;
        unsigned count = 0;
        bool operator==(const IpEntry&) const = default;
    };
    std::vector<EmailAddress> addresses_;
    std::vector<std::string> groups_, domains_;
    std::string today_;  // 8 digits; the counters belong to it
    std::vector<IpEntry> todaysEntryIps_;
    unsigned todaysAddedCount_ = 0, todaysRemovedCount_ = 0, todaysTriggerCount_ = 0;
    bool stateChanged_ = false;
};

}  // namespace ovx
