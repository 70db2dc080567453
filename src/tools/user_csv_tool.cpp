#include "tools/user_csv_tool.h"

#include <optional>

#include "accounts/registry/registry.h"
#include "accounts/server_places.h"
#include "accounts/user_edit.h"
#include "accounts/whole_edit.h"
#include "core/files/csv_file.h"
#include "core/files/paths.h"
#include "core/settings/password.h"
#include "platform/native_paths.h"
#include "server/mail_system.h"
namespace ovx {

ImportUserCSVTool::ImportUserCSVTool(MailSystem& system)
    : ToolJobWithLines(system.server().getThreadPool(), {}), system_(system) {}

void ImportUserCSVTool::forgetRun() {
    ToolJobWithLines::forgetRun();
    counts_ = {};
}

// --- Export ---

Status ImportUserCSVTool::startExport(std::string_view path, const UserCSVExportSettings& settings) {
    endFormerRun();
    if (!settings.isValid()) return MessageId::csvFieldMapIncomplete;
    return launch([this, path = std::string(path), settings] {
        exportUsers(path, settings);
        setStatusText(completed);
    });
}

void ImportUserCSVTool::exportUsers(const std::string& path, const UserCSVExportSettings& settings) {
    setStatusText("Creating file...");
    const auto refuse = [&](std::string cause) {
        addLine({"Create File", MessageId::csvFileNotOpened, std::move(cause)});
    };
    if (system_.server().getAccounts().getServerPlaces().include(path)) return refuse("one of the server's own files");
    const auto beside =
        platform::makeTemporaryFile(std::string(getFolderPart(platform::absolutePath(path))) + "\\", "users_");
    if (!beside) return refuse(beside.cause().text());

    SettingsFileCSV csv;
    if (!csv.openWrite(*beside)) {
        refuse({});
    } else if (writeUsers(csv, settings)) {
        if (!csv.closeWrite() || !platform::File(*beside, FileOpen::write).flush())
            addLine({"Write Last Record", MessageId::accessFailed});
        else if (const auto placed = platform::renameOver(*beside, path); !placed)
            refuse(placed.cause().text());
    }
    (void)platform::removeFile(*beside);
}

bool ImportUserCSVTool::writeUsers(SettingsFileCSV& csv, const UserCSVExportSettings& s) {
    struct Column {
        bool isUsed;
        std::string_view name, what;
    };
    const Column columns[] = {{s.useDomain, s.domainField, "Domain"},
                              {s.useGroup, s.groupField, "Group"},
                              {s.useUser, s.userField, "User"},
                              {s.usePassword, s.passwordField, "Password"},
                              {s.useEmailAddress, s.emailAddressField, "Email Address"},
                              {s.useDir, s.dirField, "Account Directory"},
                              {s.useEnabled, s.enabledField, "Enabled Status"}};
    const auto fail = [&](std::string text, MessageId code = MessageId::accessFailed) {
        addLine({std::move(text), code});
        return false;
    };
    setStatusText("Saving options to file...");
    for (const Column& column : columns)
        if (column.isUsed && !csv.addHeaderField(column.name)) return fail("Save Field Names");

    const auto registry = system_.server().getAccounts().getRegistry();
    if (!registry->isKnown(RecordKind::users)) return fail("All", MessageId::usersNotLoaded);
    for (const RegistryDomain& domain : registry->domains)
        for (const User& user : domain.users) {
            if (shouldStop()) return false;
            const std::string address = joinAddress(user.name.str(), domain->name.str());
            setStatusText("Exporting " + address + "...");
            if (!csv.endRow()) return fail("Start New Record (" + address + ")");
            const std::string_view fields[] = {domain->name.str(),
                                               user.group.str(),
                                               user.name.str(),
                                               user.password.str(),
                                               address,
                                               user.dir,
                                               user.enabled ? s.enabledTrue : s.enabledFalse};
            for (std::size_t i = 0; i < std::size(columns); ++i)
                if (columns[i].isUsed && !csv.addField(fields[i]))
                    return fail("Write " + std::string(columns[i].what) + " to File (" + address + ")");
        }
    return true;
}

// --- Import ---

class ImportUserCSVTool::Import {
public:
    Import(ImportUserCSVTool& tool, EditSession& session, SettingsFileCSV& csv, const UserCSVImportSettings& map,
           bool updateExisting)
        : tool_(tool),
          accounts_(tool.system_.server().getAccounts()),
          session_(session),
          csv_(csv),
          map_(map),
          updateExisting_(updateExisting) {}

    void run() {
        if (!user_ || !password_ || (map_.useDir && !dir_) || (map_.useDomain && !domain_) ||
            (map_.useEnabled && !enabled_) || (map_.useGroup && !group_))
            return tool_.addLine({"Locate Fields", MessageId::csvFieldsNotFound});
        tool_.setStatusText("Reading first record...");
        if (!(map_.indexes ? csv_.useHeaderAsRow() : csv_.readNextRow()))
            return tool_.addLine({"Read First Record", MessageId::csvHasNoRecords});
        const EditSession::ManyUsers many(session_);
        while (!tool_.shouldStop()) {
            takeRecord(uintToString(++number_));
            if (!csv_.readNextRow()) break;
        }
        if (const auto cause = csv_.whyReadingEnded())
            fail("Read Record " + uintToString(number_ + 1), {MessageId::accessFailed, cause});
    }

private:
    using Column = std::optional<std::size_t>;

    Column find(const std::string& field) const {
        std::size_t index = textToULong(field);
        if (field.empty() || (map_.indexes ? index >= csv_.getColumnCount() : !csv_.findColumn(field, index)))
            return {};
        return index;
    }
    std::string field(const Column& column) const { return cleanCsvField(csv_.getField(*column)); }
    // A column of addresses serves for users and for domains.
    std::string half(const Column& column, std::string_view (EmailAddress::*part)() const) const {
        const EmailAddress cell(field(column));
        return std::string(containsText(cell.getAddress(), "@") ? (cell.*part)() : cell.getAddress());
    }

    // Spreadsheets leave them between and below the others.
    bool isRowEmpty() const {
        std::size_t column = 0;
        while (column < csv_.getColumnCount() && csv_.getField(column).empty()) ++column;
        return column == csv_.getColumnCount();
    }

    void takeRecord(const std::string& number) {
        tool_.setStatusText("Reading record " + number + "...");
        if (isRowEmpty()) return;
        const std::string domain = map_.useDomain ? half(domain_, &EmailAddress::getDomain) : map_.domainSet;
        const std::string user = half(user_, &EmailAddress::getLocalPart),
                          which = " (" + joinAddress(user, domain) + ")";
        if (user.empty() || domain.empty())
            return fail("Check Record " + number, MessageId::csvRecordHasNoUserOrDomain);
        tool_.setStatusText("Processing record " + number + which + "...");

        const bool exists = accounts_.userExists(user, domain);
        if (exists && !updateExisting_) return count(&Counts::skipped);
        const std::string step = (exists ? "Update User" : "Create User") + which;
        if (const Status fits = User().setPassword(field(password_)); !fits) return fail(step, fits);
        if (!exists && !accounts_.domainExists(domain))
            if (const auto made = session_.addDomain(initNewDomain(accounts_, domain)); !made)
                return fail("Create Domain (" + domain + ")", made.status);

        Result<UserEdit> edit = exists ? accounts_.getUser(user, domain) : initNewUser(accounts_, user, domain);
        if (!edit) return fail(step, edit.status());
        fill(edit->user);
        const AccountChange saved = exists ? session_.saveUser(user, domain, *edit) : session_.addUser(*edit);
        if (!saved) return fail(step, saved.status);
        if (saved.warning)
            return fail(step, {*saved.warning, saved.detail});  // the database or the disk has not got it
        count(&Counts::imported);
    }

    void fill(User& user) const {
        user.password = field(password_);
        user.group = map_.useGroup ? field(group_) : map_.groupSet;
        if (!map_.useEnabled)
            user.enabled = map_.enabledSet;
        else if (equalsNoCase(field(enabled_), map_.enabledTrue))
            user.enabled = true;
        else if (equalsNoCase(field(enabled_), map_.enabledFalse))
            user.enabled = false;
        if (map_.useDir) user.setDir(field(dir_));
    }

    void count(unsigned Counts::*which) {
        tool_.change([&] { ++(tool_.counts_.*which); });
    }
    void fail(std::string text, const Status& failure) {
        ToolLogLine line = ToolLogLine::of(std::move(text), failure);
        if (line.code == MessageId::invalidPassword)
            line.cause = "at most 50 of these: a to z, A to Z, 0 to 9, blanks and" + std::string(passwordMarks);
        tool_.addLine(std::move(line));
        count(&Counts::failed);
    }

    ImportUserCSVTool& tool_;
    Accounts& accounts_;
    EditSession& session_;
    SettingsFileCSV& csv_;
    const UserCSVImportSettings& map_;
    const bool updateExisting_;
    const Column dir_ = find(map_.dirField), domain_ = find(map_.domainField), user_ = find(map_.userField),
                 password_ = find(map_.passField), group_ = find(map_.groupField), enabled_ = find(map_.enabledField);
    unsigned number_ = 0;
};

void ImportUserCSVTool::importAndSave(SettingsFileCSV& csv, const UserCSVImportSettings& settings,
                                      bool updateExisting) {
    WholeEdit edit(system_.server().getAccounts(), EditSession::Editor::serverAdministrator);
    if (const Status begun = edit.begin(); !begun) return addLine(ToolLogLine::of("Open Accounts", begun));
    Import(*this, edit.session(), csv, settings, updateExisting).run();
    setStatusText("Saving users...");
    if (const Status saved = edit.end(); !saved) {
        change([this] { counts_.failed += std::exchange(counts_.imported, 0); });
        addLine(ToolLogLine::of("Save Users", saved));
    }
}

Status ImportUserCSVTool::launchImport(const std::shared_ptr<SettingsFileCSV>& csv,
                                       const UserCSVImportSettings& settings, const std::function<void()>& import) {
    endFormerRun();
    if (!settings.isValid()) return MessageId::csvFieldMapIncomplete;
    if (!csv || !csv->isOpen()) return MessageId::csvNotOpen;
    if (csv->getColumnCount() == 0) return MessageId::csvFieldMapIncomplete;
    return launch([this, import] {
        import();
        setStatusText(completed);
    });
}
Status ImportUserCSVTool::startImport(std::shared_ptr<SettingsFileCSV> csv, const UserCSVImportSettings& settings,
                                      bool updateExisting) {
    return launchImport(csv, settings, [=, this] { importAndSave(*csv, settings, updateExisting); });
}
Status ImportUserCSVTool::startImport(EditSession& session, std::shared_ptr<SettingsFileCSV> csv,
                                      const UserCSVImportSettings& settings, bool updateExisting) {
    return launchImport(csv, settings,
                        [=, this, &session] { Import(*this, session, *csv, settings, updateExisting).run(); });
}

}  // namespace ovx
