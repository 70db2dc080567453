#pragma once
#include <string>
#include <vector>

#include "core/not_compared.h"
#include "records/accounts/group.h"
#include "records/retrieval/pop3_retr_connection.h"
namespace ovx {

// An account's remote mailboxes, in their owner's order; the file "pop3retr.ini".
class POP3RetrUser {
public:
    bool operator==(const POP3RetrUser&) const = default;
    void applyGroupLimit(const Group& group) { maximum_ = group.maxPOP3Retrs; }

    const std::vector<POP3RetrConnection>& connections() const { return connections_; }
    unsigned enabledConnectionCount() const;
    std::string connectionListText(std::size_t index, bool withState) const;  // with its number, for lists
    Status hasRoom() const;
    Status validate() const;

    // What is refused changes nothing. The limit counts only when one is added.
    Status addConnection(const POP3RetrConnection& connection);
    Status updateConnection(const POP3RetrConnection& connection, std::size_t index);
    bool removeConnection(std::size_t index);  // false when there is none

    // The file itself holds a section "-" for each.
    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("", r);
    }

private:
    friend void readValue(const SettingsFileIni& file, std::string_view key, POP3RetrUser& list);
    friend void setItems(POP3RetrUser& list, std::vector<POP3RetrConnection> items) {
        list.connections_ = std::move(items);
    }
    bool isKnown(const POP3RetrConnection& connection, std::size_t except) const;

    NotCompared<unsigned> maximum_ = 3;
    std::vector<POP3RetrConnection> connections_;
};
inline const std::vector<POP3RetrConnection>& itemsOf(const POP3RetrUser& list) { return list.connections(); }
void readValue(const SettingsFileIni& file, std::string_view key, POP3RetrUser& list);  // leaves out what is invalid
void writeValue(SettingsFileIni& file, std::string_view key, const POP3RetrUser& list, const WriteOptions& options);

}  // namespace ovx
