#pragma once
#include <string>
#include <vector>

#include "core/jobs/thread_pool.h"
#include "core/logs/logging.h"
#include "platform/mutex.h"
#include "records/ldap/ldap_settings.h"
#include "service/gen_systems.h"
namespace ovx {

// What became of one database. Unless it worked, its old file stays.
struct CompileResult {
    std::string name;
    std::size_t accepted = 0, conflicted = 0;
    Status outcome = {};
};

// The job that compiles the cards of users and shared address books into the files of directory databases. Its owner
// holds it as a `PoolJob` and starts it; anybody may ask how far it is.
class LDAPToolCompile : public SingleThreadByPool {
public:
    // A database that fails has a line in `log`: nobody watches a compile that the clock started.
    LDAPToolCompile(GenSystems& systems, Logging log);

    // Each stops a compile that still runs, and waits for that. The settings need not be those in force.
    Status startAll(LDAPSettings settings) { return start(std::move(settings), {}); }
    Status start(LDAPSettings settings, std::vector<std::string> names);

    struct Progress {
        std::string statusText = {}, currentDatabaseName = {};
        std::size_t acceptedCount = 0, conflictedCount = 0, estimatedCount = 0;  // of the current database
        std::vector<CompileResult> results = {};
        std::size_t processedCount() const { return acceptedCount + conflictedCount; }
    };
    Progress progress() const;
    std::string resultText(const CompileResult& result, bool withName) const;

private:
    void run() override;
    CompileResult compile(const LDAPDatabaseSettings& database);
    void addResult(CompileResult result);
    void begin(std::string databaseName, std::string statusText);
    template <class Change>
    void tell(Change&& change) {
        std::scoped_lock hold(lock_);
        change(progress_);
    }

    GenSystems& systems_;
    const Logging log_;
    LDAPSettings settings_;  // these two change only while it does not run
    std::vector<std::string> names_;

    mutable platform::Mutex lock_;
    Progress progress_ GUARDED_BY(lock_);
};

}  // namespace ovx
