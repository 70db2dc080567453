#pragma once
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "access/imap4_fetch_items.h"
#include "access/imap4_known_messages.h"
#include "access/imap4_search_keys.h"
#include "core/result.h"
#include "message/message_lines.h"
namespace ovx {

// What a session tells of stored messages: the values that FETCH asks for, and whether SEARCH means them. It reads no
// more of a file than an answer needs, and keeps the last one open for the next question.
class IMAP4MailSearch {
public:
    // Finds the file of a message that has another name than when it was listed.
    using FindFile = std::function<std::string(const MailState& mail)>;
    IMAP4MailSearch(IMAP4KnownMessages& known, FindFile findFile) : known_(known), findFile_(std::move(findFile)) {}

    // --- Values as they stand in the answer, with their names. A message whose file cannot be opened has none.
    static std::string renderFlags(MailFlags flags);
    static std::string renderInternalDate(const MailState& mail);
    static std::string renderRfc822Size(const MailState& mail);
    static std::string renderUid(const MailState& mail);
    Result<std::string> renderEnvelope(const MailState& mail);
    Result<std::string> renderBody(const MailState& mail);
    Result<std::string> renderBodyStructure(const MailState& mail);

    // --- Texts of the message, of any size: where they are, and then their bytes.
    struct Literal {
        std::vector<FileRange> ranges;
        std::uint64_t size = 0;
        bool isHeader = false;       // control characters and bytes above 127 are sent as blanks
        std::string_view tail = {};  // behind the ranges
        std::uint64_t skipped = 0;   // at its front, which the size does not count
    };
    // Without a literal the message has no such section: its value is NIL.
    Result<std::optional<Literal>> renderBodySection(const MailState& mail, const IMAP4FetchItem& item);
    using Sink = std::function<bool(std::string_view bytes)>;  // false stops
    // Hands out exactly as many bytes as announced; false when that was not possible.
    [[nodiscard]] bool writeLiteral(const Literal& literal, const Sink& sink);

    // --- SEARCH. A message whose file cannot be opened matches no question about its text.
    bool matchesCriteria(const MailState& mail, const std::vector<IMAP4SearchKey>& keys);

    void endReading();  // after each command

private:
    Status open(const MailState& mail);
    Result<std::shared_ptr<const IMAP4Structure>> getStructure(const MailState& mail);
    std::uint64_t measureHeader();
    Literal selectHeaderLines(const IMAP4FetchItem& item);
    std::optional<Literal> findPartSection(const IMAP4Structure& structure, std::string_view section) const;

    bool matches(const MailState& mail, const IMAP4SearchKey& key);
    bool matchesAny(const MailState& mail, const std::vector<IMAP4SearchKey>& keys, std::size_t& index, int depth);
    bool matchesSentDay(const MailState& mail, const IMAP4SearchKey& key);
    bool searchHeaderField(const MailState& mail, const IMAP4SearchKey& key);
    bool searchText(const MailState& mail, const TextFinder& words, bool bodyOnly);

    IMAP4KnownMessages& known_;
    FindFile findFile_;
    MessageLines file_;   // of the message that was asked about last
    std::string opened_;  // which one that is
    std::uint64_t fileSize_ = 0;
};

}  // namespace ovx
