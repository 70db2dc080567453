/*
 * Reads comma-separated files byte by byte and writes them row by row. Opening for reading samples
 * the start to choose a separator, goes back and takes the first row as the header, whose size
 * then shapes the later rows: surplus fields are dropped, lacking ones are empty. Writing gathers
 * fields in pending_ until the row is ended, and the header has to be ended before a data field is
 * taken. Reading and writing share no state, but guardFormula and unguardFormula must stay exact
 * inverses, or texts change on their way through a file.
 */
#include "core/files/csv_file.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <tuple>

#include "core/text/charsets.h"
#include "core/text/strings.h"

namespace ovx {
namespace {
constexpr std::size_t mostRowBytesRead = 10485760, mostRowBytesWritten = 10485759, mostColumns = 1000;

// A phone number may begin with "+", and a rating or an empty line with "-".
bool isFormula(std::string_view field) {
    if (field.starts_with('=') || field.starts_with('@')) return true;
    // The search starts behind the sign, so "-" alone and "+49 (30) 123/4-5" find nothing and
    // pass, while "-2+3" stops at its second sign.
    return (field.starts_with('+') || field.starts_with('-')) &&
           field.find_first_not_of("0123456789 ()/.-", 1) != std::string_view::npos;
}
// Behind the apostrophes that it has already: those are the text's own.
bool isGuarded(std::string_view field) {
    return isFormula(field.substr(std::min(field.find_first_not_of('\''), field.size())));
}
// "=1+1" becomes "'=1+1" and "'=1+1" becomes "''=1+1", so taking one apostrophe away restores
// either. "'tis" is left alone both ways.
std::string guardFormula(std::string_view field) { return (isGuarded(field) ? "'" : "") + std::string(field); }
std::string unguardFormula(std::string_view field) {
    return std::string(field.starts_with('\'') && isGuarded(field) ? field.substr(1) : field);
}

// The rarer one is within texts, the likelier it separates.
constexpr std::string_view fieldSeparators = "\t;,";
using Counts = std::array<std::size_t, fieldSeparators.size()>;

// Takes a row from the text. What stands before a blank belongs to a field's text, unless all do.
Counts countInRow(std::string_view& text) {
    Counts all{}, close{};
    bool inQuotes = false;
    std::size_t i = 0;
    for (; i < text.size() && (inQuotes || text[i] != '\n'); ++i) {
        if (text[i] == '"') inQuotes = !inQuotes;
        const std::size_t which = fieldSeparators.find(text[i]);
        if (inQuotes || which == fieldSeparators.npos) continue;
        ++all[which];
        // A separator before a blank or at the end of the text counts in all but not in close:
        // "Name, first;Password" has a comma and a semicolon in all, but just the semicolon in
        // close.
        close[which] += i + 1 < text.size() && text[i + 1] != ' ';
    }
    text.remove_prefix(std::min(i + 1, text.size()));
    return close == Counts() ? all : close;
}

// The first row tells what separates all fields. Where several may, that one does which later rows have as often.
char findSeparator(std::string_view text) {
    const Counts first = countInRow(text);
    Counts alike{};
    const bool isClear = std::ranges::count(first, 0u) + 1 >= std::ssize(first);
    while (!isClear && !text.empty()) {
        const Counts row = countInRow(text);
        for (std::size_t i = 0; i < row.size(); ++i) alike[i] += row[i] == first[i];
    }
    std::size_t best = fieldSeparators.size() - 1;
    // For "ann,x;y,1" above "bob,z,1" the first row has one semicolon and two commas. The second
    // agrees on the commas alone, so the comma wins. It also stands when the first row holds no
    // separator.
    for (std::size_t i = fieldSeparators.size(); i-- > 0;)
        if (first[i] > 0 && std::tie(alike[i], first[i]) >= std::tie(alike[best], first[best])) best = i;
    return fieldSeparators[best];
}

// One row as its bytes come in. Quotes stay in the text until the field is complete, so that its outer blanks can be
// told from those within the quotes.
class RowReader {
public:
    RowReader(std::vector<std::string>& row, std::size_t mostFields, char separator)
        : row_(row), mostFields_(mostFields), separator_(separator) {}

    bool take(char c) {  // false when the row has ended
        if (inQuotes_) {
            if (c == '"') {
                // The first quote is stored and held as pending, since it may close the field or
                // begin a pair. A second one right behind it is dropped, so a pair leaves one
                // quote in field_.
                if (!quotePending_) field_ += c;
                quotePending_ = !quotePending_;
                return true;
            }
            if (!quotePending_) {
                field_ += c;
                return true;
            }
            // The pending quote was the closing one, so c is now handled as a byte outside the
            // quotes.
            inQuotes_ = quotePending_ = false;
        }
        if (c == '\n') {
            if (field_.ends_with('\r')) field_.pop_back();
            return false;
        }
        if (c == separator_) {
            endField();
        } else {
            field_ += c;
            inQuotes_ = c == '"';
        }
        return true;
    }
    void end() {
        // An unclosed field gets the closing quote that clean() strips, or clean() could take one
        // of the text's own.
        if (inQuotes_ && !quotePending_) field_ += '"';
        endField();
    }

private:
    void endField() {
        if (row_.size() < mostFields_) row_.push_back(clean(field_));
        field_.clear();
    }
    static std::string clean(std::string_view field) {
        // The mark goes first, as it stands before the opening quote of a file's first field.
        // Blanks go next, while the quotes still shield those within them.
        if (field.starts_with("\xEF\xBB\xBF")) field.remove_prefix(3);
        field = trim(field);
        if (field.ends_with('"')) field.remove_suffix(1);
        if (field.starts_with('"')) field.remove_prefix(1);
        return unguardFormula(toUtf8(field));
    }

    std::vector<std::string>& row_;
    const std::size_t mostFields_;
    const char separator_;
    std::string field_;
    bool inQuotes_ = false, quotePending_ = false;
};

std::string writtenForm(std::string_view field) {
    // An empty field becomes two quotes, so the result is never empty; writePending relies on that
    // to know where a comma belongs.
    if (!field.empty() && field.find_first_of("\" \t,;\r\n") == std::string_view::npos) return std::string(field);
    std::string quoted = "\"";
    for (const char c : field) quoted.append(c == '"' ? 2 : 1, c);
    return quoted + '"';
}
}  // namespace

bool SettingsFileCSV::openRead(std::string_view path) {
    close();
    if (!in_.open(path)) return false;
    if (in_.getSize() == 0) return true;
    std::string start(65536, '\0');
    start.resize(in_.read(start.data(), start.size()));
    isUtf16_ = start.starts_with("\xFF\xFE") || start.starts_with("\xFE\xFF");
    separator_ = findSeparator(start);
    if (!in_.seek(0)) return false;
    // One field more than allowed is kept, so that 1,001 columns can be told from 1,000.
    if (readRow(header_, mostColumns + 1) && header_.size() <= mostColumns) return true;
    close();
    return false;
}
void SettingsFileCSV::close() {
    in_.close();
    header_.clear();
    row_.clear();
    rowCount_ = 0;
    isUtf16_ = false;
}

bool SettingsFileCSV::hasBadHeader() const {
    if (header_.size() == 1) return true;
    return std::ranges::any_of(header_, [](const std::string& name) {
        return name.empty() || (name.find('@') != name.npos && name.find(' ') == name.npos);
    });
}
std::string SettingsFileCSV::getColumnName(std::size_t index) const {
    return index < header_.size() ? header_[index] : std::string();
}
bool SettingsFileCSV::findColumn(std::string_view name, std::size_t& index) const {
    for (std::size_t i = 0; i < header_.size(); ++i)
        if (equalsNoCase(header_[i], name)) {
            index = i;
            return true;
        }
    return false;
}

// A blank line counts as a row of empty fields. At the end row_ keeps the last row.
bool SettingsFileCSV::readNextRow() {
    std::vector<std::string> row;
    return readRow(row, header_.size()) && takeRow(std::move(row));
}
bool SettingsFileCSV::useHeaderAsRow() { return !header_.empty() && takeRow(header_); }
bool SettingsFileCSV::takeRow(std::vector<std::string> row) {
    row_ = std::move(row);
    row_.resize(header_.size());
    ++rowCount_;
    return true;
}
std::string SettingsFileCSV::getField(std::size_t index) const {
    return index < row_.size() ? row_[index] : std::string();
}

bool SettingsFileCSV::readRow(std::vector<std::string>& row, std::size_t mostFields) {
    row.clear();
    unsigned char byte;
    if (!in_.isOpen() || !in_.readByte(byte)) return false;
    RowReader reader(row, mostFields, separator_);
    std::size_t count = 0;
    do {
        // Bytes beyond the limit are skipped up to the next line feed, even one within quotes.
        if (++count > mostRowBytesRead ? byte == '\n' : !reader.take(char(byte))) break;
    } while (in_.readByte(byte));
    // This also follows the end of the file or a failed read in mid-row: what came so far is the
    // row.
    reader.end();
    return true;
}

bool SettingsFileCSV::openWrite(std::string_view path) {
    closeWrite();
    return out_.open(path, FileOpen::createEmpty);
}
bool SettingsFileCSV::addHeaderField(std::string_view text) { return headerPhase_ && addPending(text); }
bool SettingsFileCSV::addField(std::string_view text) {
    return !headerPhase_ && pending_.size() < headerColumns_ && addPending(guardFormula(text));
}
bool SettingsFileCSV::addPending(std::string_view text) {
    // The 2 leaves room for CR LF, and each field adds one byte for its comma. A row with nothing
    // in it yet takes a field of 10485757 bytes but none longer.
    if (text.size() + pendingBytes_ + 2 > mostRowBytesWritten) return false;
    pending_.emplace_back(text);
    pendingBytes_ += text.size() + 1;
    return true;
}
bool SettingsFileCSV::endRow() {
    if (pending_.empty()) return false;
    if (headerPhase_) headerColumns_ = pending_.size();
    headerPhase_ = false;
    return writePending("\r\n");
}
bool SettingsFileCSV::writePending(std::string_view lineEnd) {
    std::string line;
    for (const auto& field : pending_) {
        if (!line.empty()) line += ',';
        line += writtenForm(field);
    }
    // Cleared before the write, so that a row whose write fails does not come again with the next
    // one.
    pending_.clear();
    pendingBytes_ = 0;
    return out_.write(line.append(lineEnd));
}
bool SettingsFileCSV::closeWrite() {
    bool good = true;
    if (out_.isOpen()) {
        if (!pending_.empty()) good = writePending("");
        // The close stands first in the expression, so that it happens even after a failed write.
        good = out_.close() && good;
    }
    pending_.clear();
    pendingBytes_ = headerColumns_ = 0;
    headerPhase_ = true;
    return good;
}

std::string cleanCsvField(std::string_view field) {
    std::string line(field);
    replaceChar(line, '\0', ' ');
    replaceAll(line, "\r\n", " ");
    replaceChar(line, '\n', ' ');
    replaceChar(line, '\r', ' ');
    return line;
}

}  // namespace ovx
