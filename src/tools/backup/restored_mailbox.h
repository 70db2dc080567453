#pragma once
#include <functional>
#include <map>
#include <set>
#include <string>

#include "core/files/file_pack.h"
#include "core/result.h"
#include "records/accounts/group.h"
namespace ovx {
struct AccountData;

// A mailbox that gets earlier mail back, and has lived on since. Its lock file is held.
//
// First all that is to come is looked at: from `ComingMail` follow `NewNumbers`, and with these the messages come.
class RestoredMailbox {
public:
    RestoredMailbox(std::string dir, Group group);

    // From an archive, which has it in `formerDir`: its data, then the messages that it lacks. `extract` is called for
    // either. Without `overwrite`, what is here already is a failure.
    using Extract = std::function<Status(const FilePack::Destination& to)>;
    Status restore(const std::string& formerDir, bool overwrite, const Extract& extract);
    // Messages alone, from the same user's mailbox elsewhere. Its lock file is held as well.
    platform::Done takeMailOf(const std::string& mailbox);

private:
    struct ComingMail {
        std::set<std::uint32_t> numbers;  // as they are where the messages come from
        std::uint32_t next = 0;           // above all that were given there
        bool isOfSameMailbox = false;     // other messages from there are here
        std::set<std::string> folders;    // are here afterwards
    };
    using NewNumbers = std::map<std::uint32_t, std::uint32_t>;  // by the old ones; whatever is not in it keeps its own

    bool lacks(const std::string& message);
    bool expect(const std::string& message, ComingMail& coming);
    platform::Outcome<NewNumbers> number(const ComingMail& coming) const;
    platform::Outcome<AccountData> readData(const std::string& path) const;
    platform::Done amendData(const std::string& extracted, ComingMail& coming) const;

    const std::string dir_, folder_;  // the second is where it really is; both have their closing "\"
    const Group group_;
    const bool isInUse_;                                  // before anything comes
    std::map<std::string, std::set<std::string>> mails_;  // what tells them apart, of each folder that was asked about
};

}  // namespace ovx
