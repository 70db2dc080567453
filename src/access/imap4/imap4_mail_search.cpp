#include "access/imap4/imap4_mail_search.h"

#include <algorithm>

#include "access/imap4/imap4_selected_folder.h"
#include "core/text/strings.h"
namespace ovx {

// --- Values

std::string IMAP4MailSearch::renderFlags(MailFlags flags) {
    return "FLAGS (" + IMAP4SelectedFolder::flagsText(flags) + ')';
}
std::string IMAP4MailSearch::renderInternalDate(const MailState& mail) {
    std::string date = mail.formatDate(true, true).substr(5);  // without its weekday
    date[2] = date[6] = '-';
    return "INTERNALDATE \"" + date + '"';
}
std::string IMAP4MailSearch::renderRfc822Size(const MailState& mail) {
    return "RFC822.SIZE " + uintToString(mail.size);
}
std::string IMAP4MailSearch::renderUid(const MailState& mail) { return "UID " + uintToString(mail.uid); }

Result<std::string> IMAP4MailSearch::renderEnvelope(const MailState& mail) {
    std::string envelope = known_.find(mail).envelope;
    if (envelope.empty()) {
        if (const Status opened = open(mail); !opened) return opened.error();
        MailHeaderEnvelope header;
        if (file_.seek(0) && header.read(file_)) {
            envelope = buildEnvelope(std::move(header));
            known_.keepEnvelope(mail, envelope);
        } else {
            MailReader notice;
            notice.replaceWithBadEmailNotice();
            envelope = buildEnvelope(notice.getEnvelope());
        }
    }
    return "ENVELOPE " + envelope;
}
Result<std::string> IMAP4MailSearch::renderBody(const MailState& mail) {
    const auto structure = getStructure(mail);
    if (!structure) return structure.error();
    return "BODY " + (*structure)->body;
}
Result<std::string> IMAP4MailSearch::renderBodyStructure(const MailState& mail) {
    const auto structure = getStructure(mail);
    if (!structure) return structure.error();
    return "BODYSTRUCTURE " + (*structure)->bodyStructure;
}

// --- The message's file

Status IMAP4MailSearch::open(const MailState& mail) {
    const std::string name = IMAP4KnownMessages::nameOf(mail);
    if (file_.isOpen() && name == opened_) return {};
    opened_ = name;
    return openFile_(mail, file_) ? Status() : MessageId::uidDoesNotExist;
}
void IMAP4MailSearch::endReading() { file_ = {}; }  // an idle session holds no buffer

Result<std::shared_ptr<const IMAP4Structure>> IMAP4MailSearch::getStructure(const MailState& mail) {
    if (auto known = known_.find(mail).structure) return known;
    if (const Status opened = open(mail); !opened) return opened.error();
    if (!file_.seek(0)) return MessageId::accountAccessFailed;
    MailReader message;
    for (std::string_view line; file_.next(line);) message.feedLine(line);
    if (file_.hasFailed()) return MessageId::accountAccessFailed;
    message.finishReading();
    auto structure = IMAP4Structure::of(message, file_.size());
    known_.keepStructure(mail, structure);
    return structure;
}
std::uint64_t IMAP4MailSearch::seekBody() {
    if (file_.seek(0))
        for (std::string_view line; file_.next(line) && !line.empty();) continue;
    return file_.position();
}

// --- Sections

Result<std::optional<IMAP4MailSearch::Literal>> IMAP4MailSearch::renderBodySection(const MailState& mail,
                                                                                   const IMAP4FetchItem& item) {
    if (const Status opened = open(mail); !opened) return opened.error();
    const std::string& section = item.section;
    std::optional<Literal> literal;
    if (section.empty()) {
        literal = {{{0, file_.size()}}};
    } else if (equalsNoCase(section, "TEXT")) {
        const std::uint64_t body = seekBody();
        literal = {{{body, file_.size() - body}}};
    } else if (equalsNoCase(section, "HEADER") || startsWithNoCase(section, "HEADER.FIELDS")) {
        literal = selectHeaderLines(item);
    } else {
        const auto structure = getStructure(mail);
        if (!structure) return structure.error();
        literal = findPartSection(**structure, section);
        // What cannot be divided is handed out in one piece, which is its part 1.
        if ((*structure)->parts.empty() && section == "1") {
            const std::uint64_t body = seekBody();
            literal = {{{body, file_.size() - body}}};
        }
    }
    if (file_.hasFailed()) return MessageId::accountAccessFailed;
    if (!literal) return literal;
    if (!literal->isHeader)
        for (const FileRange& range : literal->ranges) literal->size += range.size;
    if (item.partial) {
        literal->skip = std::min<std::uint64_t>(item.partial->start, literal->size);
        literal->size = std::min<std::uint64_t>(item.partial->length, literal->size - literal->skip);
    }
    return literal;
}

// The whole header or the fields that are asked for, with the empty line behind them.
IMAP4MailSearch::Literal IMAP4MailSearch::selectHeaderLines(const IMAP4FetchItem& item) {
    const bool isWhole = equalsNoCase(item.section, "HEADER");
    const bool isExcluding = startsWithNoCase(item.section, "HEADER.FIELDS.NOT");
    const auto isNamed = [&](std::string_view line) {
        return std::ranges::any_of(item.fields, [&](const std::string& name) { return startsWithNoCase(line, name); });
    };
    Literal literal{.isHeader = true};
    bool isSelected = isWhole;
    std::uint64_t start = 0;
    if (!file_.seek(0)) return literal;
    for (std::string_view line; file_.next(line); start = file_.position()) {
        if (!isWhole && line.empty()) break;
        const bool isContinued = startsWithBlank(line);
        if (!isWhole && !isContinued) isSelected = isNamed(line) != isExcluding;
        if (!isSelected) continue;
        const std::uint64_t size = file_.position() - start;  // a last line can lack its end
        literal.size += size;
        if (!literal.ranges.empty() && literal.ranges.back().offset + literal.ranges.back().size == start)
            literal.ranges.back().size += size;
        else
            literal.ranges.push_back({start, size});
        if (line.empty()) break;
    }
    if (!isWhole) literal.tail = "\r\n";
    literal.size += literal.tail.size();
    return literal;
}

// "2", "2.MIME", or of the message that part 2 holds "2.HEADER" and "2.TEXT".
std::optional<IMAP4MailSearch::Literal> IMAP4MailSearch::findPartSection(const IMAP4Structure& structure,
                                                                         std::string_view section) {
    using Part = IMAP4Structure::Part;
    const auto find = [&](std::string_view suffix) -> const Part* {
        const std::string_view id = section.substr(0, section.size() - suffix.size());
        const auto part = std::ranges::find(structure.parts, id, &Part::id);
        return part == structure.parts.end() || id == "0" ? nullptr : &*part;
    };
    const auto findHeld = [&](std::string_view suffix) -> const Part* {
        const Part* part = find(suffix);
        return part && part->holdsMessage ? part + 1 : nullptr;
    };
    if (endsWithNoCase(section, ".HEADER")) {
        const Part* message = findHeld(".HEADER");
        if (!message) return {};
        return Literal{.ranges = {message->header}, .isHeader = true, .size = message->header.size};
    }
    const bool isMime = endsWithNoCase(section, ".MIME"), isText = endsWithNoCase(section, ".TEXT");
    const Part* part = isText ? findHeld(".TEXT") : find(isMime ? ".MIME" : "");
    if (!part) return {};
    return Literal{.ranges = {isMime ? part->header : part->body}};
}

bool IMAP4MailSearch::writeLiteral(const Literal& literal, const Sink& sink) {
    std::uint64_t skip = literal.skip, left = literal.size;
    const auto give = [&](std::string_view bytes) {
        const std::uint64_t skipped = std::min<std::uint64_t>(skip, bytes.size());
        skip -= skipped;
        bytes = bytes.substr(skipped, left);
        left -= bytes.size();
        return bytes.empty() || sink(bytes);
    };
    for (FileRange range : literal.ranges) {
        if (left == 0) break;
        if (literal.isHeader) {
            if (!writeHeaderLines(range, give)) return false;
            continue;
        }
        const std::uint64_t skipped = std::min(skip, range.size);
        skip -= skipped;
        range.size = std::min(range.size - skipped, left);
        if (!file_.seek(range.offset + skipped)) return false;
        while (range.size > 0) {
            const std::string_view bytes = file_.nextBytes(range.size);
            if (bytes.empty() || !give(bytes)) return false;
            range.size -= bytes.size();
        }
    }
    return (left == 0 || give(literal.tail)) && left == 0;
}
bool IMAP4MailSearch::writeHeaderLines(const FileRange& range, const Sink& give) {
    if (!file_.seek(range.offset)) return false;
    std::string text;
    for (std::string_view line; file_.position() < range.offset + range.size;) {
        if (!file_.next(line)) return false;
        text = line;
        std::ranges::replace_if(
            text, [](char c) { return c != '\t' && static_cast<signed char>(c) < ' '; }, ' ');
        if (!give(text.append("\r\n"))) return false;
    }
    return true;
}

}  // namespace ovx
