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

// Whether a message's text stands in its file as people read it. Of its parts, if it has any, nothing is known here.
bool isReadableAsItStands(std::string_view fileStart) {
    static const CaselessSearch signs[] = {CaselessSearch("=?"),       CaselessSearch("base64"),
                                           CaselessSearch("quoted-"),  CaselessSearch("multipart/"),
                                           CaselessSearch("message/"), CaselessSearch("text/html"),
                                           CaselessSearch("iso-2022-")};
    const auto headerEnd = fileStart.find("\r\n\r\n");
    return headerEnd != fileStart.npos && std::ranges::none_of(signs, [&](const CaselessSearch& sign) {
               return sign.isIn(fileStart.substr(0, headerEnd));
           });
}

class Searcher {
public:
    Searcher(AccountControl& account, std::string_view text)
        : account_(account), search_(platform::foldCase(text)), isAscii_(!containsNonAscii(text)) {}

    bool isInSubject(const MailState& mail) {
        if (!header_.readFile(mail.getPath())) header_.readFile(account_.findMailFile(mail));
        return isIn(header_.getDecodedSubject());
    }

    bool isInHeader(const MailState& mail) {
        if (!openStoredMessage(account_, mail, lines_)) return false;
        std::string field;
        for (std::string_view line; lines_.next(line) && !line.empty(); field += line) {
            if (startsWithBlank(line)) continue;
            if (isInField(std::exchange(field, {}))) return true;
        }
        return isInField(std::move(field));
    }

    // In blocks, which is much faster than by lines. Only what is encoded is read once more, as people see it.
    bool isAnywhere(const MailState& mail) {
        if (!openStoredMessage(account_, mail, lines_)) return false;
        const std::size_t overlap = search_.part().size() - 1;
        std::string seam;
        bool isAtStart = true;
        for (std::string_view block; !(block = lines_.nextBytes()).empty(); isAtStart = false) {
            if ((isAtStart && !isReadableAsItStands(block)) || (!isAscii_ && containsNonAscii(block)))
                return isInHeader(mail) || isInTexts(mail);
            if (search_.isIn(seam += block.substr(0, overlap)) || search_.isIn(block)) return true;
            seam = block.substr(block.size() - std::min(overlap, block.size()));
        }
        return false;
    }

private:
    static constexpr std::size_t longestText = 4 << 20;  // of each part

    bool isIn(std::string_view text) const {
        return isAscii_ ? search_.isIn(text) : containsNonAscii(text) && search_.isIn(platform::foldCase(text));
    }
    bool isInField(std::string field) const {
        (void)decodeEncodedWords(field);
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
