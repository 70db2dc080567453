// SEARCH: which messages of the selected folder are as the client wants them.
#include "access/imap4/imap4_handler.h"
#include "core/text/base64.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

bool isWord(const IMAP4Argument& arg, std::string_view word) { return !arg.isString() && arg.is(word); }

}  // namespace

void IMAP4Handler::search(bool uidMode) {
    if (!sendUpdates(Updates::withoutExpunges)) {  // no search in what may be long gone
        log().logError("Search Directory", selected_.getName(), MessageId::accountAccessFailed);
        return no("Search", MessageId::accountAccessFailed);
    }
    if (isWord(args()[0], "CHARSET") && !decodeSearchTexts()) return;
    const auto keys = checkSearchKeys(args());
    if (!keys && isWord(args().back(), "UID")) return no("Protocol Error: Invalid UID set specified.");
    if (!keys) return bad("Invalid search field specified.");

    const MailList& view = selected_.mails();
    std::string line = "* SEARCH";
    std::size_t count = 0;
    std::uint32_t number = 0;
    Status status;
    view.each([&](const MailState& mail) {
        if (!isConnected() || shouldStop()) return;
        ++number;
        const auto matches = search_.matchesCriteria({mail, number, number == view.size()}, *keys);
        if (!matches && matches.error() != MessageId::uidDoesNotExist) status = matches.status();
        if (!matches || !*matches) return;
        line += ' ' + uintToString(uidMode ? mail.uid : number);
        ++count;
    });
    search_.endReading();
    if (number < view.size()) return;
    queueLine(line);
    if (!status) {  // a message that is gone is no hit, but of one that cannot be read nobody knows
        log().logError("Search Directory", selected_.getName(), status);
        return no("Search", status.error());
    }
    log().logResult("Search Directory",
                    "Directory=" + selected_.getName() + ": Matched " + uintToString(count) + " emails.", true);
    ok("SEARCH completed.");
}

// Takes CHARSET and its name off, and the encoding off the texts. Beside US-ASCII these are no charsets (RFC
// 3501 6.4.4) but ways to send any bytes, which are looked for in messages as they are stored. False when it has
// refused the command.
bool IMAP4Handler::decodeSearchTexts() {
    if (!needsArguments({2, IMAP4CommandReader::mostArguments})) return false;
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
