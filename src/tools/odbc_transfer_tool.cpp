/*
 * Copies users between "users.ini" and a database table in a background job. A start checks the
 * settings and launches a `Run`, which opens the table, takes the registry for itself, loads the
 * accounts and reads both sides into rows before it writes to one of them. Whether the destination
 * is where people log in decides the rest: such a side just gains the users it lacks, while
 * another is made anew from the source. At the end the accounts are loaded again. Outcomes,
 * counters and change lines go to the tool through `change`, and callers read them there while the
 * job works.
 */
#include "tools/odbc_transfer_tool.h"

#include <unordered_set>

#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/record_files.h"
#include "accounts/registry/registry.h"
#include "accounts/users_file.h"
#include "platform/ascii.h"
#include "records/accounts/user.h"
#include "server/mail_system.h"
#include "tools/registry_held_alone.h"
namespace ovx {

// Both sides are read first, as rows of the table. So whatever cannot be read, or is empty, changes nothing.
class AccountToolIniToODBC::Run {
public:
    Run(AccountToolIniToODBC& tool, const MailServerSettings& settings)
        : tool_(tool), settings_(settings), root_(settings.accountPath.str()), table_(settings) {}

    void transfer(bool toTable, bool merge) {
        if (!went(table_.open(), MessageId::odbcConnectFailed)) return;
        Accounts& accounts = tool_.system_.server().getAccounts();
        // Lives until the end of the transfer, so the last load happens under it too.
        RegistryHeldAlone held(accounts);
        if (!went(held.take(root_))) return;
        Accounts::Errors errors;
        (void)accounts.load(errors);  // what has waited for the database is there then
        // Taken after the load and before any write: who was deleted, renamed or may come is
        // judged by this state throughout the run.
        registry_ = accounts.getRegistry();
        // True for table to table-in-use and for file to file-in-use: with `useODBC` off, a copy
        // to the file gives false == false, so it goes into use.
        isIntoUse_ = toTable == registry_->useODBC;

        Side inTable, inFile;
        if (!readTable(inTable)) return;
        // An unreadable file is tolerated in one case: it is the destination, is not in use and is
        // not merged. Nothing of it is kept then, so it may even be absent.
        if (const Status read = readFile(inFile); (toTable || merge || isIntoUse_) && !went(read)) return;
        if ((toTable ? inFile : inTable).rows.empty())
            return refuse(toTable ? "\"users.ini\" has no users" : "the table has no users");
        if (registry_->lacksUsers)
            return refuse("somebody is filling the table, or has just deleted users there: try again in ten minutes");
        toTable ? fillTable(inTable, inFile) : fillFile(inTable, inFile, merge);
        table_.close();
        errors.clear();
        if (!accounts.load(errors) && !errors.empty()) went(errors.front());
    }

private:
    using Rows = std::vector<ODBCUserRow>;
    struct Side {
        Rows rows;
        std::unordered_set<std::string, HashNoCase, EqualNoCase> addresses;

        void add(ODBCUserRow row) {
            addresses.insert(addressOf(row));
            rows.push_back(std::move(row));
        }
    };
    // The name goes through `User`, so both sides are compared by the name a user record holds
    // rather than by the raw column.
    static std::string addressOf(const ODBCUserRow& row) {
        return joinAddress(User::fromOdbcRow(row).name.str(), row.domain);
    }

    bool readTable(Side& side) {
        if (!went(table_.openTable(true), MessageId::odbcTableNotOpened)) return false;
        // The row is added in the loop's step, after the body has passed. A stop or a failed read
        // returns before that, and the caller then writes nothing.
        for (ODBCUserRow row; !table_.isEndOfUsers(); side.add(std::move(row)))
            if (tool_.shouldStop() || !went(table_.readNextUser(row), MessageId::odbcRecordNotRead)) return false;
        return true;
    }
    // Row i comes from section i of `file_`. `fillFile` relies on this to copy the original
    // section, so no section may be skipped here.
    Status readFile(Side& side) {
        const Status read = readUsersFile(root_, file_);
        for (std::size_t i = 0; i < file_.getSectionCount(); ++i)
            side.add(toUserRow(file_.getSectionAt(i), settings_.encryptPasswords));
        return read;
    }

    // Why somebody is missing on the other side; empty when nobody has taken him away here.
    std::string whyMissing(const std::string& address, const Side& there) const {
        const std::string now = registry_->formerNames.addressNowOf(address);
        if (now.empty()) return "was deleted here";
        return there.addresses.contains(now) ? "is " + now + " now" : "";
    }

    // The side that is in use keeps all whom it has as they are. Whoever it lacks comes as if somebody made him there.
    Rows whoComes(const Side& from, const Side& to) {
        if (!isIntoUse_) return from.rows;
        Rows all;
        for (const ODBCUserRow& row : from.rows) {
            const std::string address = addressOf(row);
            if (to.addresses.contains(address)) continue;
            if (const std::string why = whyMissing(address, to); !why.empty()) {
                // Somebody deleted or renamed is left out on purpose, so this counts as no
                // failure. The refusal below does count and becomes the result.
                tell("Left out: " + address + ", who " + why + ".");
            } else if (const Status can = canCome(User::fromOdbcRow(row), row.domain); can) {
                all.push_back(row);
            } else {
                tell("Left out: " + address + ". " + tool_.system_.server().getMessage(can.error()));
                count(went({can.error(), address}));
            }
        }
        return all;
    }
    // Mode and name are asked before the folder, so a name that is taken is reported as such even
    // if the folder is another's too.
    Status canCome(const User& user, const std::string& domain) const {
        if (!registry_->mayTakeAccounts(domain)) return MessageId::domainModeAllowsNoUsers;
        const Status free = registry_->canHaveName(RecordKind::users, user.name.str(), domain).status;
        // He has it himself where another database is in use.
        const bool isOthers = isAccountFolder(*registry_, user.dir, {domain, user.name.str()});
        return free && isOthers ? MessageId::invalidAccountDirectory : free;
    }

    void fillTable(const Side& inTable, const Side& inFile) {
        const Rows coming = whoComes(inFile, inTable);
        if (!went(table_.openTable(false), MessageId::odbcTableNotOpened)) return;
        // This comes first: should the database take a former name for another's, he is written afterwards.
        if (!isIntoUse_) removeFormerUsers(inTable, inFile);
        expect(coming.size());
        for (const ODBCUserRow& row : coming) {
            // A row that fails is counted and the loop goes on to the next user.
            if (tool_.shouldStop() || !table_.isModifying()) break;
            if (count(went(table_.writeUser(row), MessageId::odbcRecordNotUpdated)) && isIntoUse_)
                tell("Added: " + addressOf(row));
        }
    }
    void removeFormerUsers(const Side& inTable, const Side& inFile) {
        for (const ODBCUserRow& row : inTable.rows) {
            const std::string address = addressOf(row);
            if (inFile.addresses.contains(address)) continue;
            if (tool_.shouldStop()) return;
            if (went(table_.deleteUser(row.user, row.domain), MessageId::odbcRecordNotUpdated))
                tell("Removed: " + address);
        }
    }

    // The new file is put together in memory and written once, at the end. Kept users are copied
    // as the text of their section, so settings that a table row does not carry survive.
    void fillFile(const Side& inTable, const Side& inFile, bool merge) {
        const Rows coming = whoComes(inTable, inFile);
        SettingsFileIni next;
        for (std::size_t i = 0; i < inFile.rows.size(); ++i) {
            const std::string address = addressOf(inFile.rows[i]);
            // On a side not in use, the old section of such a user is dropped silently, since his
            // row from the table takes its place below.
            const bool comesAnew = inTable.addresses.contains(address);
            if (isIntoUse_ || (merge && !comesAnew && whyMissing(address, inTable).empty()))
                next.addSection("-")->parse(file_.getSectionAt(i).text());
            else if (!comesAnew)
                tell("Removed: " + address);
        }
        expect(coming.size());
        for (const ODBCUserRow& row : coming) {
            putUserRow(*next.addSection("-"), row, settings_.encryptPasswords);
            count(true);
            if (isIntoUse_) tell("Added: " + addressOf(row));
        }
        went(writeUsersFile(root_, next));
    }

    // Success leaves `result_` alone, so a failure stays visible although later users went well.
    bool went(const Status& outcome) {
        if (!outcome) tool_.change([&] { tool_.result_ = outcome; });
        return bool(outcome);
    }
    // The table's calls answer with an empty string on success and otherwise with the text that
    // becomes the cause.
    bool went(std::string said, MessageId failure) {
        return went(said.empty() ? Status() : Status(failure, std::move(said)));
    }
    void refuse(std::string why) { (void)went({MessageId::usersNotLoaded, std::move(why)}); }
    void tell(std::string line) {
        tool_.change([&] { tool_.changes_.push_back(std::move(line)); });
    }
    void expect(std::size_t users) {
        // Those refused in `whoComes` are already counted as failed. With two refused and one
        // coming the total is 3, which the processed count can then reach.
        tool_.change([&] { tool_.counts_.total = tool_.counts_.failed + unsigned(users); });
        if (isIntoUse_ && users == 0 && tool_.getChanges().empty()) tell("Nobody was missing.");
    }
    bool count(bool isDone) {
        tool_.change([&] { ++(isDone ? tool_.counts_.done : tool_.counts_.failed); });
        return isDone;
    }

    AccountToolIniToODBC& tool_;
    const MailServerSettings& settings_;
    const std::string& root_;
    ODBCAccess table_;
    SettingsFileIni file_;
    std::shared_ptr<const Registry> registry_;  // as it was before
    bool isIntoUse_ = false;                    // to where people log in
};

AccountToolIniToODBC::AccountToolIniToODBC(MailSystem& system)
    : ToolJob(system.server().getThreadPool()), system_(system) {}

Status AccountToolIniToODBC::startIniToODBC(const MailServerSettings& settings) { return begin(settings, true, false); }
Status AccountToolIniToODBC::startODBCToIni(const MailServerSettings& settings, bool merge) {
    return begin(settings, false, merge);
}

Status AccountToolIniToODBC::begin(const MailServerSettings& settings, bool toTable, bool merge) {
    // Comes before the check, so a start that is refused for its settings has already ended the
    // run before it.
    endFormerRun();
    if (const Status valid = settings.validateOdbc(); !valid) return valid;
    // Captures a copy of the settings, since the caller's may be gone when the job runs. `Run`
    // refers to that copy.
    return launch([=, this] { Run(*this, settings).transfer(toTable, merge); });
}

unsigned AccountToolIniToODBC::getProcessedCount() const {
    // One read for both numbers, so the sum belongs to a single moment.
    const Counts counts = read(counts_);
    return counts.done + counts.failed;
}

void AccountToolIniToODBC::forgetRun() {
    // `expect` builds the total on the failed counter, so a leftover from the former run would
    // raise the next total.
    counts_ = {};
    changes_.clear();
    result_ = {};
}

}  // namespace ovx
