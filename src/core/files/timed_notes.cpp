#include "core/files/timed_notes.h"

#include <algorithm>

#include "core/crypto/digests.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::size_t mostNotes = 100'000;
constexpr std::size_t digestLength = 12;  // characters of Base64

std::int64_t nowInSeconds() { return platform::now() / 1'000'000'000; }

std::string digestOf(std::string_view key) {
    return base64Encode(digest(DigestType::sha256, toLowerCase(key))).substr(0, digestLength);
}

}  // namespace

// One from the future is from a clock that was wrong.
bool TimedNotes::isOver(const Note& note, std::int64_t now) const {
    return note.time > now || note.time <= now - life_;
}
std::string TimedNotes::Note::asLine() const {
    return who + intToString(time) + (text.empty() ? "" : " " + text) + "\n";
}

void TimedNotes::keepIn(std::string path) {
    const std::scoped_lock hold(lock_);
    if (path == path_) return;
    path_ = std::move(path);
    const std::string file = platform::readFile(path_).value_or("");
    const std::int64_t now = nowInSeconds();
    for (const std::string& line : splitString(file, '\n')) {
        if (line.size() <= digestLength) continue;
        const std::size_t space = std::min(line.find(' ', digestLength), line.size());
        Note note{.who = line.substr(0, digestLength),
                  .time = textToInt64(line.substr(digestLength, space - digestLength)),
                  .text = line.substr(std::min(space + 1, line.size()))};
        if (!isOver(note, now)) add(std::move(note));
        ++linesInFile_;
    }
    if (linesInFile_ > notes_.size()) writeAll();
}

TimedNotes::Text TimedNotes::change(std::string_view key, const std::function<Text(const Text& now)>& next) {
    const std::string who = digestOf(key);
    const std::int64_t now = nowInSeconds();
    const std::scoped_lock hold(lock_);
    forgetOld(now);
    const auto known = latest_.find(who);
    const Note* const last = known == latest_.end() ? nullptr : &notes_[known->second - first_];
    const Text before = last && !isOver(*last, now) ? Text(last->text) : Text();
    if (Text after = next(before); after && after != before) {
        add({.who = who, .time = now, .text = std::move(*after)});
        store(notes_.back());
    }
    return before;
}

void TimedNotes::add(Note note) {
    latest_[note.who] = first_ + notes_.size();
    notes_.push_back(std::move(note));
}
void TimedNotes::forgetOld(std::int64_t now) {
    for (; !notes_.empty() && (notes_.size() > mostNotes || isOver(notes_.front(), now)); ++first_) {
        if (const auto known = latest_.find(notes_.front().who); known->second == first_) latest_.erase(known);
        notes_.pop_front();
    }
}

// --- The file: a line for each note, the latest at the end

void TimedNotes::store(const Note& note) {
    if (path_.empty()) return;
    if (++linesInFile_ > 2 * mostNotes) return writeAll();
    (void)platform::File(path_, platform::File::Open::append).write(note.asLine());
}
void TimedNotes::writeAll() {
    std::string text;
    for (const Note& note : notes_) text += note.asLine();
    linesInFile_ = notes_.size();
    (void)platform::replaceFile(path_, text);
}

}  // namespace ovx
