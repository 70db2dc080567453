#pragma once
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "core/files/shared_flush.h"
#include "message/email.h"
#include "platform/clock.h"
namespace ovx {

// What the sorter knows of an accepted message besides the message.
struct SortingRecord {
    std::string source;             // who handed it in
    bool filter = false;            // it is to pass the filters
    bool isFiltered = false;        // it has passed loop protection and the filters
    unsigned depth = 0;             // 0 for what was handed in; what routing creates lies one deeper than its cause
    unsigned generated = 0;         // messages that its submission had caused when it was made
    std::int64_t failingSince = 0;  // UTC; since when its local recipients resist, 0 when they do not

    bool operator==(const SortingRecord&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("source", r.source);
        field("filter", r.filter);
        field("isfiltered", r.isFiltered);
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
        Place(Place&& other) noexcept : spool_(other.spool_), name_(std::move(other.name_)) { other.spool_ = nullptr; }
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
    };

    // The folder "accepted\" below the configuration root, which is known before anything is asked.
    explicit AcceptedMailSpool(const std::string& root) : root_(root) {}

    // Every message that nobody has, the oldest first.
    std::vector<Place> takeAll();

    // Keeps all of the messages or none. They are safe when it answers.
    struct Item {
        const Email* mail;
        const SortingRecord* record;
        bool routingBegins = false;  // as `beginRouting` would say right after
    };
    [[nodiscard]] std::vector<Place> add(const std::vector<Item>& items);
    // Another state of the same message. False when the old one stays.
    [[nodiscard]] bool replace(Place& place, const Email& mail, const SortingRecord& record);
    void remove(Place place);

    // How often a routing of this message began and never came to an end, by whatever ended the process.
    unsigned countRoutings(const Place& place) const;
    void beginRouting(const Place& place);  // one more
    void endRouting(const Place& place);    // forgets them all

    struct Loaded {
        enum class Outcome { yes, notNow, damaged } outcome = Outcome::notNow;
        EmailPtr mail;
        SortingRecord record;
    };
    Loaded load(const Place& place) const;
    void setAside(Place place);  // for a person to look at

private:
    std::string folder() const { return root_ + "accepted\\"; }
    std::string pathOf(const std::string& name) const { return folder() + name; }
    Place takeFreeFile();
    Place makeFile();
    Place put(const Item& item);
    [[nodiscard]] bool write(const Place& place, const Item& item) const;
    void setState(const Place& place, char state) const;

    const std::string& root_;
    SharedFlush folderFlush_;
    std::mutex lock_;                       // guards what follows
    std::unordered_set<std::string> held_;  // names that somebody has a right to
    std::vector<std::string> free_;         // files without a message; the one used last is the last
};

}  // namespace ovx
