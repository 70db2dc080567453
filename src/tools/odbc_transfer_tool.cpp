#include "tools/odbc_transfer_tool.h"

#include <unordered_set>

#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/record_files.h"
#include "accounts/registry/registry.h"
#include "accounts/users_file.h"
#include "core/files/file_access.h"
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
        RegistryHeldAlone held(accounts);
        if (!went(held.take(root_))) return;
        Accounts::Errors errors;
        (void)accounts.load(errors);  // what has waited for the database is there then
        registry_ = accounts.getRegistry();
        isIntoUse_ = toTable == registry_->useODBC;

        Rows inTable, inFile;
        if (!readTable(inTable)) return;
        if (const Status read = readFile(inFile); (toTable || merge || isIntoUse_) && !went(read)) return;
        if (!went(readKnown())) return;
        if ((toTable ? inFile : inTable).empty())
            return refuse(toTable ? "\"users.ini\" has no users" : "the table has no users");
        if (registry_->lacksUsers)
            return refuse("somebody is filling the table, or has just deleted users there: try again in ten minutes");
        if (toTable ? fillTable(inTable, inFile) : fillFile(inTable, inFile, merge)) went(writeKnown());
        table_.close();
        errors.clear();
        if (!accounts.load(errors) && !errors.empty()) went(errors.front());
    }

private:
    using Rows = std::vector<ODBCUserRow>;
    using Addresses = std::unordered_set<std::string, HashNoCase, EqualNoCase>;
    static std::string addressOf(const ODBCUserRow& row) {
        return joinAddress(User::fromOdbcRow(row).name.str(), row.domain);
    }
    static Addresses addressesOf(const Rows& rows) {
        Addresses all;
        for (const ODBCUserRow& row : rows) all.insert(addressOf(row));
        return all;
    }

    bool readTable(Rows& rows) {
        if (!went(table_.openTable(true), MessageId::odbcTableNotOpened)) return false;
        while (!table_.isEndOfUsers())
            if (tool_.shouldStop() || !went(table_.readNextUser(rows.emplace_back()), MessageId::odbcRecordNotRead))
                return false;
        return true;
    }
    Status readFile(Rows& rows) {
        Status read = readUsersFile(root_, file_);
        for (std::size_t i = 0; i < file_.getSectionCount(); ++i)
            rows.push_back(toUserRow(file_.getSectionAt(i), settings_.encryptPasswords));
        return read;
    }

    // Whom the table had after the last transfer. One of them who is on one side alone was deleted on the other since,
    // or has another name there.
    std::string knownFile() const { return root_ + "transferredusers.txt"; }
    Status readKnown() {
        FileAccessTxt list;
        if (const auto opened = list.open(knownFile()); !opened)
            return opened.isAbsent() ? Status() : Status(MessageId::usersNotLoaded, opened.cause());
        for (std::string line; list.readLine(line);) known_.insert(line);
        return list.hasFailed() ? Status(MessageId::usersNotLoaded, list.cause()) : Status();
    }
    Status writeKnown() const {
        std::string text;
        for (const std::string& address : known_) text += address + "\r\n";
        return statusOf(platform::replaceFile(knownFile(), text).cause(), MessageId::usersNotSaved);
    }

    // The side that is in use keeps all whom it has as they are. Whoever it lacks comes as if somebody made him there.
    Rows whoComes(const Rows& from, const Rows& to) {
        if (!isIntoUse_) return from;
        const Addresses there = addressesOf(to);
        Rows all;
        for (const ODBCUserRow& row : from)
            if (const std::string address = addressOf(row); !there.contains(address) && mayCome(row, address))
                all.push_back(row);
        return all;
    }
    bool mayCome(const ODBCUserRow& row, const std::string& address) {
        if (known_.contains(address)) {
            tell("Left out: " + address + ", who was deleted since the last conversion.");
            return false;
        }
        const User user = User::fromOdbcRow(row);
        Status free = registry_->canHaveName(RecordKind::users, user.name.str(), row.domain).status;
        if (free && !registry_->mayTakeAccounts(row.domain)) free = MessageId::domainModeAllowsNoUsers;
        if (free && isAccountFolder(*registry_, user.dir)) free = MessageId::invalidAccountDirectory;
        if (free) return true;
        tell("Left out: " + address + ". " + tool_.system_.server().getMessage(free.error()));
        return count(went({free.error(), address}));
    }

    bool fillTable(const Rows& inTable, const Rows& inFile) {
        const Rows coming = whoComes(inFile, inTable);
        if (!went(table_.openTable(false), MessageId::odbcTableNotOpened)) return false;
        // This comes first: should the database take a former name for another's, he is written afterwards.
        if (!isIntoUse_) removeFormerUsers(inTable, addressesOf(inFile));
        expect(coming.size());
        for (const ODBCUserRow& row : coming) {
            if (tool_.shouldStop() || !table_.isModifying()) break;
            const std::string address = addressOf(row);
            if (!count(went(table_.writeUser(row), MessageId::odbcRecordNotUpdated))) continue;
            known_.insert(address);
            if (isIntoUse_) tell("Added: " + address);
        }
        return true;
    }
    void removeFormerUsers(const Rows& inTable, const Addresses& inFile) {
        for (const ODBCUserRow& row : inTable) {
            const std::string address = addressOf(row);
            if (inFile.contains(address)) continue;
            if (tool_.shouldStop()) return;
            if (!went(table_.deleteUser(row.user, row.domain), MessageId::odbcRecordNotUpdated)) continue;
            known_.erase(address);
            tell("Removed: " + address);
        }
    }

    bool fillFile(const Rows& inTable, const Rows& inFile, bool merge) {
        const Rows coming = whoComes(inTable, inFile);
        const Addresses there = addressesOf(inTable);
        SettingsFileIni next;
        for (std::size_t i = 0; i < inFile.size(); ++i) {
            const std::string address = addressOf(inFile[i]);
            const bool comesAnew = there.contains(address);
            if (isIntoUse_ || (merge && !comesAnew && !known_.contains(address)))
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
        known_ = there;
        return went(writeUsersFile(root_, next));
    }

    bool went(const Status& outcome) {
        if (!outcome) tool_.change([&] { tool_.result_ = outcome; });
        return bool(outcome);
    }
    bool went(std::string said, MessageId failure) {
        return went(said.empty() ? Status() : Status(failure, std::move(said)));
    }
    void refuse(std::string why) { (void)went({MessageId::usersNotLoaded, std::move(why)}); }
    void tell(std::string line) {
        tool_.change([&] { tool_.changes_.push_back(std::move(line)); });
    }
    void expect(std::size_t users) {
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
    Addresses known_;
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
    endFormerRun();
    if (const Status valid = settings.validateOdbc(); !valid) return valid;
    return launch([=, this] { Run(*this, settings).transfer(toTable, merge); });
}

unsigned AccountToolIniToODBC::getProcessedCount() const {
    const Counts counts = read(counts_);
    return counts.done + counts.failed;
}

void AccountToolIniToODBC::forgetRun() {
    counts_ = {};
    changes_.clear();
    result_ = {};
}

}  // namespace ovx
