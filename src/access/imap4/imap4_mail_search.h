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

    // --- Values as they stand in an answer, with their names. Those of the second group need the message's file, and
    // fail with `uidDoesNotExist` when it is gone, with `accountAccessFailed` when it cannot be read.
    static std::string renderFlags(MailFlags flags);
    static std::string renderInternalDate(const MailState& mail);
    static std::string renderRfc822Size(const MailState& mail);
    static std::string renderUid(const MailState& mail);

    Result<std::string> renderEnvelope(const MailState& mail);
    Result<std::string> renderBody(const MailState& mail);
    Result<std::string> renderBodyStructure(const MailState& mail);

    // --- Texts of a message, of any size: first where they are, then their bytes.
    struct Literal {
        FileRange range = {};
        const IMAP4FetchItem* fields = nullptr;  // in place of a range: the item that selects fields of the header
        std::uint64_t skip = 0;                  // how much of it all is left out at the front
        std::uint64_t size = 0;                  // how much is left then
    };
    // No literal when the message has no such section: its value is NIL.
    Result<std::optional<Literal>> renderBodySection(const MailState& mail, const IMAP4FetchItem& item);
    // Hands out exactly as many bytes as the literal's size says; false when that was not possible or `sink` said so.
    using Sink = std::function<bool(std::string_view bytes)>;
    [[nodiscard]] bool writeLiteral(const Literal& literal, const Sink& sink);

    // --- SEARCH. It fails like the values above when the answer depends on a file that is not to be had.
    struct Candidate {
        const MailState& mail;
        std::uint32_t number;
        bool isLast;  // of its folder
    };
    Result<bool> matchesCriteria(const Candidate& candidate, const IMAP4SearchKey& key);

    void endReading();  // when a command is done

private:
    Status openAtStart(const MailState& mail);
    Status unreadable() const { return {MessageId::accountAccessFailed, file_.cause()}; }
    Result<std::shared_ptr<const IMAP4Structure>> getStructure(const MailState& mail);
    std::uint64_t skipHeader();  // answers where the body begins
    Result<std::optional<Literal>> findSection(const MailState& mail, const IMAP4FetchItem& item);
    static std::optional<FileRange> findPartSection(const IMAP4Structure& structure, std::string_view section);
    bool writeFields(const IMAP4FetchItem& item, const Sink& sink);

    using ValueTest = std::function<bool(std::string_view value)>;
    Result<bool> matchesSentDay(const MailState& mail, const IMAP4SearchKey& key);
    Result<bool> searchHeaderField(const MailState& mail, std::string_view name, const ValueTest& test);
    Result<std::shared_ptr<const IMAP4KnownMessages::Fields>> getUsualFields(const MailState& mail);  // null: too long
    Result<bool> searchText(const MailState& mail, const IMAP4SearchKey& key);

    IMAP4KnownMessages& known_;
    OpenFile openFile_;
    MessageLines file_;   // of the message that was asked about last
    std::string opened_;  // which one that is
};

}  // namespace ovx
