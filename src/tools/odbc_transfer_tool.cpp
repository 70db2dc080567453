#include "tools/odbc_transfer_tool.h"

#include <unordered_map>

#include "accounts/odbc/odbc_access.h"
#include "accounts/users_file.h"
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

        if (toTable) {
            if (removeFormerUsers()) fillTable();
        } else if (readTable())
            went(writeUsersFile(root_, file_));
        table_.close();
        Accounts::Errors errors;
        if (!accounts.load(errors) && !errors.empty()) went(errors.front());
    }

private:
    using SectionsByAddress = std::unordered_map<std::string, SettingsFileIni*, HashNoCase, EqualNoCase>;
    SectionsByAddress usersInFile() {
        SectionsByAddress all;
        for (std::size_t i = 0; i < file_.getSectionCount(); ++i) {
            SettingsFileIni& section = file_.getSectionAt(i);
            all.emplace(joinAddress(section.getValue("user").value_or(""), section.getValue("domain").value_or("")),
                        &section);
        }
        return all;
    }

    // This comes first: should the database take a former name for another's, he is written afterwards.
    bool removeFormerUsers() {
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
            if (went(table_.deleteUser(row.user, row.domain), MessageId::odbcRecordNotUpdated))
                tool_.change([&] { tool_.removed_.push_back(joinAddress(row.user, row.domain)); });
        }
        return true;
    }
    void fillTable() {
        tool_.change([&] { tool_.counts_.total = unsigned(file_.getSectionCount()); });
        for (std::size_t i = 0; i < file_.getSectionCount() && !tool_.shouldStop() && table_.isModifying(); ++i) {
            const SettingsFileIni& section = file_.getSectionAt(i);
            ODBCUserRow row;
            SettingsStoreIni<User>::read(section).toOdbcRow(row, settings_.encryptPasswords);
            row.domain = section.getValue("domain").value_or("");
            count(went(table_.writeUser(row), MessageId::odbcRecordNotUpdated));
        }
    }

    bool readTable() {
        const SectionsByAddress inFile = usersInFile();
        while (!table_.isEndOfUsers()) {
            ODBCUserRow row;
            if (tool_.shouldStop() || !count(went(table_.readNextUser(row), MessageId::odbcRecordNotRead)))
                return false;
            const User user = User::fromOdbcRow(row);
            const auto known = inFile.find(joinAddress(user.name.str(), row.domain));
            SettingsFileIni& section = known != inFile.end() ? *known->second : *file_.addSection("-");
            section.clear();
            section.setValue("domain", row.domain);
            writeFields(section, user, {settings_.encryptPasswords});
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
