#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "core/files/file_note.h"
#include "core/time/date_time.h"
#include "records/retrieval/pop3_retr_connection.h"
namespace ovx {

// The download history of one remote mailbox: what became of each message that its server lists, by the server's own
// identifier. A session loads it, marks what it sees and does, drops what the server no longer has, and saves it.
// clang-format off
class POP3RetrServerState {
public:
    static constexpr std::size_t most = 500000;  // further messages look new to every session

    // Where the history of a mailbox lives below its root. It depends on host, user and password alone.
    static std::string stateFolderName(const POP3RetrConnection& connection);
    static std::string stateFileName(const POP3RetrConnection& connection);
    static std::string statePath(std::string_view stateRoot, const POP3RetrConnection& connection);

    // A missing file is an empty history. It fails when it cannot be looked at or read.
    platform::Done load(std::string_view path);
    // The folder must exist. When it fails the old file stays. A few changes are appended.
    platform::Done save(std::string_view path) const;
    bool hasUnsavedChanges() const { return isChanged_; }  // since it was loaded, or called saved
    void markSaved();

    void clearSeenMarks();
    void markSeen(std::string_view uidl, DateTime now);
    // With `isToStay` it is never deleted there: not everybody has it.
    void markDownloaded(std::string_view uidl, DateTime now, bool isToStay = false);
    // For a message that is about to be handed over: what says in the file, which was loaded or saved before, that it
    // has come. Whoever makes the message safe writes it, so that no crash brings it again. `markNoted` follows.
    FileNote noteDownloaded(std::string_view uidl, DateTime now, bool isToStay) const;
    void markNoted(std::string_view uidl, DateTime now, bool isToStay);
    void recordFailedDownload(std::string_view uidl, DateTime now);
    void pruneUnseen();

    struct Entry {
        DateTime firstSeenTime, downloadedTime;  // local; zero while it was not downloaded
        bool isDownloaded = false;
        bool isToStay = false;
        bool seen = false;  // by this session; not stored
        std::uint32_t failedDownloadCount = 0;
        bool hasFailedNow = false;  // in this session; not stored

        void come(DateTime now, bool toStay);
        bool operator==(const Entry&) const = default;

        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("firstseentime",       r.firstSeenTime);
            field("downloadedtime",      r.downloadedTime);
            field("isdownloaded",        r.isDownloaded);
            field("istostay",            r.isToStay);
            field("faileddownloadcount", r.failedDownloadCount);
        }
    };
    const Entry* find(std::string_view uidl) const;
    std::size_t size() const { return entries_.size(); }

private:
    // Identifiers that differ only in letter case are two messages, side by side in the file.
    struct Order {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const;
    };
    Entry* findOrAdd(std::string_view uidl, DateTime now);  // null when there are too many
    static FileNote noteFor(std::string_view path, const SettingsFileIni& added);
    void noteChange(std::string_view uidl);

    std::string path_;  // of the file that was loaded
    std::map<std::string, Entry, Order> entries_;
    bool isChanged_ = false;
    std::set<std::string, std::less<>> appendable_;  // what has changed, while that alone need be written
    bool needsWholeFile_ = true;
};
// clang-format on

}  // namespace ovx
