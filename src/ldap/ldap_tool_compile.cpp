#include "ldap/ldap_tool_compile.h"

#include "accounts/accounts.h"
#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "ldap/directory/ldap_compiler.h"
namespace ovx {
namespace {

// Where cards come from, in the order in which they win an address.
struct CardSource {
    std::string_view kind;
    ExtensionList LDAPDatabaseSettings::*names;
    std::size_t (Accounts::*estimate)(std::string_view) const;
    void (Accounts::*publish)(std::string_view, const Accounts::TakeDirectoryEntry&) const;
};
// clang-format off
constexpr CardSource cardSources[] = {
    {"group",               &LDAPDatabaseSettings::groups,             &Accounts::getGroupUserEstimate,           &Accounts::addGroupUsersToDirectory},
    {"domain",              &LDAPDatabaseSettings::domains,            &Accounts::getDomainUserCount,             &Accounts::addDomainUsersToDirectory},
    {"shared address book", &LDAPDatabaseSettings::sharedAddressBooks, &Accounts::getSharedAddressBookEntryCount, &Accounts::addSharedAddressBookToDirectory},
};
// clang-format on

}  // namespace

LDAPToolCompile::LDAPToolCompile(GenSystems& systems, Logging log)
    : SingleThreadByPool(systems.pool), systems_(systems), log_(std::move(log)) {}

Status LDAPToolCompile::start(LDAPSettings settings, std::vector<std::string> names) {
    if (!stop(std::chrono::hours(1))) return MessageId::notEnoughResources;
    settings_ = std::move(settings);
    names_ = std::move(names);
    tell([](Progress& p) { p = {"Initialising..."}; });
    if (SingleThreadByPool::start()) return {};
    tell([](Progress& p) { p = {"Done."}; });
    return MessageId::notEnoughResources;
}

LDAPToolCompile::Progress LDAPToolCompile::progress() const {
    std::scoped_lock hold(lock_);
    return progress_;
}

std::string LDAPToolCompile::resultText(const CompileResult& result, bool withName) const {
    const std::string start = withName ? result.name + ": " : "";
    if (!result.outcome) return start + "Error - " + systems_.messages.getText(result.outcome.error());
    return start + uintToString(result.accepted) + " accepted and " + uintToString(result.conflicted) +
           " conflicted out of " + uintToString(result.accepted + result.conflicted) + " records.";
}

void LDAPToolCompile::run() {
    const bool all = names_.empty();
    for (std::size_t i = 0; i < (all ? settings_.databases.size() : names_.size()); ++i) {
        const LDAPDatabaseSettings* database = all ? &settings_.databases[i] : settings_.findDatabase(names_[i]);
        addResult(database ? compile(*database) : CompileResult{names_[i], 0, 0, MessageId::databaseDoesNotExist});
        if (shouldStop()) break;
    }
    begin({}, "Completed.");
}

CompileResult LDAPToolCompile::compile(const LDAPDatabaseSettings& database) {
    const Accounts& accounts = *systems_.accounts;
    begin(database.name, "Calculating estimated number of records...");
    for (const CardSource& source : cardSources)
        for (const std::string& name : (database.*source.names).items()) {
            const std::size_t estimate = (accounts.*source.estimate)(name);
            tell([&](Progress& p) { p.estimatedCount += estimate; });
        }

    LDAPCompiler compiler;
    for (const CardSource& source : cardSources)
        for (const std::string& name : (database.*source.names).items()) {
            if (shouldStop()) break;
            tell([&](Progress& p) {
                p.statusText = "Building records from " + std::string(source.kind) + " '" + name + "'...";
            });
            (accounts.*source.publish)(name, [&](const AddressBookEntry& card) { (void)compiler.addEntry(card); });
            tell([&](Progress& p) {
                p.acceptedCount = compiler.entryCount();
                p.conflictedCount = compiler.conflictCount();
            });
        }
    if (shouldStop()) return {database.name, 0, 0, MessageId::compilingStopped};

    tell([](Progress& p) { p.statusText = "Compiling records into database..."; });
    const Status finished = compiler.finish(database.filePath);
    if (!finished) return {database.name, 0, 0, finished};
    return {database.name, compiler.entryCount(), compiler.conflictCount()};
}

void LDAPToolCompile::addResult(CompileResult result) {
    if (!result.outcome && !shouldStop()) log_.logError("Compile LDAP Database", result.name, result.outcome);
    tell([&](Progress& p) { p.results.push_back(std::move(result)); });
}

void LDAPToolCompile::begin(std::string databaseName, std::string statusText) {
    tell([&](Progress& p) { p = {std::move(statusText), std::move(databaseName), 0, 0, 0, std::move(p.results)}; });
}

}  // namespace ovx
