#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "tools/tool_job.h"
namespace ovx {

class MailSystem;

struct CleanupEntry {
    std::string path;  // of a folder with its closing "\"
    bool selected = false;
    bool operator==(const CleanupEntry&) const = default;
};

// Finds what lies in the account root and the LDAP folder and belongs to nobody, and deletes what an administrator
// selects of it. It tells its progress by its counters alone.
class AccountToolCleanup : public ToolJob {
public:
    explicit AccountToolCleanup(MailSystem& system);

    // With `reload` the registry is read anew first. False, with the reasons in `errors`, when that fails and while
    // domains, users or lists could never be read.
    bool startScan(bool reload, std::vector<MessageId>& errors);
    // Asks about each selected entry again before it goes. Afterwards the lists hold what stays: what was not selected,
    // is no orphan, lies elsewhere, could not be deleted, or was not reached before a stop.
    Status startDelete();

    bool isFinished() const { return !isRunning(); }
    bool isScanFinished() const { return isFinished() && !read(isDeleting_); }
    bool isDeleteFinished() const { return isFinished() && read(isDeleting_); }

    unsigned getScannedDirCount() const { return read(counts_).scannedDirs; }
    unsigned getFoundDirCount() const { return read(counts_).foundDirs; }
    unsigned getFoundFileCount() const { return read(counts_).foundFiles; }
    unsigned getDeletedDirCount() const { return read(counts_).deletedDirs; }
    unsigned getDeletedFileCount() const { return read(counts_).deletedFiles; }

    // During a run the lists are empty and cannot be changed. What is found or added is selected.
    std::vector<CleanupEntry> getDirEntries() const { return read(dirs_); }
    std::vector<CleanupEntry> getFileEntries() const { return read(files_); }
    void setDirSelected(std::size_t index, bool selected) { select(dirs_, index, selected); }
    void setFileSelected(std::size_t index, bool selected) { select(files_, index, selected); }
    void addDirEntry(std::string_view path) { add(dirs_, path); }
    void addFileEntry(std::string_view path) { add(files_, path); }

private:
    using Entries = std::vector<CleanupEntry>;
    class Scan;
    class Orphans;
    void select(Entries& list, std::size_t index, bool selected);
    void add(Entries& list, std::string_view path);
    void deleteSelected(Entries dirs, Entries files);

    MailSystem& system_;
    bool isDeleting_ = false;
    struct Counts {
        unsigned scannedDirs = 0, foundDirs = 0, foundFiles = 0, deletedDirs = 0, deletedFiles = 0;
    } counts_;
    Entries dirs_, files_;
};

}  // namespace ovx
