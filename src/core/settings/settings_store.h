#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/settings/checks.h"
#include "platform/files.h"
#include "platform/mutex.h"

namespace ovx {

// Tells whether a settings file, or a plain list of lines, was written since it was last read or saved.
class FileStamp {
public:
    enum class Change { none, changed, unreadable };
    // Reads the file into `tree` or `lines` when it changed, else leaves them empty. A file that has vanished reads as
    // an empty one, once. One that must hold a tree is damaged, and counts as unreadable, when it holds no byte or
    // lacks the end of a section: somebody may still be writing it.
    Change loadIfChanged(std::string_view path, SettingsFileIni& tree);
    Change loadLinesIfChanged(std::string_view path, std::vector<std::string>& lines);
    platform::Done save(std::string_view path, const SettingsFileIni& tree);
    void keep(platform::FileTime time) { time_ = time; }           // of a file that the owner wrote himself
    platform::Cause whyUnreadable() const { return unreadable_; }  // at the last call; none when it was not
    void forget() { time_ = never; }                               // the next call reads the file

private:
    template <class Take>
    Change readIfChanged(std::string_view path, Take&& take);

    static constexpr platform::FileTime never = INT64_MIN, missing = never + 1;
    platform::FileTime time_ = never;
    platform::Cause unreadable_;
};

// Appends the lines of a text file, each ended by LF or CR LF.
platform::Done loadLines(std::string_view path, std::vector<std::string>& lines);

// The current state of one settings record and the file it lives in. Readers take a snapshot that never changes under
// them; whoever applies settings puts a new one in its place. The record itself is plain data.
template <class Record>
class SettingsStoreIni {
    static_assert(
        requires { static_cast<bool (Record::*)(const Record&) const>(&Record::operator==); },
        "the record inherits its base's ==, which sees only the base's fields");

public:
    std::shared_ptr<const Record> get() const {
        std::scoped_lock hold(lock_);
        return record_;
    }
    void set(Record record) {
        auto next = std::make_shared<const Record>(std::move(record));
        std::scoped_lock hold(lock_);
        record_.swap(next);
    }
    // Fails when the file may be there and cannot be read; the record then stays as it is.
    platform::Done loadIfChanged(std::string_view path) {
        return loadIfChanged(path, [](Record&, const Faults&) { return true; });
    }
    // The same for an owner who tells what could not be used, and completes or refuses what was read. What is refused
    // is read again the next time.
    template <class Accept>
    platform::Done loadIfChanged(std::string_view path, Accept&& accept) {
        std::scoped_lock hold(fileLock_);
        SettingsFileIni tree(true);
        const auto change = stamp_.loadIfChanged(path, tree);
        if (change == FileStamp::Change::changed) {
            Started<Record> next = startWith<Record>(tree);
            const bool isFile = tree.getValueCount() + tree.getSectionCount() > 0;  // else nobody has said anything
            if (accept(next.record, isFile ? next.faults : Faults()))
                set(std::move(next.record));
            else
                stamp_.forget();
        }
        return stamp_.whyUnreadable();
    }
    platform::Done save(std::string_view path, bool encryptPasswords) {
        std::scoped_lock hold(fileLock_);
        SettingsFileIni tree(true);
        writeFields(tree, *get(), {encryptPasswords});
        return stamp_.save(path, tree);
    }
    // A record read from a file starts from its defaults.
    static Record read(const SettingsFileIni& tree) {
        Record record;
        readRecord(tree, record);
        return record;
    }

private:
    platform::Mutex fileLock_;  // held while the file is read or written; taken before lock_
    FileStamp stamp_ GUARDED_BY(fileLock_);
    mutable platform::Mutex lock_;
    std::shared_ptr<const Record> record_ GUARDED_BY(lock_) = std::make_shared<const Record>();
};

}  // namespace ovx
