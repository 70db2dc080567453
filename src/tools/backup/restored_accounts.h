#pragma once
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "accounts/state/places_note.h"
#include "core/result.h"
namespace ovx {
class MailServer;
class Registry;
class ServerPlaces;

// Where accounts are during a restore, and after it. They stay where they are now. When their former disk is here with
// them, or nobody has a mailbox yet, they go there, and the mail that came since the backup follows them.
//
// The server may be started at any moment, so each file that says where they are is amended before it takes its place.
// Mailboxes that the server forgets by it are noted before: should this restore be broken off, the next one that brings
// settings or records fetches their mail.
class RestoredAccounts {
public:
    RestoredAccounts(MailServer& server, bool archiveHasAccounts);

    std::string root() const;  // as the settings in force say
    // Of something that the archive or its records name.
    std::string placeNow(const std::string& folder) const;
    void noteFormerRoot(const std::string& folder);
    // Where the file says where accounts are, or who had an address.
    platform::Done amend(const std::string& path, const std::string& extracted);

    // Each time that restored settings or records are in force, to those who have another mailbox now. Answers by name
    // whose mail did not come.
    std::vector<std::pair<std::string, Status>> bringMail(const ServerPlaces& places);
    // Those whom the backup did not have yet: their mailboxes are here, and nobody's.
    std::vector<PlacesNote::Mailbox> findOwnerless(const ServerPlaces& places) const;
    void finish();  // the whole archive came

private:
    using Mailboxes = std::set<PlacesNote::Mailbox>;
    platform::Done keepRoot(const std::string& settings);
    bool canReturnTo(const std::string& formerRoot) const;
    platform::Done keepMailboxes(const std::string& users);
    platform::Done keepFormerAddresses(const std::string& restored) const;
    void noteForNextRestore(const Mailboxes& mailboxes);

    MailServer& server_;
    const bool archiveHasAccounts_;
    PlacesNote note_;
    const std::shared_ptr<const Registry> before_;
    Mailboxes mailboxesBefore_;  // also those before a restore that was broken off
    bool isAllBrought_ = false;  // that came to them, when it was last tried
};

}  // namespace ovx
