#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "core/files/shared_flush.h"
#include "message/email.h"
#include "platform/clock.h"
#include "platform/crash_tally.h"
#include "platform/mutex.h"
namespace ovx {

// How far an accepted message has come. It only ever moves down this list.
enum class SortingStage : unsigned {
    accepted,        // nothing has been done
    counted,         // loop protection has let it pass
    described,       // it carries its sender's card
    contentChecked,  // it has passed the content rules, and the scanners are still to come
    scanned,         // the other way round
    filtered,        // whoever is on its envelope still waits for it
    served,          // nobody does; only what it caused may not be safe yet
};
void readValue(const SettingsFileIni& file, std::string_view key, SortingStage& value);
void writeValue(SettingsFileIni& file, std::string_view key, SortingStage value, const WriteOptions&);

// What the sorter knows of an accepted message besides the message.
struct SortingRecord {
    std::string source;   // who handed it in
    bool filter = false;  // it is to pass the filters
    SortingStage stage = SortingStage::accepted;
    unsigned depth = 0;             // 0 for what was handed in; what routing creates lies one deeper than its cause
    unsigned generated = 0;         // messages that its submission had caused when it was made
    std::int64_t failingSince = 0;  // UTC; since when it gets no further, 0 when it does

    bool operator==(const SortingRecord&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("source", r.source);
        field("filter", r.filter);
        field("stage", r.stage);
        field("depth", r.depth);
        field("generated", r.generated);
        field("failingsince", r.failingSince);
    }
};

// The messages that were accepted and did not yet reach everybody: each with its envelope in one file, so that one
// flush makes both safe. Files are used again and again: a flush is many times quicker where neither a folder nor the
// size of a file changes. Any thread may call it.
class AcceptedMailSpool {
public:
    // The right to one of the files. Whoever drops it leaves its message for the next `takeAll`.
    class Place {
    public:
        Place() = default;
        Place(Place&& other) noexcept { *this = std::move(other); }
        Place& operator=(Place&& other) noexcept;
        ~Place() { release(); }
        explicit operator bool() const { return spool_ != nullptr; }
        const std::string& name() const { return name_; }

    private:
        friend class AcceptedMailSpool;
        Place(AcceptedMailSpool& spool, std::string name) : spool_(&spool), name_(std::move(name)) {}
        void release();
        AcceptedMailSpool* spool_ = nullptr;
        std::string name_;
        // Whoever had its message before may have delivered it. That goes with the message, from file to file.
        bool mayHaveArrived_ = false;
    };

    // The folder "accepted\" below the configuration root, which is known before anything is asked.
    explicit AcceptedMailSpool(const std::string& root) : root_(root) {}

    // Every message that nobody has, the oldest first, and every file that may hold one and cannot be opened.
    platform::Outcome<std::vector<Place>> takeAll();

    // Keeps all of the messages or none. They are safe when it answers.
    struct Item {
        const Email* mail;
        const SortingRecord* record;
        std::string partOf = {};  // a digest of what it was taken from; it means nothing while that is there
    };
    platform::Outcome<std::vector<Place>> add(const std::vector<Item>& items);
    // Another state of the same message. When it fails the old one stays.
    platform::Done replace(Place& place, const Email& mail, const SortingRecord& record);
    void remove(Place place);
    // Several messages in place of one, whenever the process ends: until all of them are safe, it alone counts.
    platform::Outcome<std::vector<Place>> divide(Place& place, const std::vector<Item>& parts);

    struct Loaded {
        enum class Outcome { yes, notNow, gone, damaged } outcome;
        std::string trouble = {};  // why not now
        EmailPtr mail = {};
        SortingRecord record = {};
    };
    Loaded load(const Place& place) const;
    std::optional<EmailEnvelope> readEnvelope(const Place& place) const;  // also of a damaged file, as far as it goes
    FileNote readNoteOnceSafe(const Place& place) const;                  // an empty one when there is none
    // Where the note of a message was written that is about to leave its file: after a power cut nothing else says that
    // it has come.
    platform::Done makeNotesSafe(const std::string& file) { return noteFlushes_.flush(file); }
    std::int64_t getSizeKb(const Place& place) const;   // of the message; 0 when it cannot be read
    platform::Done setAside(const Place& place) const;  // for a person to look at

    // What came of earlier tries, in this process or others.
    struct History {
        unsigned cutShort = 0;  // times that it was loaded and not put back, by whatever ended the process
        unsigned crashes = 0;   // times that the very thread which worked on it ended the process
    };
    History readHistory(const Place& place) const;
    platform::CrashTally watchForCrash(const Place& place) const;  // keep it while working on the message
    void countCrash(Place& place) const;                           // where the process goes on without it
    void putBack(const Place& place) const;                        // after a `load` that left the file as it is

private:
    std::string folder() const { return root_ + "accepted\\"; }
    std::string pathOf(const Place& place) const { return folder() + place.name(); }
    void removeUnfinishedParts(std::vector<Place>& all);
    std::optional<SettingsFileIni> fieldsOf(const Place& place) const;
    platform::Outcome<Place> takeFreeFile();
    platform::Outcome<Place> makeFile();
    platform::Outcome<Place> writeInto(platform::Outcome<Place> place, const Item& item) const;

    const std::string& root_;
    SharedFlush folderFlush_;
    GatheredFlushes noteFlushes_;
    platform::Mutex lock_;
    std::unordered_set<std::string> held_ GUARDED_BY(lock_);  // names that somebody has a right to
    std::vector<std::string> free_ GUARDED_BY(lock_);         // files without a message; the one used last is the last
};

}  // namespace ovx
