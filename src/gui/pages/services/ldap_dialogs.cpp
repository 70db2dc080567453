#include "gui/pages/services/ldap_dialogs.h"

#include "gui/pickers/file_browse.h"
#include "gui/pickers/pickers.h"
#include "ldap/ldap_tool_compile.h"
#include "server/mail_system.h"
namespace ovx {
namespace {
using namespace form;

// Those domains, groups or address books whose cards a database gets.
Row sourceList(QWidget* owner, const std::string& kind, const QString& pickerLabel, ExtensionList& chosen,
               std::function<std::vector<std::string>()> all) {
    const auto add = [=, &chosen](ListCtrlEx&) {
        std::vector<std::string> others = all();
        std::erase_if(others, [&](const std::string& name) { return chosen.contains(name); });
        if (others.empty()) return inform(owner, "Add " + kind, "All available " + kind + " have already been added.");
        DlgGetStringListMultiSelect picker(owner, toQt("Add " + kind), pickerLabel, others);
        if (!picker.run()) return;
        for (const std::size_t index : picker.selectedIndices) chosen.add(others[index]);
    };
    const auto remove = [&chosen](ListCtrlEx& list) {
        for (const std::string& name : list.getSelectedTexts()) chosen.remove(name);
    };
    return group(toQt("Compile records from: " + kind),
                 {list({}, {}, [&chosen] { return listItemsOf(chosen.items()); },
                       {{"&Add", ListCommand::always, add}, {"&Delete", ListCommand::remove, remove}})});
}

class DlgLDAPCompileProgress : public JobDialog {
public:
    DlgLDAPCompileProgress(QWidget* owner, MailSystem& system, const LDAPSettings& settings,
                           std::vector<std::string> names)
        : JobDialog(owner, caption, "LDAP#ldap-databases"),
          system_(system),
          settings_(settings),
          names_(std::move(names)),
          compile_(makePoolJob<LDAPToolCompile>(system.server().getContext(), system.server().log())) {
        // clang-format off
        setRows({
            status([this] { return progress_.statusText; }),
            progress([this] { return percent_; }),
            shownLines("Progress", [this] { return summary_; }),
            list("Summary", {{{"Database", 25}, {"Results", 75}}}, results_),
        }, 38, 28);
        // clang-format on
        addCancel();
    }

private:
    static constexpr const char* caption = "LDAP database compiler";

    void begin() override {
        const Status started = compile_->start(settings_, names_);
        if (started) return watch(*compile_);
        summary_ = messageText(system_, started);
        showState();
        warn(this, caption, "Compile failed.");
    }

    void showProgress() override {
        progress_ = compile_->progress();
        const std::size_t done = progress_.processedCount(), total = std::max(progress_.estimatedCount, done);
        percent_ = progress_.estimatedCount == 0 ? 0 : int(done * 100 / total);
        summary_ = "Current LDAP Database: " + progress_.currentDatabaseName +
                   "\r\n\r\n    Estimated Remaining Records:\t" + std::to_string(total - done) +
                   "\r\n    Records Compiled:\t\t" + std::to_string(progress_.acceptedCount) +
                   "\r\n    Records Failed (Duplicates):\t" + std::to_string(progress_.conflictedCount);
    }

    void finish(bool wasStopped) override {
        ListItems rows;
        std::size_t failures = 0;
        for (const CompileResult& result : progress_.results) {
            rows.push_back({{result.name, withCause(compile_->resultText(result, false), result.outcome.cause())}});
            failures += !result.outcome;
        }
        results_->addItems(rows);
        percent_ = 100;
        summary_ = progress_.statusText = wasStopped ? "Stopped." : "Completed.";
        showState();
        inform(this, caption, outcomeText("Compile completed.", wasStopped, failures));
    }

    MailSystem& system_;
    const LDAPSettings& settings_;
    const std::vector<std::string> names_;
    PoolJob<LDAPToolCompile> compile_;
    LDAPToolCompile::Progress progress_;
    int percent_ = 0;
    std::string summary_;
    ListCtrlEx* results_ = nullptr;
};

}  // namespace

DlgLDAPDatabase::DlgLDAPDatabase(QWidget* owner, SettingsNode& node, std::string_view title, LDAPDatabaseSettings& d)
    : SettingsDialog(owner, node, title, "LDAP#add-edit-ldap-database") {
    const Accounts& accounts = accountsOf(node);
    const auto browse = [this, &d] { browseToSave(this, d.filePath, {{"LDAP Database", "ldap"}}, "ldap"); };
    // clang-format off
    setRows({
        check("&Enable LDAP database", d.enabled),
        section({
            text("&Name", d.name),
            group("Authentication", {
                check("&Use password", d.usePass).beside({password({}, d.pass)}),
            }),
            group("LDAP compiler", {
                text("&Output file path", d.filePath).beside({button("&Browse", browse)}),
            }),
            columns({sourceList(this, "domains", "&Domain", d.domains, [&accounts] { return accounts.getDomainNames(); })},
                    {sourceList(this, "groups",  "&Group",  d.groups,  [&accounts] { return accounts.getGroupNames(); })}),
            sourceList(this, "shared address books", "&Name", d.sharedAddressBooks,
                       [&accounts] { return accounts.getSharedAddressBookNames(); }),
        }).when([&d] { return d.enabled; }),
    }, 46);
    // clang-format on
}

void runLDAPCompile(QWidget* owner, MailSystem& system, const LDAPSettings& settings, std::vector<std::string> names) {
    DlgLDAPCompileProgress(owner, system, settings, std::move(names)).run();
}

}  // namespace ovx
