#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/not_compared.h"
#include "core/text/list_moves.h"
#include "records/store/address_book.h"
namespace ovx {

// A rule of the account's owner: what the subject or the sender contains, and where such mail goes.
// clang-format off
struct AccountCustomFilter {
    bool         ifSubjectContains = true;  // else the sender
    CutText<512> subjectContains;
    EmailAddress fromAddress;               // any part of a sender's name and address
    bool         useIntoDir = true;         // else the message is deleted
    CutText<256> intoDir    = "Inbox";

    bool operator==(const AccountCustomFilter&) const = default;
    std::string describe() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("fromaddress",       r.fromAddress);
        field("ifsubjectcontains", r.ifSubjectContains);
        field("subjectcontains",   r.subjectContains);
        field("useintodir",        r.useIntoDir);
        field("intodir",           r.intoDir);
    }
};

// Rules have no names. While nobody adds, removes or moves one, each is known by its place, so that what two editors
// have changed of it comes together there.
using AccountCustomFilters = std::vector<AccountCustomFilter>;
void putChange(const AccountCustomFilters& shown, const AccountCustomFilters& made, AccountCustomFilters& now);

// An account's own filters; part of "delivery.ini". The first custom filter that matches decides; without one, the
// three rules against junk are tried: flagged as spam, sender on the block list, sender not in the address book.
struct AccountFilter {
    bool         useFlaggedAsSpam              = false;
    bool         useFlaggedAsSpamIntoDir       = true;  // else the message is deleted
    CutText<256> flaggedAsSpamIntoDir          = "Junk E-mail";
    bool         useOnlyIfInAddressBook        = false;
    bool         useOnlyIfInAddressBookIntoDir = true;
    CutText<256> onlyIfInAddressBookIntoDir    = "Junk E-mail";
    bool         useBlockList                  = false;
    bool         useBlockListIntoDir           = true;
    CutText<256> blockListIntoDir              = "Junk E-mail";
    SortedNames  blockList;  // senders, with "*" for any run of characters; change it with the operations below
    AccountCustomFilters customFilters;

    NotCompared<unsigned> maxBlockListEntries = 200, maxCustomFilters = 20;  // count only when something is added
    void applyGroupLimits(const Group& group);

    bool operator==(const AccountFilter&) const = default;
    Status validate() const;

    struct Incoming {
        EmailAddress from;  // as its header says, decoded
        std::string_view subject;
        bool isFlaggedAsSpam = false;
    };
    struct Decision {
        bool deleteMessage = false;
        bool junk = false;   // nobody gets an auto response
        std::string folder;  // when it is not deleted; may be empty
    };
    // Nothing when no rule matches. Without an address book its rule is left out.
    std::optional<Decision> evaluate(const Incoming& mail, const AddressBook* addressBook) const;

    bool blocks(const EmailAddress& sender) const;  // whether the list is in use or not
    Status canAddBlockListAddress() const;
    Status addBlockListAddress(std::string_view pattern);  // one that is there already is fine
    void removeBlockListAddress(std::string_view pattern) { blockList.remove(pattern); }

    Status canAddCustomFilter() const;
    Status addCustomFilter(const AccountCustomFilter& filter);
    // The caller keeps `index` below the count.
    void removeCustomFilter(std::size_t index);
    std::size_t moveCustomFilterUp(std::size_t index);    // the first goes to the end; answers where it is now
    std::size_t moveCustomFilterDown(std::size_t index);  // the last goes to the front
    void moveCustomFilterToTop(std::size_t index) { moveItemToTop(customFilters, index); }
    void moveCustomFilterToBottom(std::size_t index) { moveItemToBottom(customFilters, index); }
    std::string getCustomFilterText(std::size_t index) const;  // with its number, for lists

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("useflaggedasspam",              r.useFlaggedAsSpam);
        field("useflaggedasspamintodir",       r.useFlaggedAsSpamIntoDir);
        field("flaggedasspamintodir",          r.flaggedAsSpamIntoDir);
        field("useonlyifinaddressbook",        r.useOnlyIfInAddressBook);
        field("useonlyifinaddressbookintodir", r.useOnlyIfInAddressBookIntoDir);
        field("onlyifinaddressbookintodir",    r.onlyIfInAddressBookIntoDir);
        field("useblocklist",                  r.useBlockList);
        field("useblocklistintodir",           r.useBlockListIntoDir);
        field("blocklistintodir",              r.blockListIntoDir);
        field("blocklist",                     r.blockList);
        field("customfilters",                 r.customFilters);
    }
    void readValues(const SettingsFileIni&);  // drops patterns that are none; too long ones block nobody
};
// clang-format on

}  // namespace ovx
