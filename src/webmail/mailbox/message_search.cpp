#include "webmail/mailbox/message_search.h"

#include <algorithm>

#include "core/text/caseless_search.h"
#include "core/text/charsets.h"
#include "message/html/html_text.h"
#include "message/mime/encoded_words.h"
#include "platform/letters.h"
#include "store/stored_message.h"
#include "webmail/session/message_parts.h"
namespace ovx {
namespace {

// Whether a header says that the text does not stand in its file as people read it.
bool saysEncoded(std::string_view headerLine) {
    static const CaselessSearch signs[] = {CaselessSearch("base64"),     CaselessSearch("quoted-"),
                                           CaselessSearch("multipart/"), CaselessSearch("message/"),
                                           CaselessSearch("text/html"),  CaselessSearch("iso-2022-"),
                                           CaselessSearch("name")};
    return std::ranges::any_of(signs, [&](const CaselessSearch& sign) { return sign.isIn(headerLine); });
}

// What people see of a header. The rest has words like "date" and "transfer" in every message.
constexpr std::string_view seenFields[] = {"from", "sender", "reply-to", "to", "cc", "bcc", "subject"};

class Searcher {
public:
    Searcher(AccountControl& account, std::string_view text)
        : account_(account), search_(platform::foldCase(text)), isAscii_(!containsNonAscii(text)) {}

    bool isInSubject(const MailState& mail) { return isIn(readHeader(mail).getDecodedSubject()); }

    bool isInHeader(const MailState& mail) { return openStoredMessage(account_, mail, lines_) && isInSeenFields(mail); }

    // In blocks, which is much faster than by lines. Only what is encoded is read once more, as people see it.
    bool isAnywhere(const MailState& mail) {
        if (!openStoredMessage(account_, mail, lines_)) return false;
        if (isInSeenFields(mail)) return true;
        if (isEncoded_) return isInTexts(mail);
        const std::size_t overlap = search_.part().size() - 1;
        std::string seam;
        for (std::string_view block; !(block = lines_.nextBytes()).empty();) {
            if (needsFolding(block)) return isInTexts(mail);
            if (search_.isIn(seam += block.substr(0, overlap)) || search_.isIn(block)) return true;
            seam = block.substr(block.size() - std::min(overlap, block.size()));
        }
        return false;
    }

private:
    static constexpr std::size_t longestText = 4 << 20;  // of each part

    // For a text in ASCII only where the Turkish "İ" or "ı" stands for an "i": that saves most of the time.
    bool needsFolding(std::string_view text) const {
        return isAscii_ ? containsText(text, "İ") || containsText(text, "ı") : containsNonAscii(text);
    }
    bool isIn(std::string_view text) const {
        return needsFolding(text) ? search_.isIn(platform::foldCase(text)) : search_.isIn(text);
    }
    const MailReader& readHeader(const MailState& mail) {
        if (!header_.readFile(mail.getPath())) header_.readFile(account_.findMailFile(mail));
        return header_;
    }
    // When it is in none, the text follows.
    bool isInSeenFields(const MailState& mail) {
        isEncoded_ = false;
        std::string field;
        for (std::string_view line; lines_.next(line) && !line.empty();) {
            isEncoded_ |= saysEncoded(line);
            if (!startsWithBlank(line) && isInField(mail, std::exchange(field, {}))) return true;
            field.append(field.empty() ? "" : " ").append(trim(line));  // which often begins with a tab
        }
        return isInField(mail, std::move(field));
    }
    bool isInField(const MailState& mail, std::string field) {
        const auto nameEnd = std::min(field.find(':'), field.size());
        const auto isName = [&](std::string_view name) {
            return equalsNoCase(name, std::string_view(field).substr(0, nameEnd));
        };
        if (std::ranges::none_of(seenFields, isName)) return false;
        field.erase(0, nameEnd + 1);
        if (!decodeEncodedWords(field) && (!isValidUtf8(field) || containsText(field, "\x1B")))
            field = readHeader(mail).rawToUtf8(std::move(field));
        ensureUtf8(field);
        return isIn(field);
    }
    bool isInTexts(const MailState& mail) {
        MailReader reader;
        if (!reader.readFile(mail.getPath()) && !reader.readFile(account_.findMailFile(mail))) return false;
        for (int part = 0; part < reader.getPartCount(); ++part) {
            if (!isTextPart(reader, part)) continue;
            const auto text = readPartText(reader, part, longestText);
            if (text && isIn(reader.getPartHeader(part).isType("text", "html") ? htmlToText(*text) : *text))
                return true;
        }
        return std::ranges::any_of(listAttachments(reader), [&](const auto& entry) { return isIn(entry.name); });
    }

    AccountControl& account_;
    const CaselessSearch search_;
    const bool isAscii_;
    MailReader header_{true};
    MessageLines lines_;
    bool isEncoded_ = false;  // the text behind the header that was read last
};

}  // namespace

std::optional<FolderView::Search> searchFolder(AccountControl& account, const AccountSubDirState& folder,
                                               const std::string& text, const std::string& mode,
                                               const std::function<bool()>& isInVain) {
    const auto matches = equalsNoCase(mode, "searchSubject")      ? &Searcher::isInSubject
                         : equalsNoCase(mode, "searchHeader")     ? &Searcher::isInHeader
                         : equalsNoCase(mode, "searchEntireMail") ? &Searcher::isAnywhere
                                                                  : nullptr;
    if (!matches) return {};
    FolderView::Search search{text, mode, {}};
    Searcher searcher(account, text);
    bool hasEnded = false;
    folder.mails().each([&](const MailState& mail) {
        hasEnded = hasEnded || isInVain();
        if (!hasEnded && (searcher.*matches)(mail)) search.hits.insert(mail.uid);
    });
    return search;
}

}  // namespace ovx
