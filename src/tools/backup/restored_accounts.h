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
// The server may be started at any moment, so whatever says where they are is right from the moment that it is there.
// What it makes the server forget is noted before, for the next restore should this one be broken off.
class RestoredAccounts {
public:
    RestoredAccounts(MailServer& server, bool areBrought);  // by the archive

    std::string root() const;  // as the settings in force say
    // Of something that the archive or its records name.
    std::string placeNow(const std::string& folder) const;
    void noteFormerRoot(const std::string& folder);
    // Where the file says where accounts are, or who had an address.
    platform::Done amend(const std::string& path, const std::string& extracted);

    // Each time that restored settings or records are in force, to those who have another mailbox now. Answers by name
    // whose mail did not come.
    std::vector<std::pair<std::string, Status>> bringMail(const ServerPlaces& places);
    void finish();  // the whole archive came

private:
    using Mailboxes = std::set<PlacesNote::Mailbox>;
    platform::Done keepRoot(const std::string& settings);
    platform::Done keepMailboxes(const std::string& users);
    platform::Done keepFormerAddresses(const std::string& restored) const;
    void noteLeft(const Mailboxes& mailboxes);

    MailServer& server_;
    const bool areBrought_;
    PlacesNote note_;
    const std::shared_ptr<const Registry> before_;
    Mailboxes mailboxesBefore_;  // also those before a restore that was broken off
    bool isAllBrought_ = true;   // that came to them
};

}  // namespace ovx
