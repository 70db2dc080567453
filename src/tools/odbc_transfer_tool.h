#pragma once
#include "tools/tool_job.h"
namespace ovx {

class MailSystem;
struct MailServerSettings;

// Copies the users from "users.ini" to a database's table or back, and loads the registry anew. The side where people
// log in loses nobody and no password: it gets those whom it lacks. The other side becomes as that one is. An empty
// source changes nothing. All edits of accounts must be closed, or else it fails with `accountsDirectoryLocked`. It
// tells its progress by its counters alone.
class AccountToolIniToODBC : public ToolJob {
public:
    explicit AccountToolIniToODBC(MailSystem& system);

    // `settings` name the database and need not be those in force; a start answers what is wrong with them. A user who
    // cannot be written fails alone.
    Status startIniToODBC(const MailServerSettings& settings);
    // The file changes only once the whole table was read. With `merge`, one that is not in use keeps the users whom
    // the table does not have, but not those who were deleted or renamed here.
    Status startODBCToIni(const MailServerSettings& settings, bool merge);

    unsigned getTotalCount() const { return read(counts_).total; }
    unsigned getDoneCount() const { return read(counts_).done; }
    unsigned getFailedCount() const { return read(counts_).failed; }
    unsigned getProcessedCount() const;

    // Who came, went or was left out where they came to: "Added: ann@example.org".
    std::vector<std::string> getChanges() const { return read(changes_); }

    bool hasFailed() const { return !getResult(); }
    Status getResult() const { return read(result_); }  // the last failure; its cause is what the database said

private:
    class Run;
    Status begin(const MailServerSettings& settings, bool toTable, bool merge);
    void forgetRun() override;

    MailSystem& system_;
    struct Counts {
        unsigned total = 0, done = 0, failed = 0;
    } counts_;
    std::vector<std::string> changes_;
    Status result_;
};

}  // namespace ovx
