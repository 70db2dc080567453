#include "tools/odbc_transfer_tool.h"

#include <unordered_map>
#include <unordered_set>

#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/registry.h"
#include "accounts/users_file.h"
#include "core/files/file_access.h"
#include "platform/ascii.h"
#include "records/accounts/user.h"
#include "server/mail_system.h"
#include "tools/registry_held_alone.h"
namespace ovx {

class AccountToolIniToODBC::Run {
public:
    Run(AccountToolIniToODBC& tool, const MailServerSettings& settings)
        : tool_(tool), settings_(settings), root_(settings.accountPath.str()), table_(settings) {}

    void transfer(bool toTable, bool merge) {
        if (!went(table_.open(), MessageId::odbcConnectFailed)) return;
        if (!went(table_.openTable(!toTable), MessageId::odbcTableNotOpened)) return;
        Accounts& accounts = tool_.system_.server().getAccounts();
        RegistryHeldAlone registry(accounts);
        if (!went(registry.take(root_))) return;
        if ((toTable || merge) && !went(readUsersFile(root_, file_))) return;

        Addresses known, there;
        if (!went(readKnown(known))) return;
        if (toTable) {
            if (removeFormerUsers(known)) fillTable(known);
            went(writeKnown(known));
        } else if (readTable(*accounts.getRegistry(), there)) {
            if (!there.empty()) dropFormerUsers(known, there);
            if (went(writeUsersFile(root_, file_))) went(writeKnown(there));
        }
        table_.close();
        Accounts::Errors errors;
        if (!accounts.load(errors) && !errors.empty()) went(errors.front());
    }

private:
    // Whom the table had after the last transfer. Who is in the file and was in the table, but is there no more, was
    // deleted while the database was in use, or has another name since.
    using Addresses = std::unordered_set<std::string, HashNoCase, EqualNoCase>;
    std::string knownFile() const { return root_ + "transferredusers.txt"; }
    Status readKnown(Addresses& known) const {
        FileAccessTxt list;
        if (const auto opened = list.open(knownFile()); !opened)
            return opened.isAbsent() ? Status() : Status(MessageId::usersNotLoaded, opened.cause());
        for (std::string line; list.readLine(line);) known.insert(line);
        return list.hasFailed() ? Status(MessageId::usersNotLoaded, list.cause()) : Status();
    }
    Status writeKnown(const Addresses& known) const {
        std::string text;
        for (const std::string& address : known) text += address + "\r\n";
        return statusOf(platform::replaceFile(knownFile(), text).cause(), MessageId::usersNotSaved);
    }
    void dropFormerUsers(const Addresses& known, const Addresses& there) {
        SettingsFileIni kept;
        for (std::size_t i = 0; i < file_.getSectionCount(); ++i) {
            const SettingsFileIni& section = file_.getSectionAt(i);
            const std::string address = addressOf(section);
            if (known.contains(address) && !there.contains(address))
                tool_.change([&] { tool_.removed_.push_back(address); });
            else
                kept.addSection("-")->parse(section.text());
        }
        file_ = std::move(kept);
    }

    static std::string addressOf(const SettingsFileIni& section) {
        return joinAddress(section.getValue("user").value_or(""), section.getValue("domain").value_or(""));
    }
    using SectionsByAddress = std::unordered_map<std::string, SettingsFileIni*, HashNoCase, EqualNoCase>;
    SectionsByAddress usersInFile() {
        SectionsByAddress all;
        for (std::size_t i = 0; i < file_.getSectionCount(); ++i) {
            SettingsFileIni& section = file_.getSectionAt(i);
            all.emplace(addressOf(section), &section);
        }
        return all;
    }

    // This comes first: should the database take a former name for another's, he is written afterwards.
    bool removeFormerUsers(Addresses& known) {
        const SectionsByAddress inFile = usersInFile();
        if (inFile.empty()) return true;
        std::vector<ODBCUserRow> former;
        if (!went(table_.openTable(true), MessageId::odbcTableNotOpened)) return false;
        while (!table_.isEndOfUsers()) {
            ODBCUserRow row;
            if (tool_.shouldStop() || !went(table_.readNextUser(row), MessageId::odbcRecordNotRead)) return false;
            if (!inFile.contains(joinAddress(row.user, row.domain))) former.push_back(std::move(row));
        }
        if (!went(table_.openTable(false), MessageId::odbcTableNotOpened)) return false;
        for (const ODBCUserRow& row : former) {
            if (tool_.shouldStop()) return false;
            if (!went(table_.deleteUser(row.user, row.domain), MessageId::odbcRecordNotUpdated)) continue;
            known.erase(joinAddress(row.user, row.domain));
            tool_.change([&] { tool_.removed_.push_back(joinAddress(row.user, row.domain)); });
        }
        return true;
    }
    void fillTable(Addresses& known) {
        tool_.change([&] { tool_.counts_.total = unsigned(file_.getSectionCount()); });
        for (std::size_t i = 0; i < file_.getSectionCount() && !tool_.shouldStop() && table_.isModifying(); ++i) {
            const SettingsFileIni& section = file_.getSectionAt(i);
            const ODBCUserRow row = toUserRow(section, settings_.encryptPasswords);
            if (count(went(table_.writeUser(row), MessageId::odbcRecordNotUpdated))) known.insert(addressOf(section));
        }
    }

    bool readTable(const Registry& registry, Addresses& there) {
        const SectionsByAddress inFile = usersInFile();
        while (!table_.isEndOfUsers()) {
            ODBCUserRow row;
            if (tool_.shouldStop()) return false;
            if (!went(table_.readNextUser(row), MessageId::odbcRecordNotRead)) return count(false);
            const std::string name = User::fromOdbcRow(row).name, address = joinAddress(name, row.domain);
            const bool mayCome = registry.mayTakeAccounts(row.domain) || registry.findUser(name, row.domain);
            if (!count(went(mayCome ? Status() : Status(MessageId::domainModeAllowsNoUsers, address)))) continue;
            there.insert(address);
            const auto known = inFile.find(address);
            putUserRow(known != inFile.end() ? *known->second : *file_.addSection("-"), row,
                       settings_.encryptPasswords);
        }
        return true;
    }

    bool went(const Status& outcome) {
        if (!outcome) tool_.change([&] { tool_.result_ = outcome; });
        return bool(outcome);
    }
    bool went(std::string said, MessageId failure) {
        return went(said.empty() ? Status() : Status(failure, std::move(said)));
    }
    bool count(bool isDone) {
        tool_.change([&] {
            Counts& counts = tool_.counts_;
            ++(isDone ? counts.done : counts.failed);
            counts.total = std::max(counts.total, counts.done + counts.failed);
        });
        return isDone;
    }

    AccountToolIniToODBC& tool_;
    const MailServerSettings& settings_;
    const std::string& root_;
    ODBCAccess table_;
    SettingsFileIni file_;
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
    removed_.clear();
    result_ = {};
}

}  // namespace ovx
