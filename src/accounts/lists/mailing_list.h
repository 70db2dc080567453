#pragma once
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/lists/mailing_list_state.h"
#include "message/email.h"
#include "records/accounts/mailing_list_settings.h"
namespace ovx {
class AutomaticAnswers;

// A mailing list with its members. The registry knows the settings; whoever works with a list makes one of these from
// them, loads its state, changes it and saves it, all under the list's own lock.
class MailingList {
public:
    MailingList() = default;
    explicit MailingList(MailingListSettings listSettings) : settings(std::move(listSettings)) {}
    bool operator==(const MailingList&) const = default;

    MailingListSettings settings;

    // The state in the list's own file. A missing file is an empty list. Both wait some seconds for whoever holds
    // the file.
    static constexpr std::chrono::milliseconds usualPatience{10'000};
    platform::Done loadState(std::chrono::milliseconds patience = usualPatience);
    platform::Done saveState();
    bool isStateChanged() const { return stateChanged_; }  // by a message: save it
    // For pages, which hold a list for a while: keeps what mail did to the file since the state was loaded from it.
    platform::Done saveEditedState();

    // Members: addresses, and groups and domains whose users all are members. Sorted, each once in any letter case.
    const MailingListMembers& getMembers() const { return state_.members; }
    MailingListMembers& editMembers() { return state_.members; }
    void applyMemberChanges(const MailingListMembers& was, const MailingListMembers& became) {
        state_.members = state_.members.withChanges(was, became);
    }
    Status addAddress(const EmailAddress& address);
    bool removeAddress(const EmailAddress& address) { return state_.members.addresses.remove(address.getAddress()); }
    // Answers the places, in the given list, of those that were no members.
    std::vector<std::size_t> removeAddresses(const std::vector<EmailAddress>& addresses);
    bool hasAddress(const EmailAddress& address) const {
        return state_.members.addresses.contains(address.getAddress());
    }
    const AddressesInOrder& getAddresses() const { return state_.members.addresses; }
    void addGroup(std::string_view name) { add(state_.members.groups, name); }
    bool removeGroup(std::string_view name) { return state_.members.groups.remove(name); }
    bool hasGroup(std::string_view name) const { return state_.members.groups.contains(name); }
    const SortedNames& getGroups() const { return state_.members.groups; }
    void addDomain(std::string_view name) { add(state_.members.domains, name); }
    bool removeDomain(std::string_view name) { return state_.members.domains.remove(name); }
    bool hasDomain(std::string_view name) const { return state_.members.domains.contains(name); }
    const SortedNames& getDomains() const { return state_.members.domains; }

    const MailingListDay& getToday() const { return state_.today; }

    // Who has posted a message, and what the registry says of him.
    struct Sender {
        EmailAddress address{};
        bool isLocal = false;    // a user or a list of this server
        std::string group{};     // a local user's
        bool isGenuine = false;  // nothing speaks against the sender's having sent it
        bool isStranger = true;  // see `ListRound::isStranger`
        bool hasWaited = false;  // for another day: who hears of that has heard
        // Of a message that other lists have handed on. Those of this server know that he may post, and their trigger
        // texts have gone out of its subject.
        std::string passedLists{};
        std::vector<std::string> formerTriggers{};
    };
    enum class Taken {
        yes,
        no,         // it is nothing for the list, or all members have it already
        unwanted,   // whoever has posted it may not, or not so
        forNobody,  // it reaches none, see `ListRound::reachesAnybody`
        overLimit,  // the members get it on another day: ask again
        notNow,     // something cannot be read, made or saved: drop the list and what it made, and ask again
    };
    struct Handled {
        Taken taken = Taken::yes;
        std::string_view whyNot = {};
    };
    // Hands the message on to the members, or carries out the command that it holds. What is to be sent is added to
    // `newMails`, with one copy for all members, however many. Without `newMails` it only says what would become of it.
    [[nodiscard]] Handled handleMessage(const Email& mail, const EmailAddress& listAddress, const Sender& sender,
                                        bool reachesAnybody, const EmailAddress& adminAddress,
                                        AutomaticAnswers& answers, std::vector<EmailPtr>* newMails);
    // The lists that have handed a message on, here or elsewhere, as its header names them.
    static std::string readPassedLists(const Email& mail);

private:
    void beginEdit();
    class Handling;  // one message at work
    static void add(SortedNames& names, std::string_view name);

    MailingListState state_;
    std::optional<MailingListMembers> loaded_;  // as the file had them
    std::string loadedFrom_;
    bool stateChanged_ = false;
};

// What an editor has changed in its settings and members, into the list as it is by then.
void putChange(const MailingList& shown, const MailingList& made, MailingList& now);
bool changesList(const MailingList& now, const MailingList& made);

}  // namespace ovx
