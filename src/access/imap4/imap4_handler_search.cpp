// SEARCH: which messages of the selected folder are as the client wants them.
#include <algorithm>

#include "access/imap4/imap4_handler.h"
#include "core/text/base64.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

bool isWord(const IMAP4Argument& arg, std::string_view word) { return !arg.isString() && arg.is(word); }

// Takes the numbers out that name messages themselves: a set behind the key UID, and the first other set. A number
// behind a key that asks for text is taken for a set too. False when UID has nothing behind it.
struct NamedMessages {
    std::optional<NumberList> numbers, uids;
    bool take(const MailList& view, std::vector<IMAP4Argument>& args) {
        for (std::size_t i = 0; i < args.size() && !uids; ++i) {
            if (!isWord(args[i], "UID")) continue;
            if (i + 1 == args.size()) return false;
            if (args[i + 1].isString()) continue;
            uids = resolveMessageSet(view, args[i + 1].text, {.uidMode = true});
            if (uids) args.erase(args.begin() + std::ptrdiff_t(i), args.begin() + std::ptrdiff_t(i) + 2);
        }
        for (std::size_t i = 0; i < args.size() && !numbers; ++i) {
            if (isWord(args[i], "LARGER") || isWord(args[i], "SMALLER")) {
                ++i;
            } else if (!args[i].isString()) {
                numbers = resolveMessageSet(view, args[i].text, {.compact = false, .strict = false});
                if (numbers) args.erase(args.begin() + std::ptrdiff_t(i));
            }
        }
        return true;
    }
    // The sequence numbers of the messages to look at. A set that names none counts as not given beside another.
    std::vector<std::uint32_t> candidates(const MailList& view) const {
        std::vector<std::uint32_t> found;
        if (!numbers && !uids) {
            for (std::uint32_t n = 1; n <= view.size(); ++n) found.push_back(n);
        } else {
            const bool hasUids = uids && !uids->isEmpty();
            if (numbers) found = inVisitingOrder(*numbers);
            if (found.empty() && hasUids)
                found = inVisitingOrder(uidsToSequence(view, *uids, false));
            else if (hasUids)
                std::erase_if(found, [&](std::uint32_t n) { return !uids->contains(view[n - 1].uid); });
        }
        return found;
    }
};

}  // namespace

void IMAP4Handler::search(bool uidMode) {
    if (!needsSelected("Search") || !needsArguments(1, IMAP4CommandReader::mostArguments)) return;
    if (!sendUpdates(Updates::withoutExpunges)) {  // no search in what may be long gone
        log().logError("Search Directory", selected_.getName(), MessageId::accountAccessFailed);
        return no("Search", MessageId::accountAccessFailed);
    }
    if (isWord(args()[0], "CHARSET") && !decodeSearchTexts()) return;
    flattenSearchKeys(args());
    const MailList& view = selected_.mails();
    NamedMessages named;
    if (!named.take(view, args())) return no("Protocol Error: Invalid UID set specified.");
    const auto keys = checkSearchKeys(args());
    if (!keys) return bad("Invalid search field specified.");

    std::string line = "* SEARCH";
    std::size_t count = 0;
    for (const std::uint32_t number : named.candidates(view)) {
        if (!isConnected() || shouldStop()) return;
        const MailState& mail = view[number - 1];
        if (!search_.matchesCriteria(mail, *keys)) continue;
        line += ' ' + uintToString(uidMode ? mail.uid : number);
        ++count;
    }
    search_.endReading();
    log().logResult("Search Directory",
                    "Directory=" + selected_.getName() + ": Matched " + uintToString(count) + " emails.", true);
    queueLine(line);
    ok("SEARCH completed.");
}

// Takes CHARSET and its name off, and the encoding off the texts. False when it has refused the command.
bool IMAP4Handler::decodeSearchTexts() {
    if (!needsArguments(2, IMAP4CommandReader::mostArguments)) return false;
    const std::string charset = args()[1].text;
    args().erase(args().begin(), args().begin() + 2);
    const bool isBase64 = equalsNoCase(charset, "base64"), isQuoted = equalsNoCase(charset, "quoted-printable");
    if (!isBase64 && !isQuoted && !equalsNoCase(charset, "us-ascii")) {
        no("[BADCHARSET (\"base64\" \"quoted-printable\" \"us-ascii\")] Search Failure: Unsupported charset "
           "specified.");
        return false;
    }
    for (IMAP4Argument& arg : args()) {
        if (!arg.isString() || arg.text.size() < 2) continue;
        if (isQuoted) decodeEscapedHex(arg.text, '=');
        if (!isBase64) continue;
        const auto text = base64DecodeText(arg.text);
        if (!text) return bad("Charset Base64 does not match all search strings."), false;
        arg.text = *text;
    }
    return true;
}

}  // namespace ovx
