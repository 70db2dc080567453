#include "records/retrieval/pop3_retr_user.h"

#include <algorithm>
namespace ovx {

unsigned POP3RetrUser::enabledConnectionCount() const {
    return unsigned(std::count_if(connections_.begin(), connections_.end(),
                                  [](const POP3RetrConnection& connection) { return connection.enabled; }));
}
std::string POP3RetrUser::connectionListText(std::size_t index, bool withState) const {
    return std::to_string(index + 1) + " - " + connections_[index].describe(withState);
}
Status POP3RetrUser::hasRoom() const {
    return connections_.size() < maximum_ ? Status() : Status(MessageId::maxPop3RetrReached);
}
Status POP3RetrUser::validate() const {
    for (const POP3RetrConnection& connection : connections_)
        if (const Status valid = connection.validate(); !valid) return valid;
    return {};
}
bool POP3RetrUser::isKnown(const POP3RetrConnection& connection, std::size_t except) const {
    for (std::size_t i = 0; i < connections_.size(); ++i)
        if (i != except && connections_[i].isSameRemoteAccount(connection)) return true;
    return false;
}

Status POP3RetrUser::addConnection(const POP3RetrConnection& connection) {
    if (const Status valid = connection.validate(); !valid) return valid;
    if (const Status room = hasRoom(); !room) return room;
    if (isKnown(connection, connections_.size())) return MessageId::pop3RetrAlreadyExists;
    connections_.push_back(connection);
    return {};
}
Status POP3RetrUser::updateConnection(const POP3RetrConnection& connection, std::size_t index) {
    if (const Status valid = connection.validate(); !valid) return valid;
    if (index >= connections_.size()) return MessageId::pop3RetrDoesNotExist;
    if (isKnown(connection, index)) return MessageId::pop3RetrAlreadyExists;
    connections_[index] = connection;
    return {};
}
bool POP3RetrUser::removeConnection(std::size_t index) {
    if (index >= connections_.size()) return false;
    connections_.erase(connections_.begin() + std::ptrdiff_t(index));
    return true;
}

void readValue(const SettingsFileIni& file, std::string_view, POP3RetrUser& list) {
    list.connections_.clear();
    for (std::size_t i = 0; i < file.getSectionCount(); ++i) {
        POP3RetrConnection connection;
        readRecord(file.getSectionAt(i), connection);
        if (connection.validate()) list.connections_.push_back(std::move(connection));
    }
}
void writeValue(SettingsFileIni& file, std::string_view, const POP3RetrUser& list, const WriteOptions& options) {
    for (const POP3RetrConnection& connection : list.connections())
        writeFields(*file.addSection("-"), connection, options);
}

}  // namespace ovx
