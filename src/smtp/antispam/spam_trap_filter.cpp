/*
 * Keeps a set of client addresses in memory and merges it with a text file that has one address
 * per line. A new address goes into the full set and into a second set of pending ones. Loading
 * and saving both build the full set anew from the file, so the pending set is what carries over
 * the additions that the file lacks.
 */
#include "smtp/antispam/spam_trap_filter.h"

#include "core/settings/settings_store.h"
namespace ovx {

bool SPAMTrapFilter::isTrapped(const IPAddress& client) const {
    std::scoped_lock hold(lock_);
    return addresses_.contains(client);
}

void SPAMTrapFilter::addIP(const IPAddress& client) {
    std::scoped_lock hold(lock_);
    // An address that is known already does not become pending again, or the next save would put
    // back one that somebody took out of the file.
    if (addresses_.insert(client).second) pending_.insert(client);
}

std::size_t SPAMTrapFilter::recordCount() const {
    std::scoped_lock hold(lock_);
    return addresses_.size();
}

bool SPAMTrapFilter::isLoaded() const {
    std::scoped_lock hold(lock_);
    return loaded_;
}

// Lines that are no addresses are skipped.
platform::Done SPAMTrapFilter::readFile(std::string_view path, Addresses& addresses) {
    std::vector<std::string> lines;
    if (const platform::Done read = loadLines(path, lines); !read && !read.isAbsent()) return read;
    for (const std::string& line : lines)
        if (IPAddress address; address.parse(line)) addresses.insert(address);
    return {};
}

platform::Done SPAMTrapFilter::load(std::string_view path) {
    std::scoped_lock file(fileLock_);
    // The time is read before the content, so that a change made in between looks newer and the
    // next save reads the file again.
    const platform::FileTime time = platform::lastWriteTime(path).value_or(0);
    Addresses addresses;
    const platform::Done readable = readFile(path, addresses);
    std::scoped_lock hold(lock_);
    addresses.insert(pending_.begin(), pending_.end());
    addresses_.swap(addresses);
    // A failed read leaves just the pending addresses in the list. With this flag off, save() will
    // not replace the file by that short list.
    loaded_ = readable;
    fileTime_ = readable ? time : 0;
    return readable;
}

SaveOutcome SPAMTrapFilter::save(std::string_view path) {
    std::scoped_lock file(fileLock_);
    Addresses added;
    {
        std::scoped_lock hold(lock_);
        if (!loaded_) return Saved::unchanged;
        added = pending_;
    }
    const auto time = platform::lastWriteTime(path);
    // A time that cannot be read counts as unchanged.
    if (added.empty() && time.value_or(fileTime_) == fileTime_) return Saved::unchanged;

    // The file as it is now, with what people changed there, and what came since it was last written.
    Addresses addresses;
    if (const platform::Done read = readFile(path, addresses); !read) return read.cause();
    addresses.insert(added.begin(), added.end());
    std::string content;
    for (const IPAddress& address : addresses) content += address.toString() + "\r\n";
    const auto written = platform::replaceFile(path, content);
    if (!written) return written.cause();

    std::scoped_lock hold(lock_);
    // What addIP() brought during the file work was not in the copy, so it stays pending for the
    // next save.
    for (const IPAddress& address : added) pending_.erase(address);
    addresses.insert(pending_.begin(), pending_.end());  // meanwhile
    addresses_.swap(addresses);
    fileTime_ = *written;
    return Saved::written;
}

void SPAMTrapFilter::clear() {
    std::scoped_lock file(fileLock_);
    std::scoped_lock hold(lock_);
    addresses_.clear();
    pending_.clear();
    loaded_ = false;
    fileTime_ = 0;
}

}  // namespace ovx
