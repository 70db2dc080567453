#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "access/imap4/imap4_fetch_items.h"
#include "access/imap4/imap4_known_messages.h"
#include "access/imap4/imap4_search_keys.h"
#include "core/result.h"
#include "message/mime/message_lines.h"
namespace ovx {

// What a session tells of stored messages: the values that FETCH asks for, and whether SEARCH means them. It reads no
// more of a file than an answer needs, and keeps the last one open for the next question.
class IMAP4MailSearch {
public:
    using OpenFile = std::function<bool(const MailState& mail, MessageLines& file)>;
    IMAP4MailSearch(IMAP4KnownMessages& known, OpenFile openFile) : known_(known), openFile_(std::move(openFile)) {}

    // --- Values as they stand in an answer, with their names. Those of the second group need the message's file and
    // fail when it cannot be opened.
    static std::string renderFlags(MailFlags flags);
    static std::string renderInternalDate(const MailState& mail);
    static std::string renderRfc822Size(const MailState& mail);
    static std::string renderUid(const MailState& mail);

    Result<std::string> renderEnvelope(const MailState& mail);
    Result<std::string> renderBody(const MailState& mail);
    Result<std::string> renderBodyStructure(const MailState& mail);

    // --- Texts of a message, of any size: first where they are, then their bytes.
    struct Literal {
        std::vector<FileRange> ranges = {};
        bool isHeader = false;       // goes out in whole lines, with blanks for control characters and 8-bit bytes
        std::string_view tail = {};  // behind the ranges
        std::uint64_t skip = 0;      // how much of it all is left out at the front
        std::uint64_t size = 0;      // how much is left then
    };
    // No literal when the message has no such section: its value is NIL.
    Result<std::optional<Literal>> renderBodySection(const MailState& mail, const IMAP4FetchItem& item);
    // Hands out exactly as many bytes as the literal's size says; false when that was not possible or `sink` said so.
    using Sink = std::function<bool(std::string_view bytes)>;
    [[nodiscard]] bool writeLiteral(const Literal& literal, const Sink& sink);

    // --- SEARCH. Keys that ask for the text of a message whose file cannot be opened do not match it.
    bool matchesCriteria(const MailState& mail, const std::vector<IMAP4SearchKey>& keys);

    void endReading();  // when a command is done

private:
    Status open(const MailState& mail);
    Result<std::shared_ptr<const IMAP4Structure>> getStructure(const MailState& mail);
    std::uint64_t seekBody();  // where it begins
    Literal selectHeaderLines(const IMAP4FetchItem& item);
    static std::optional<Literal> findPartSection(const IMAP4Structure& structure, std::string_view section);
    bool writeHeaderLines(const FileRange& range, const Sink& give);

    // The keys from `next` on: all of them, or one of the next two. `isAsked` is false when the answer is known
    // already.
    struct Place {
        std::size_t next = 0;
        int depth = 0;
    };
    bool matchesKeys(const MailState& mail, const std::vector<IMAP4SearchKey>& keys, Place& place, bool either,
                     bool isAsked);
    bool matches(const MailState& mail, const IMAP4SearchKey& key);
    bool matchesSentDay(const MailState& mail, const IMAP4SearchKey& key);
    bool searchHeaderField(const MailState& mail, const IMAP4SearchKey& key);
    bool searchText(const MailState& mail, const IMAP4SearchKey& key);
    bool containsText(const CaselessSearch& words);

    IMAP4KnownMessages& known_;
    OpenFile openFile_;
    MessageLines file_;   // of the message that was asked about last
    std::string opened_;  // which one that is
};

}  // namespace ovx
