// Whether a message is one that SEARCH asks for.
#include "access/imap4/imap4_mail_search.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

// A line with those that continue it is searched as one text; a longer one ends the search.
constexpr std::size_t longestUnit = 20480, deepestEither = 200;

DayMonthYear dayOf(platform::FileTime time) {
    const platform::CalendarTime local = platform::toLocal(time);
    return {local.year, local.month, local.day};
}

}  // namespace

bool IMAP4MailSearch::matchesCriteria(const MailState& mail, const std::vector<IMAP4SearchKey>& keys) {
    Place start;
    return matchesKeys(mail, keys, start, false, true);
}

bool IMAP4MailSearch::matchesKeys(const MailState& mail, const std::vector<IMAP4SearchKey>& keys, Place& place,
                                  bool either, bool isAsked) {
    if (place.depth > int(deepestEither)) return false;
    bool isNegated = false, isSatisfied = false;
    for (int operands = 0; place.next < keys.size();) {
        // NOT and its key are one operand.
        if (either && !isNegated && ++operands > 2) break;
        const IMAP4SearchKey& key = keys[place.next++];
        if (key.kind == IMAP4SearchKey::negate) {
            isNegated = true;
            continue;
        }
        const bool matters = isAsked && !(either && isSatisfied);
        bool result = false;
        if (key.kind == IMAP4SearchKey::either) {
            ++place.depth;
            result = matchesKeys(mail, keys, place, true, matters) != isNegated;
            --place.depth;
        } else if (matters && key.kind != IMAP4SearchKey::never) {
            result = matches(mail, key) != isNegated;
        }
        if (result) isSatisfied = true;
        if (!result && !either) return false;
        isNegated = false;
    }
    return isSatisfied || !either;
}

bool IMAP4MailSearch::matches(const MailState& mail, const IMAP4SearchKey& key) {
    using Key = IMAP4SearchKey;
    switch (key.kind) {
        case Key::all: return true;
        case Key::hasFlag: return mail.flags.has(key.flag);
        case Key::lacksFlag: return !mail.flags.has(key.flag);
        case Key::isNew: return mail.flags.has(MailFlags::recent) && !mail.flags.has(MailFlags::seen);
        case Key::larger: return mail.size > key.number;
        case Key::smaller: return mail.size < key.number;
        case Key::before: return dayOf(mail.time) < key.day;
        case Key::on: return dayOf(mail.time) == key.day;
        case Key::since: return dayOf(mail.time) >= key.day;
        case Key::sentBefore:
        case Key::sentOn:
        case Key::sentSince: return matchesSentDay(mail, key);
        case Key::header: return searchHeaderField(mail, key);
        case Key::body:
        case Key::text: return searchText(mail, key);
        case Key::negate:
        case Key::either:
        case Key::never: break;
    }
    return false;
}

bool IMAP4MailSearch::matchesSentDay(const MailState& mail, const IMAP4SearchKey& key) {
    MailHeaderEnvelope header;
    if (!open(mail) || !file_.seek(0) || !header.read(file_)) return false;
    const auto day = parseDayMonthYear(header.getDate());
    if (!day) return false;
    return key.kind == IMAP4SearchKey::sentBefore ? *day < key.day
           : key.kind == IMAP4SearchKey::sentOn   ? *day == key.day
                                                  : *day >= key.day;
}

// Only the first field of that name counts, with its name and as it was written.
bool IMAP4MailSearch::searchHeaderField(const MailState& mail, const IMAP4SearchKey& key) {
    if (!open(mail) || !file_.seek(0)) return false;
    std::string field;
    std::size_t size = 0;
    bool isWanted = false;
    for (std::string_view line; file_.next(line) && !line.empty();) {
        if (startsWithBlank(line)) {
            size += 2 + line.size();
            if (size > longestUnit) return false;
            if (isWanted) field.append("\r\n").append(line);
        } else {
            if (isWanted) break;
            size = line.size();
            isWanted = startsWithNoCase(line, key.field);
            if (isWanted) field = line;
        }
    }
    return isWanted && key.words.isIn(field);
}

bool IMAP4MailSearch::searchText(const MailState& mail, const IMAP4SearchKey& key) {
    if (!open(mail)) return false;
    const std::uint64_t start = key.kind == IMAP4SearchKey::body ? seekBody() : 0;
    // Most messages are passed over quickly: what is in no part of the file is in none of its lines.
    if (!file_.seek(start) || !containsText(key.words) || !file_.seek(start)) return false;
    std::string unit;
    for (std::string_view line; file_.next(line);) {
        if (!startsWithBlank(line)) {
            if (key.words.isIn(unit)) return true;
            unit = line;
        } else if (unit.append("\r\n").append(line).size() > longestUnit) {
            return false;
        }
    }
    return key.words.isIn(unit);
}

// In what is left of the file, in whole buffers.
bool IMAP4MailSearch::containsText(const CaselessSearch& words) {
    const std::size_t length = words.part().size();
    if (length == 0) return false;
    std::string seam;  // the end of one buffer and the start of the next
    for (std::string_view bytes; !(bytes = file_.nextBytes()).empty();) {
        seam.append(bytes.substr(0, length - 1));
        if (words.isIn(bytes) || words.isIn(seam)) return true;
        if (bytes.size() >= length) seam = bytes;
        seam.erase(0, seam.size() - std::min(seam.size(), length - 1));
    }
    return false;
}

}  // namespace ovx
