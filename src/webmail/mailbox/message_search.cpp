#include "webmail/mailbox/message_search.h"

#include "core/text/caseless_search.h"
#include "message/mail_reader.h"
#include "store/stored_message.h"
namespace ovx {
namespace {

class Searcher {
public:
    Searcher(AccountControl& account, std::string_view text) : account_(account), search_(text) {}

    bool isInSubject(const MailState& mail) {
        if (!header_.readFile(mail.getPath())) header_.readFile(account_.findMailFile(mail));
        return search_.isIn(header_.getDecodedSubject());
    }

    bool isInHeader(const MailState& mail) {
        if (!openStoredMessage(account_, mail, lines_)) return false;
        for (std::string_view line; lines_.next(line) && !line.empty();)
            if (search_.isIn(line)) return true;
        return false;
    }

    // In blocks, which is much faster than by lines.
    bool isAnywhere(const MailState& mail) {
        if (containsText(search_.part(), "\r\n") || !openStoredMessage(account_, mail, lines_)) return false;
        const std::size_t overlap = search_.part().size() - 1;
        std::string seam;
        for (std::string_view block; !(block = lines_.nextBytes()).empty();) {
            if (search_.isIn(seam += block.substr(0, overlap)) || search_.isIn(block)) return true;
            seam = block.substr(block.size() - std::min(overlap, block.size()));
        }
        return false;
    }

private:
    AccountControl& account_;
    const CaselessSearch search_;
    MailReader header_{true};
    MessageLines lines_;
};

}  // namespace

std::optional<FolderView::Search> searchFolder(AccountControl& account, const AccountSubDirState& folder,
                                               const std::string& text, const std::string& mode) {
    const auto matches = equalsNoCase(mode, "searchSubject")      ? &Searcher::isInSubject
                         : equalsNoCase(mode, "searchHeader")     ? &Searcher::isInHeader
                         : equalsNoCase(mode, "searchEntireMail") ? &Searcher::isAnywhere
                                                                  : nullptr;
    if (!matches) return {};
    FolderView::Search search{text, mode, {}};
    Searcher searcher(account, text);
    folder.mails().each([&](const MailState& mail) {
        if ((searcher.*matches)(mail)) search.hits.insert(mail.uid);
    });
    return search;
}

}  // namespace ovx
