#pragma once
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/ip_address.h"
#include "platform/files.h"
#include "platform/mutex.h"
#include "smtp/antispam/save_outcome.h"
namespace ovx {

// The addresses of clients that wrote to a spam trap, a recipient that nobody honest knows. People may edit the file
// while the server runs: what they add or remove counts from the next save on. Any thread may call it; only the file
// work of a save happens without the lock.
class SPAMTrapFilter {
public:
    bool isTrapped(const IPAddress& client) const;
    void addIP(const IPAddress& client);

    std::size_t recordCount() const;
    bool isLoaded() const;
    platform::Done load(std::string_view path);  // a missing file is an empty list
    SaveOutcome save(std::string_view path);     // when it is loaded, and the list or the file has changed
    void clear();                                // forgets everything and counts as not loaded

private:
    using Addresses = std::set<IPAddress>;
    static platform::Done readFile(std::string_view path, Addresses& addresses);

    platform::Mutex fileLock_;  // held while the file is read or written; taken before lock_
    platform::FileTime fileTime_ GUARDED_BY(fileLock_) = 0;  // of the file as last read or written

    mutable platform::Mutex lock_;
    Addresses addresses_ GUARDED_BY(lock_);
    Addresses pending_ GUARDED_BY(lock_);  // those that the file does not have yet
    bool loaded_ GUARDED_BY(lock_) = false;
};

}  // namespace ovx
