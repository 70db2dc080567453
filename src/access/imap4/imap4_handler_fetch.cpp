// FETCH: what messages hold, as much of it as the client asks for.
#include <utility>

#include "access/imap4/imap4_handler.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr std::size_t longestHeldLine = 65536, longestCheckedList = 1000;

Result<std::string> render(IMAP4MailSearch& search, const MailState& mail, IMAP4FetchItem::Kind kind) {
    switch (kind) {
        case IMAP4FetchItem::flags: return search.renderFlags(mail.flags);
        case IMAP4FetchItem::internalDate: return search.renderInternalDate(mail);
        case IMAP4FetchItem::size: return search.renderRfc822Size(mail);
        case IMAP4FetchItem::uid: return search.renderUid(mail);
        case IMAP4FetchItem::envelope: return search.renderEnvelope(mail);
        case IMAP4FetchItem::body: return search.renderBody(mail);
        case IMAP4FetchItem::bodyStructure: return search.renderBodyStructure(mail);
        case IMAP4FetchItem::bodySection: break;
    }
    return std::string();
}

}  // namespace

void IMAP4Handler::fetch(bool uidMode) {
    const std::string set = args()[0].text;
    auto numbers = resolveMessageSet(selected_.mails(), set, {.uidMode = uidMode});
    if (!numbers) return no("Fetch Failure: Invalid message set.");
    if (uidMode) numbers = uidsToSequence(selected_.mails(), *numbers);
    if (numbers->isEmpty()) return ok("FETCH completed.");

    IMAP4FetchItems asked = IMAP4FetchItems::parse(args());
    if (!asked.refusal.empty()) return no("Fetch Failure: " + std::string(asked.refusal));
    if (uidMode && !asked.has(IMAP4FetchItem::uid)) asked.items.push_back({IMAP4FetchItem::uid});

    // A file that was damaged since it was listed is sent as it is now, and its size must say so. Only long lists go
    // by the listing. To miss a file takes long, so none is looked at while some are known to be gone.
    const std::vector<std::uint32_t> order = inVisitingOrder(*numbers);
    const bool isLongList = order.size() > longestCheckedList && !asked.has(IMAP4FetchItem::bodySection);
    const bool checksSize = asked.has(IMAP4FetchItem::size) && !isLongList && !selected_.isBehind();

    std::vector<std::uint32_t> read;  // for the first time
    Status status;
    for (const std::uint32_t number : order) {
        if (!isConnected()) break;
        if (const Status sent = fetchMessage(number, asked.items, checksSize, read); !sent) status = sent;
    }
    search_.endReading();
    if (!read.empty()) {
        (void)account_->changeFlags(client, selected_.getName(), read, {MailFlags::seen, 0});
        sendUpdates(Updates::withoutExpunges);
    }

    const std::string details = (uidMode ? "UIDs=" : "IDs=") + set;
    if (!status) {
        log().logError("Fetch Mail Data", details, status);
        return no("Fetch", status.error());
    }
    log().logResult("Fetch Mail Data", details, true);
    ok("FETCH completed.");
}

// A message that cannot be read is left out. Once a part of its line has gone out there is no way back but the end of
// the connection: the client must not take what it has for the whole.
Status IMAP4Handler::fetchMessage(std::uint32_t number, const std::vector<IMAP4FetchItem>& items, bool checksSize,
                                  std::vector<std::uint32_t>& read) {
    MailState mail = selected_.getMail(number - 1);
    if (checksSize) mail.size = platform::getFileSize(mail.getPath()).value_or(mail.size);
    std::string line = "* " + uintToString(number) + " FETCH (";
    bool isSent = false;
    const auto giveUp = [&](Status reason) {
        if (!isConnected()) return Status();  // the client has gone: the account is not to blame
        if (isSent) closeConnection();
        return reason;
    };
    for (const IMAP4FetchItem& item : items) {
        if (&item != &items.front()) line += ' ';
        if (item.kind != IMAP4FetchItem::bodySection) {
            const auto value = render(search_, mail, item.kind);
            if (!value) return giveUp(value.status());
            line += *value;
            if (line.size() < longestHeldLine) continue;
            isSent = true;
            if (!queueBytes(std::exchange(line, {}))) return giveUp(MessageId::accountAccessFailed);
            continue;
        }
        const auto literal = search_.renderBodySection(mail, item);
        if (!literal) return giveUp(literal.status());
        line += item.name;
        if (const auto& text = *literal) {
            queueLine(line + " {" + uintToString(text->size) + '}');
            line.clear();
            isSent = true;
            if (!search_.writeLiteral(*text, [&](std::string_view bytes) { return queueBytes(bytes); }))
                return giveUp(MessageId::accountAccessFailed);
        } else {
            line += " NIL";
        }
        if (!item.marksSeen) continue;
        (void)account_->readMail(client, mail);
        if (mail.flags.has(MailFlags::seen) || selected_.isReadOnly()) continue;  // RFC 3501 6.3.2
        mail.flags.set(MailFlags::seen);
        read.push_back(mail.uid);
    }
    queueLine(line + ')');
    return {};
}

}  // namespace ovx
