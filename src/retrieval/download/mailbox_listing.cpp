#include "retrieval/download/mailbox_listing.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "core/text/charsets.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::string_view badList = "Invalid response received (LIST).", badIds = "Invalid response received (UIDL).",
                           otherCount = "Inconsistent email count between UIDL and LIST responses.",
                           otherNumbers = "Inconsistent email numbering between UIDL and LIST responses.";

struct NumberedLine {
    std::uint32_t number;  // 0 when it is none
    std::string_view rest;
};
std::optional<NumberedLine> split(std::string_view line) {
    const auto blank = line.find(' ');
    if (blank == line.npos || blank == 0 || blank + 1 == line.size()) return {};
    return NumberedLine{textToULong(line.substr(0, blank), true), line.substr(blank + 1)};
}
std::string readId(std::string_view text) {  // as the history keeps it
    return isValidUtf8(text) ? std::string(text) : toUtf8(text);
}
}  // namespace

std::string_view MailboxListing::addSizeLine(std::string_view line) {
    if (line == ".") return {};
    if (++sizeLines_ > most) return sizeLines_ > mostLines ? badList : "";
    const auto entry = split(line);
    // With one number for two messages, deleting the one would take the other.
    if (!entry || entry->number == 0 || !numbers_.insert(entry->number).second) return badList;
    Message& message = messages_.emplace_back();
    message.number = entry->number;
    message.size = std::uint64_t(std::max<std::int64_t>(textToInt64(entry->rest), 0));
    return {};
}

std::string_view MailboxListing::addIdLine(std::string_view line) {
    if (line == ".") {
        if (idLines_ < messages_.size()) return otherCount;
        tellTwinsApart();
        return {};
    }
    if (++idLines_ > messages_.size()) return messages_.size() < most || idLines_ > mostLines ? otherCount : "";
    const auto entry = split(line);
    if (!entry) return badIds;
    Message& message = messages_[idLines_ - 1];
    if (entry->number != message.number) return otherNumbers;
    message.id = readId(entry->rest);
    idBytes_ += message.id.size();
    return idBytes_ > mostIdBytes ? badIds : "";
}

std::optional<std::string> MailboxListing::findId(std::string_view reply, std::uint32_t number) {
    const auto answer = split(reply);  // "+OK 5 ID"
    const auto entry = answer ? split(answer->rest) : std::nullopt;
    if (!entry || entry->number != number) return {};
    return readId(entry->rest);
}

// Else the second would count as downloaded with the first, and be deleted unread.
void MailboxListing::tellTwinsApart() {
    struct Twins {
        Message* last;
        unsigned count;
    };
    std::unordered_map<std::string_view, Twins> known;  // looks into the ids of first ones, which stay
    known.reserve(messages_.size());
    for (Message& message : messages_) {
        const auto [place, isFirst] = known.try_emplace(message.id, Twins{&message, 1});
        if (isFirst) continue;
        Twins& twins = place->second;
        std::exchange(twins.last, &message)->hasLaterTwin = true;
        message.id += "\n" + uintToString(++twins.count);
    }
}

}  // namespace ovx
