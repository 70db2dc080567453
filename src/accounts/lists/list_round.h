#pragma once
#include <string>
#include <unordered_set>
#include <vector>

#include "accounts/accounts.h"
#include "accounts/lists/mailing_list.h"
#include "accounts/registry/registry.h"
namespace ovx {
struct EmailEnvelope;

// One message on its way through the mailing lists that it is for, and through those that are members of others. Each
// list hands it on once, and nobody gets it twice, however many ways lead to him. The envelopes of the message and of
// its copies say whom it was for and which lists it has passed: so this also holds for lists that are met later, after
// a redirection, a wait or a restart.
class ListRound {
public:
    ListRound(Accounts& accounts, Accounts::State& state, Email& original)
        : accounts_(accounts), state_(state), original_(original) {}

    using Taken = MailingList::Taken;
    // What the list and those behind it make of the message is added to `newMails`. Should none of its members take it,
    // it goes back to those who have sent it on to the list.
    [[nodiscard]] Taken handOn(const Registry::Destination& list, Recipient recipient, std::vector<EmailPtr>& newMails);
    // What the list would say to a message now. It does nothing, and waits for nobody.
    static Reception ask(const Accounts& accounts, Accounts::State& state, const Registry::Destination& list,
                         const Email& mail);
    // Whoever has not logged in, or belongs to another customer. Strangers use up nothing of what the others may post
    // in a day.
    static bool isStranger(const Accounts& accounts, const EmailAddress& list, const Email& mail);
    // Whether a message to these members reaches anybody, also through lists among them: somebody elsewhere, or one
    // for whom it waits. Whom nobody can look up now counts, too.
    static bool reachesAnybody(Accounts::State& state, const MailingListMembers& members);

private:
    using Mails = std::vector<EmailPtr>;
    bool learnWhoHasIt();
    struct Handing;  // one message to one list
    Taken handTo(const Registry::Destination& to, const Email& mail, bool hasWaited, Mails& made);
    void askMembers(Email& copy, Mails& made);
    void finishCopy(Email& copy, const EmailEnvelope& original, const NameList& owners) const;
    bool worked(const EmailAddress& listAddress, platform::Done done, MessageId otherwise) const;

    Accounts& accounts_;
    Accounts::State& state_;
    Email& original_;
    std::unordered_set<std::string, HashNoCase, EqualNoCase> reached_;  // everybody by one name, see `nameOf`
};

// Makes addresses of the whole domains and groups on an envelope: those of all accounts and lists that they stand for.
void expandRecipients(const Registry& registry, EmailEnvelope& envelope);
// One message names so many and no more: the others get theirs with further copies. False when none can be made now:
// then it adds nothing.
[[nodiscard]] bool addWithFurtherCopies(EmailPtr mail, std::vector<EmailPtr>& newMails);

}  // namespace ovx
