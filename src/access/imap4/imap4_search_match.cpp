// Whether a message is one that SEARCH asks for.
#include <algorithm>

#include "access/imap4/imap4_mail_search.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

// These are remembered for each message, unless they are longer than anybody writes them.
constexpr std::string_view usualFields[] = {"subject", "from", "to", "cc", "bcc", "date", "message-id"};
// Counts the names and values of one message together, with their separators.
constexpr std::size_t mostRemembered = 16384;

bool isUsual(std::string_view name) {
    return std::ranges::any_of(usualFields, [&](std::string_view usual) { return equalsNoCase(name, usual); });
}

// The day in the local time zone, so a message stored near midnight belongs to the day that the
// server's clock showed.
DayMonthYear dayOf(platform::FileTime time) {
    const platform::CalendarTime local = platform::toLocal(time);
    return {local.year, local.month, local.day};
}

// Goes through the header until `test` answers true for a field whose name `isWanted`. Values are unfolded; of an
// endless one only the start counts.
template <class IsWanted, class Test>
bool findField(MessageLines& file, const IsWanted& isWanted, const Test& test) {
    std::string name, value;  // no name: the field is not wanted
    for (std::string_view line;;) {
        // The end of the file passes for the empty line that ends a header, so that the last field
        // is still tested.
        if (!file.nextStart(line)) line = {};
        if (startsWithBlank(line)) {
            // The length is checked before the line is added, so a value can exceed the limit by
            // one line.
            if (!name.empty() && value.size() < MessageLines::longLine) value += line;
            continue;
        }
        // A field is complete only when a line follows that does not continue it. That is why the
        // test comes one line late, and before the look for the end of the header.
        if (!name.empty() && test(name, trimLeft(value))) return true;
        if (line.empty()) return false;
        // Without a name, the lines that continue an unwanted field are passed over as well.
        name.clear();
        const std::size_t colon = line.find(':');
        if (colon == line.npos || !isWanted(trimRight(line.substr(0, colon)))) continue;
        name = trimRight(line.substr(0, colon));
        value = line.substr(colon + 1);
    }
}

// Expects what `getUsualFields` builds: "name:value" with the name in small letters, and a zero
// byte behind each field, also the last, since `remove_prefix` counts it. The colon must follow
// the name directly, so "to" does not find a longer name that begins with it.
template <class Test>
bool findRememberedField(std::string_view fields, std::string_view name, const Test& test) {
    while (!fields.empty()) {
        const std::string_view field = fields.substr(0, fields.find('\0'));
        if (field.starts_with(name) && field[name.size()] == ':' && test(field.substr(name.size() + 1))) return true;
        fields.remove_prefix(field.size() + 1);
    }
    return false;
}

// In what is left of the file, in whole buffers.
bool containsText(MessageLines& file, const CaselessSearch& words) {
    // A match can lie across two buffers. For a length of 4, the seam holds the last 3 bytes of
    // one and the first 3 of the next: "abc" and "def" make "abcdef", where "cdef" is found.
    const std::size_t length = words.part().size();
    if (length == 0) return true;
    std::string seam;  // the end of one buffer and the start of the next
    for (std::string_view bytes; !(bytes = file.nextBytes()).empty();) {
        seam.append(bytes.substr(0, length - 1));
        if (words.isIn(bytes) || words.isIn(seam)) return true;
        // A buffer shorter than the words is already in the seam as a whole; what was there before
        // it stays, so a match may span several small buffers.
        if (bytes.size() >= length) seam = bytes.substr(bytes.size() - length);
        seam.erase(0, seam.size() - std::min(seam.size(), length - 1));
    }
    return false;
}

}  // namespace

Result<bool> IMAP4MailSearch::matchesCriteria(const Candidate& candidate, const IMAP4SearchKey& key) {
    using Key = IMAP4SearchKey;
    const MailState& mail = candidate.mail;
    switch (key.kind) {
        case Key::hasFlag: return mail.flags.has(key.flag);
        case Key::lacksFlag: return !mail.flags.has(key.flag);
        case Key::isNew: return mail.flags.has(MailFlags::recent) && !mail.flags.has(MailFlags::seen);
        case Key::never: return false;
        case Key::numbers: return key.set.contains(candidate.number, candidate.isLast);
        case Key::uids: return key.set.contains(mail.uid, candidate.isLast);
        case Key::larger: return mail.size > key.number;
        case Key::smaller: return mail.size < key.number;
        case Key::before: return dayOf(mail.time) < key.day;
        case Key::on: return dayOf(mail.time) == key.day;
        case Key::since: return dayOf(mail.time) >= key.day;
        case Key::sentBefore:
        case Key::sentOn:
        case Key::sentSince: return matchesSentDay(mail, key);
        case Key::header:
            return searchHeaderField(mail, key.field, [&](std::string_view value) {
                return key.words.part().empty() || key.words.isIn(value);
            });
        case Key::body:
        case Key::text: return searchText(mail, key);
        case Key::all:
        case Key::any:
        case Key::none: break;
    }
    // A false key settles `all`; a true one settles `any` and `none`. Then only `any` answers
    // true. When nothing settles it, `all` and `none` are true and `any` is false, which also
    // holds without keys. Stopping early saves reading files, as the cheap keys stand first.
    const bool deciding = key.kind != Key::all;  // the answer of one key that settles it
    for (const Key& inner : key.keys) {
        const Result<bool> matches = matchesCriteria(candidate, inner);
        // An error is passed up at once; taken for false, it would become a match under NOT.
        if (!matches) return matches;
        if (*matches == deciding) return key.kind == Key::any;
    }
    return key.kind != Key::any;
}

// One fitting Date field is enough. A message without a readable date fits none of the three
// kinds, so NOT SENTBEFORE finds it.
Result<bool> IMAP4MailSearch::matchesSentDay(const MailState& mail, const IMAP4SearchKey& key) {
    return searchHeaderField(mail, "date", [&](std::string_view value) {
        const auto day = parseDayMonthYear(value);
        if (!day) return false;
        return key.kind == IMAP4SearchKey::sentBefore ? *day < key.day
               : key.kind == IMAP4SearchKey::sentOn   ? *day == key.day
                                                      : *day >= key.day;
    });
}

Result<bool> IMAP4MailSearch::searchHeaderField(const MailState& mail, std::string_view name, const ValueTest& test) {
    if (std::ranges::find(usualFields, name) != std::end(usualFields)) {
        const auto known = getUsualFields(mail);
        if (!known) return known.status();
        // A null pointer means that the fields were too long to remember; then the file itself is
        // searched below.
        if (*known) return findRememberedField(**known, name, test);
    }
    if (const Status opened = openAtStart(mail); !opened) return opened;
    const bool isFound = findField(
        file_, [&](std::string_view other) { return equalsNoCase(other, name); },
        [&](std::string_view, std::string_view value) { return test(value); });
    // A failed read looks like the end of the header to `findField`, so this must be asked before
    // its answer counts.
    if (file_.hasFailed()) return unreadable();
    return isFound;
}

Result<std::shared_ptr<const IMAP4KnownMessages::Fields>> IMAP4MailSearch::getUsualFields(const MailState& mail) {
    using Fields = IMAP4KnownMessages::Fields;
    if (auto known = known_.findFields(mail)) return known;
    if (const Status opened = openAtStart(mail); !opened) return opened;
    Fields fields;
    // The test serves to collect: it answers false to be given the next field, and true only to
    // stop when there is too much.
    const bool areTooLong = findField(file_, isUsual, [&](std::string_view name, std::string_view value) {
        const std::size_t start = fields.size();
        fields.append(toLowerCase(name)).append(":").append(value);
        // Zero bytes separate the fields, so those within one must go before its own is added.
        std::replace(fields.begin() + std::ptrdiff_t(start), fields.end(), '\0', ' ');
        fields += '\0';
        return fields.size() > mostRemembered;
    });
    if (file_.hasFailed()) return unreadable();
    // Nothing is kept for such a message, so the next search reads its header again.
    if (areTooLong) return std::shared_ptr<const Fields>();
    fields.shrink_to_fit();
    const auto kept = std::make_shared<const Fields>(std::move(fields));
    known_.keepFields(mail, kept);
    return kept;
}

Result<bool> IMAP4MailSearch::searchText(const MailState& mail, const IMAP4SearchKey& key) {
    if (const Status opened = openAtStart(mail); !opened) return opened;
    // BODY starts behind the header, while TEXT searches it too.
    if (key.kind == IMAP4SearchKey::body) skipHeader();
    const bool isFound = containsText(file_, key.words);
    if (file_.hasFailed()) return unreadable();
    return isFound;
}

}  // namespace ovx
