#include "accounts/server_places.h"
#include "gui/pages/services/ldap_dialogs.h"
#include "gui/pages/services/listening.h"
#include "gui/pages/services/service_nodes.h"
#include "gui/pickers/pickers.h"
#include "records/ldap/ldap_settings.h"
namespace ovx {
namespace {
using namespace form;

// Databases are compiled as the page has them, saved or not.
class PageLDAPDatabases : public SettingsPage {
public:
    PageLDAPDatabases(SettingsNode& node, LDAPSettings& s)
        : SettingsPage(node, "LDAP databases", "ldap-databases"), settings_(s) {
        const Text folder{[&s] { return s.databasesPath; },
                          [&s](const std::string& path) { s.setDatabasesPath(path); }};
        const auto names = [&s] {
            std::vector<std::string> all;
            for (const LDAPDatabaseSettings& database : s.databases) all.push_back(database.name);
            return all;
        };
        const auto itemOf = [](const LDAPDatabaseSettings& d) { return ListItem{{d.name}, d.enabled}; };
        // clang-format off
        setRows({
            group("Options", {
                folderRow(this, "Database &directory", folder),
                check("De&fault database", s.useDefault).beside({choice({}, s.defaultDatabase, names)}),
                check("Auto-compile interval (minutes)", s.useAutoCompile)
                    .beside({number({}, s.autoCompileIntervalMins)}),
            }),
            group("LDAP databases", {
                list({}, {.icon = Icon::database}, itemsOf(s.databases, itemOf), {
                    {"&Add",         ListCommand::always,      [this](ListCtrlEx&) { add(); }},
                    {"&Edit",        ListCommand::open,        [this](ListCtrlEx& list) { edit(list); }},
                    {"&Delete",      ListCommand::remove,      [this](ListCtrlEx& list) { remove(list); }},
                    {"&Compile",     ListCommand::onSelection, [this](ListCtrlEx& list) { compile(list.getSelectedTexts()); }},
                    {"C&ompile all", ListCommand::onAll,       [this](ListCtrlEx&) { compileAll(); }},
                }),
            }),
        });
        // clang-format on
    }

    void add() {
        DlgGetStringEdit name(this, "Add LDAP database", "&Name");
        if (!name.run()) return;
        if (settings_.hasDatabase(name.value))
            return inform(this, "LDAP database already exists", "An LDAP database with that name already exists.");
        LDAPDatabaseSettings database = settings_.makeNewDatabase(name.value);
        if (DlgLDAPDatabase(this, node, "<New Database>", database).runUntilStored("Add database", [&] {
                return store({}, database);
            }))
            offerToCompile(database.name,
                           "The LDAP database won't be viewable until the database file has been compiled.\r\n\r\n"
                           "Do you want to compile the LDAP database now?");
    }
    void compileAll() {
        if (!settings_.databases.empty() && confirmCompile("Compile all LDAP databases", "all"))
            runLDAPCompile(this, node.system(), settings_, {});
    }

private:
    void edit(ListCtrlEx& list) {
        const LDAPDatabaseSettings before = settings_.databases[*list.focusedSelectedIndex()];
        LDAPDatabaseSettings database = before;
        if (DlgLDAPDatabase(this, node, before.name, database).runUntilStored("Edit database", [&] {
                return store(before, database);
            }))
            offerToCompile(database.name,
                           "Changes to the LDAP database won't take effect until the database file has been "
                           "recompiled.\r\n\r\nDo you want to recompile the LDAP database now?");
    }
    Status store(const LDAPDatabaseSettings& before, const LDAPDatabaseSettings& database) {
        if (const Status valid = database.validate(); !valid) return valid;
        // A compile would write over it.
        if (database.filePath != before.filePath &&
            node.server().getAccounts().getServerPlaces().include(database.filePath, ServerPlace::directories))
            return MessageId::invalidDatabaseFile;
        return settings_.storeDatabase(before.name, database);
    }
    void remove(ListCtrlEx& list) {
        if (!confirm(this, "Delete databases", "Are you sure you want to delete the selected databases?")) return;
        for (const std::string& name : list.getSelectedTexts()) settings_.removeDatabase(name);
    }

    void offerToCompile(const std::string& name, std::string_view question) {
        refresh();
        if (confirm(this, "Compile LDAP database", question)) compile({name});
    }
    void compile(std::vector<std::string> names) {
        if (confirmCompile("Compile LDAP databases", "the selected"))
            runLDAPCompile(this, node.system(), settings_, std::move(names));
    }
    bool confirmCompile(std::string_view caption, const std::string& which) {
        return confirmToContinue(this, caption,
                                 "Warning, compiling " + which +
                                     " LDAP databases will overwrite any existing precompiled databases with the same "
                                     "names and could cause some records in the current databases to be lost.");
    }

    LDAPSettings& settings_;
};

class NodeLDAP : public ListeningNode<LDAPSettings> {
public:
    explicit NodeLDAP(DlgSettings& sheet) : ListeningNode(sheet, "LDAP", Icon::ldap, "LDAP", SSLOffer::none) {}

    std::vector<MenuCommand> buildContextMenu() override {
        return {{"&Add database", databases_->caption, [this] { databases_->add(); }, !isDisabled()},
                {},
                {"&Compile all", databases_->caption, [this] { databases_->compileAll(); }, !isDisabled()}};
    }

private:
    void addPages(LDAPSettings& s) override {
        ListeningNode::addPages(s);
        databases_ = &addPage<PageLDAPDatabases>(*this, s);
    }
    Status update(LDAPSettings& s) override {
        if (!s.hasDatabase(s.defaultDatabase)) s.defaultDatabase.clear();  // as it shows
        return ListeningNode::update(s);
    }

    PageLDAPDatabases* databases_ = nullptr;  // while the node is selected
};

}  // namespace

std::unique_ptr<SettingsNode> makeNodeLDAP(DlgSettings& sheet) { return std::make_unique<NodeLDAP>(sheet); }

}  // namespace ovx
