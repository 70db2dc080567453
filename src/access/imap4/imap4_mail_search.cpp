/*
 * Makes the values of a FETCH answer, and finds and hands out the bytes of a message's sections.
 * What is not known yet is read from one file that the methods share, position included, so a
 * reading must start from openAtStart() or a seek of its own. A section takes two steps:
 * renderBodySection() settles its place and size, then writeLiteral() gives exactly those bytes.
 * The second step opens nothing, so nothing may ask about another message or call endReading() in
 * between.
 */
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
    // From a text such as "Fri, 05 Jan 2024" five characters go, and the blanks at 2 and 6 become
    // hyphens: "05-Jan-2024". These places hold only while the day takes two digits.
    std::string date = mail.formatDate(true, true).substr(5);  // without its weekday
    date[2] = date[6] = '-';
    return "INTERNALDATE \"" + date + '"';
}
std::string IMAP4MailSearch::renderRfc822Size(const MailState& mail) {
    return "RFC822.SIZE " + uintToString(mail.size);
}
std::string IMAP4MailSearch::renderUid(const MailState& mail) { return "UID " + uintToString(mail.uid); }

Result<std::string> IMAP4MailSearch::renderEnvelope(const MailState& mail) {
    std::string envelope = known_.findEnvelope(mail);
    if (envelope.empty()) {
        if (const Status opened = openAtStart(mail); !opened) return opened;
        MailHeaderEnvelope header;
        if (!header.read(file_)) return unreadable();
        envelope = buildEnvelope(header);
        known_.keepEnvelope(mail, envelope);
    }
    return "ENVELOPE " + envelope;
}
Result<std::string> IMAP4MailSearch::renderBody(const MailState& mail) {
    const auto structure = getStructure(mail);
    if (!structure) return structure.status();
    return "BODY " + (*structure)->body;
}
Result<std::string> IMAP4MailSearch::renderBodyStructure(const MailState& mail) {
    const auto structure = getStructure(mail);
    if (!structure) return structure.status();
    return "BODYSTRUCTURE " + (*structure)->bodyStructure;
}

// --- The message's file

Status IMAP4MailSearch::openAtStart(const MailState& mail) {
    // The name does not depend on the flags, so a message whose flags changed still finds its open
    // file. It does not suffice alone: endReading() drops the file but leaves `opened_` as it was.
    const std::string name = IMAP4KnownMessages::nameOf(mail);
    if (file_.isOpen() && name == opened_) return file_.seek(0) ? Status() : unreadable();
    opened_ = name;
    if (openFile_(mail, file_)) return {};
    return file_.cause().isAbsent() ? MessageId::uidDoesNotExist : unreadable();
}
void IMAP4MailSearch::endReading() { file_ = {}; }  // an idle session holds no buffer

Result<std::shared_ptr<const IMAP4Structure>> IMAP4MailSearch::getStructure(const MailState& mail) {
    if (auto known = known_.findStructure(mail)) return known;
    if (const Status opened = openAtStart(mail); !opened) return opened;
    MailReader message;
    if (!message.read(file_)) return unreadable();
    auto structure = IMAP4Structure::of(message);
    known_.keepStructure(mail, structure);
    return structure;
}
std::uint64_t IMAP4MailSearch::skipHeader() {
    // A header that no empty line ends is read through to the end of the file, which leaves an
    // empty body.
    for (std::string_view line; file_.nextStart(line) && !line.empty();) continue;
    return file_.position();
}

// --- Sections

Result<std::optional<IMAP4MailSearch::Literal>> IMAP4MailSearch::renderBodySection(const MailState& mail,
                                                                                   const IMAP4FetchItem& item) {
    const auto found = findSection(mail, item);
    if (!found) return found;
    // The loops over lines stop at a failed read as they do at the end of the file, so this is
    // asked before a size counts.
    if (file_.hasFailed()) return unreadable();
    std::optional<Literal> literal = *found;
    if (literal && item.partial) {
        // For <4.5> of 100 bytes this leaves out 4 and keeps 5; for <99999.1> it leaves out all
        // 100 and keeps 0, an empty text and not NIL. As `skip` never exceeds the size, the
        // subtraction cannot go below zero.
        literal->skip = std::min<std::uint64_t>(item.partial->start, literal->size);
        literal->size = std::min<std::uint64_t>(item.partial->length, literal->size - literal->skip);
    }
    return literal;
}

Result<std::optional<IMAP4MailSearch::Literal>> IMAP4MailSearch::findSection(const MailState& mail,
                                                                             const IMAP4FetchItem& item) {
    if (const Status opened = openAtStart(mail); !opened) return opened;
    const auto of = [](FileRange range) { return std::optional(Literal{.range = range, .size = range.size}); };
    const auto text = [&] {
        // Part 1 comes here after getStructure() may have moved the position, hence the seek.
        const std::uint64_t body = file_.seek(0) ? skipHeader() : 0;
        return of({body, file_.size() - body});
    };
    const std::string& section = item.section;
    if (section.empty()) return of({0, file_.size()});
    if (equalsNoCase(section, "TEXT")) return text();
    if (equalsNoCase(section, "HEADER")) return of({0, skipHeader()});
    if (startsWithNoCase(section, "HEADER.FIELDS")) {
        // Selected fields lie scattered, so no range describes them: a trial run counts them, and
        // writeLiteral() makes the same run again. The literal points to the item, which must live
        // until then.
        Literal literal{.fields = &item};
        (void)writeFields(item, [&](std::string_view bytes) { return literal.size += bytes.size(), true; });
        return std::optional(literal);
    }
    const auto structure = getStructure(mail);
    if (!structure) return structure.status();
    // What cannot be divided is handed out in one piece, which is its part 1.
    if ((*structure)->parts.empty() && section == "1") return text();
    const auto range = findPartSection(**structure, section);
    return range ? of(*range) : std::nullopt;
}

// The fields that are asked for, with the empty line behind them. The file stands at its start.
bool IMAP4MailSearch::writeFields(const IMAP4FetchItem& item, const Sink& sink) {
    const bool isExcluding = startsWithNoCase(item.section, "HEADER.FIELDS.NOT");
    const auto isNamed = [&](std::string_view line) {
        // Only beginnings are compared, so a name has to bring its colon along: "To" without it
        // would select "Topic: x" too.
        return std::ranges::any_of(item.fields, [&](const std::string& name) { return startsWithNoCase(line, name); });
    };
    bool isSelected = false, isLineStart = true;
    for (std::string_view line; file_.next(line) && !line.empty(); isLineStart = !file_.lineGoesOn()) {
        // Folded lines and the later pieces of a long line share the choice made at the field's
        // beginning.
        if (isLineStart && !startsWithBlank(line)) isSelected = isNamed(line) != isExcluding;
        if (isSelected && !(sink(line) && (file_.lineGoesOn() || sink("\r\n")))) return false;
    }
    return !file_.hasFailed() && sink("\r\n");
}

// "2", "2.MIME", or of the message that part 2 holds "2.HEADER" and "2.TEXT".
std::optional<FileRange> IMAP4MailSearch::findPartSection(const IMAP4Structure& structure, std::string_view section) {
    using Part = IMAP4Structure::Part;
    const auto find = [&](std::string_view suffix) -> const Part* {
        const std::string_view id = section.substr(0, section.size() - suffix.size());
        const auto part = std::ranges::find(structure.parts, id, &Part::id);
        return part == structure.parts.end() || id == "0" ? nullptr : &*part;
    };
    const auto findHeld = [&](std::string_view suffix) -> const Part* {
        const Part* part = find(suffix);
        // Relies on the order of the list: the held message's own entry comes right behind that of
        // the part which holds it.
        return part && part->holdsMessage ? part + 1 : nullptr;
    };
    if (endsWithNoCase(section, ".HEADER")) {
        const Part* message = findHeld(".HEADER");
        if (!message) return {};
        return message->header;
    }
    const bool isMime = endsWithNoCase(section, ".MIME"), isText = endsWithNoCase(section, ".TEXT");
    const Part* part = isText ? findHeld(".TEXT") : find(isMime ? ".MIME" : "");
    if (!part) return {};
    return isMime ? part->header : part->body;
}

bool IMAP4MailSearch::writeLiteral(const Literal& literal, const Sink& sink) {
    std::uint64_t skip = literal.skip, left = literal.size;
    if (literal.fields) {
        // "X-To: c" with its line end and the empty line is 11 bytes. For <5.6> the first piece
        // loses 5 and gives " c", then the two line ends bring `left` from 4 to 0. From there on
        // pieces come out empty and the sink is not called.
        const auto give = [&](std::string_view bytes) {
            const std::uint64_t skipped = std::min<std::uint64_t>(skip, bytes.size());
            skip -= skipped;
            bytes = bytes.substr(skipped, left);
            left -= bytes.size();
            return bytes.empty() || sink(bytes);
        };
        return file_.seek(0) && writeFields(*literal.fields, give) && left == 0;
    }
    if (left > 0 && !file_.seek(literal.range.offset + skip)) return false;
    while (left > 0) {
        const std::string_view bytes = file_.nextBytes(left);
        // An empty piece while bytes are still owed means that the announced size cannot be kept.
        if (bytes.empty() || !sink(bytes)) return false;
        left -= bytes.size();
    }
    return true;
}

}  // namespace ovx
