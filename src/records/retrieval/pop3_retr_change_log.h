#pragma once
#include <string_view>
#include <vector>

#include "records/retrieval/pop3_retr_connection.h"
namespace ovx {

// What an editor did to a list of remote mailboxes. Once the list is saved, the download histories follow: one whose
// mailbox got other login data keeps its history, a removed one loses it.
class POP3RetrChangeLog {
public:
    static constexpr std::size_t most = 1000;  // further changes are not recorded

    void recordAdded(const POP3RetrConnection&) {}  // there is no history yet
    void recordChanged(const POP3RetrConnection& before, const POP3RetrConnection& after);
    void recordRemoved(const POP3RetrConnection& connection);
    void clear() { changes_.clear(); }
    bool empty() const { return changes_.empty(); }
    bool operator==(const POP3RetrChangeLog&) const = default;

    // Moves and deletes the state files below `stateRoot` and empties the log.
    void applyToStateFiles(std::string_view stateRoot);

private:
    struct Change {
        POP3RetrConnection before, after;
        bool removed = false;
        bool operator==(const Change&) const = default;
    };
    std::vector<Change> changes_;
};

}  // namespace ovx
