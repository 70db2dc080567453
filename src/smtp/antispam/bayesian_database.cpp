#include "smtp/antispam/bayesian_database.h"

#include <algorithm>

#include "core/files/little_endian.h"
#include "core/text/strings.h"
#include "core/time/date_time.h"
#include "platform/random.h"
#include "smtp/antispam/bayesian_maths.h"
namespace ovx {
namespace {

constexpr std::int32_t bayesVersion = 1;
constexpr std::size_t reservedInBayes = 1024;  // behind the numbers of the header; it begins with two more
constexpr std::size_t longestStoredText = 127;

std::uint16_t today() { return std::uint16_t(DateTime::now().diffDays(DateTime::fromText("20000101000000"))); }

void halve(std::uint32_t& count) {
    if (count > 1) count >>= 1;
}

}  // namespace

// At the largest number everything is halved, which keeps the proportions.
void BayesianDatabase::countMessage(bool isSpam) {
    std::uint32_t& messages = isSpam ? spamMessages_ : goodMessages_;
    if (messages < UINT32_MAX) {
        ++messages;
        return;
    }
    spamMessages_ >>= 1;
    goodMessages_ >>= 1;
    for (auto& [hash, entry] : entries_) {
        halve(entry.counts.spam);
        halve(entry.counts.good);
    }
}

LearnedMark BayesianDatabase::learn(bool isSpam, const Tokens& tokens) {
    ++changes_;
    while (!isChapterOpen_) {  // by chance, so that it is none of a lost or foreign database
        chapter_ = 1 + platform::randomBelow(LearnedMark::mostChapters - 1);
        isChapterOpen_ = chapters_.insert(chapter_).second;
    }
    countMessage(isSpam);
    const std::uint16_t day = today();
    for (const auto& [token, count] : tokens) {
        const auto [place, isNew] = entries_.try_emplace(token.hash);
        Entry& entry = place->second;
        std::uint32_t& seen = isSpam ? entry.counts.spam : entry.counts.good;
        if (isNew) {
            entry.text = token.text;
            entry.day = day;
            seen = 1;
            continue;
        }
        if (seen > UINT32_MAX - count) {
            entry.counts.spam >>= 1;
            entry.counts.good >>= 1;
        }
        seen += count;
    }
    return getMark(isSpam);
}

void BayesianDatabase::unlearn(bool isSpam, const Tokens& tokens) {
    std::uint32_t& messages = isSpam ? spamMessages_ : goodMessages_;
    if (messages > 0) --messages;
    for (const auto& [token, count] : tokens) {
        const auto found = entries_.find(token.hash);
        if (found == entries_.end()) continue;
        auto& [spam, good] = found->second.counts;
        std::uint32_t& seen = isSpam ? spam : good;
        seen -= std::min(seen, count);
        if (spam == 0 && good == 0) entries_.erase(found);
    }
}

LearnedMark BayesianDatabase::getLearned(const MailTrace& mail) const {
    if (const auto note = notes_.find(mail.id); note != notes_.end()) return getMark(note->second);
    return chapters_.contains(mail.mark.chapter) ? mail.mark : LearnedMark();
}
void BayesianDatabase::learnAgain(bool isSpam, const Tokens& tokens, const MailTrace& mail) {
    const LearnedMark before = getLearned(mail);
    if (!(isSpam ? before.asSpam : before.asNonSpam)) (void)learn(isSpam, tokens);
    if (isSpam ? before.asNonSpam : before.asSpam) unlearn(!isSpam, tokens);
    notes_[mail.id] = isSpam;
    ++changes_;
}

std::vector<BayesianDatabase::Counts> BayesianDatabase::lookupCounts(const Tokens& tokens, double goodWeight) {
    const std::uint16_t day = today();
    std::vector<Counts> all;
    all.reserve(tokens.size());
    for (const auto& [token, count] : tokens) {
        const auto found = entries_.find(token.hash);
        Entry* entry = found != entries_.end() ? &found->second : findDegenerate(token.text, goodWeight);
        all.push_back(entry ? entry->counts : Counts{});
        if (!entry || entry->day == day) continue;
        entry->day = day;
        ++changes_;
    }
    return all;
}

// The most telling of the known tokens that differ only in prefix, letter case or the number of "!".
BayesianDatabase::Entry* BayesianDatabase::findDegenerate(std::string_view text, double goodWeight) {
    const auto star = text.find('*');
    const std::string_view prefix = star == text.npos ? std::string_view() : text.substr(0, star + 1);
    std::string_view word = text.substr(prefix.size());
    const std::size_t marks = word.size() - (word.find_last_not_of('!') + 1);
    word.remove_suffix(marks);
    if (word.empty()) return nullptr;

    const std::string lower = toLowerCase(word), upper = toUpperCase(word);
    const std::string variants[] = {upper.substr(0, 1) + lower.substr(1), lower, upper};
    Entry* best = nullptr;
    double bestInterest = 0;
    std::string candidate;
    const auto look = [&](std::string_view withPrefix, std::size_t withMarks) {
        for (const std::string& variant : variants) {
            candidate.assign(withPrefix).append(variant).append(withMarks, '!');
            const auto found = entries_.find(BayesToken::hashOf(candidate));
            if (found == entries_.end()) continue;
            const auto [spam, good] = found->second.counts;
            const double interest = BayesianMaths::interest(
                BayesianMaths::tokenSpamLikelihood(spam, good, spamMessages_, goodMessages_, goodWeight));
            if (interest <= bestInterest) continue;
            best = &found->second;
            bestInterest = interest;
        }
    };
    const auto lookWith = [&](std::string_view withPrefix) {
        if (marks >= 2) look(withPrefix, marks);
        if (marks >= 1) look(withPrefix, 1);
        look(withPrefix, 0);
    };
    if (!prefix.empty()) lookWith(prefix);
    lookWith({});
    return best;
}

std::size_t BayesianDatabase::expire(unsigned days) {
    const std::uint16_t day = today();
    const std::size_t removed = std::erase_if(
        entries_, [&](const auto& e) { return e.second.day <= day && unsigned(day - e.second.day) > days; });
    if (removed > 0) ++changes_;
    return removed;
}

// What a damaged file holds in front of the damage is kept.
bool BayesianDatabase::read(std::string_view file) {
    *this = {};
    std::int32_t version = 0;
    std::uint32_t count = 0, chapters = 0, notes = 0;
    if (!takeNumber(file, version) || version != bayesVersion || !takeNumber(file, spamMessages_) ||
        !takeNumber(file, goodMessages_) || !takeNumber(file, count) || file.size() < reservedInBayes) {
        *this = {};
        return false;
    }
    std::string_view reserved = file.substr(0, reservedInBayes);
    (void)(takeNumber(reserved, chapters) && takeNumber(reserved, notes));
    file.remove_prefix(reservedInBayes);
    while (count > 0 && readEntry(file)) --count;
    if (count == 0) readMessages(file, chapters, notes);
    return true;
}

bool BayesianDatabase::readEntry(std::string_view& file) {
    std::uint8_t length = 0;
    if (!takeNumber(file, length) || length > longestStoredText || file.size() < length) return false;
    const BayesToken token(file.substr(0, length));
    file.remove_prefix(length);
    Entry entry;
    entry.text = token.text;
    if (!takeNumber(file, entry.counts.spam) || !takeNumber(file, entry.counts.good) || !takeNumber(file, entry.day) ||
        !takeNumber(file, entry.reserved))
        return false;
    entries_.emplace(token.hash, std::move(entry));
    return true;
}

// Of an older file no chapters are known. What it has learned stands in the marks that name none.
void BayesianDatabase::readMessages(std::string_view file, std::uint32_t chapters, std::uint32_t notes) {
    if (chapters == 0 && (spamMessages_ > 0 || goodMessages_ > 0)) chapters_.insert(0);
    for (; chapters > 0 && takeNumber(file, chapter_); --chapters) chapters_.insert(chapter_);
    std::uint64_t id = 0;
    std::uint8_t isSpam = 0;
    for (; notes > 0 && takeNumber(file, id) && takeNumber(file, isSpam); --notes) notes_[id] = isSpam != 0;
}

BayesianDatabase::Snapshot BayesianDatabase::takeSnapshot() {
    isChapterOpen_ = false;
    Snapshot all;
    appendNumber(all.header, bayesVersion);
    appendNumber(all.header, spamMessages_);
    appendNumber(all.header, goodMessages_);
    appendNumber(all.header, std::uint32_t(entries_.size()));
    appendNumber(all.header, std::uint32_t(chapters_.size()));
    appendNumber(all.header, std::uint32_t(notes_.size()));
    all.header.append(reservedInBayes - 2 * sizeof(std::uint32_t), '\0');
    for (const std::uint32_t chapter : chapters_) appendNumber(all.messages, chapter);
    for (const auto& [id, isSpam] : notes_) {
        appendNumber(all.messages, id);
        appendNumber(all.messages, std::uint8_t(isSpam));
    }
    all.places.reserve(entries_.size());
    all.entries.reserve(entries_.size() * 24);  // more than most need
    for (const auto& [hash, entry] : entries_) {
        all.places.emplace_back(hash, all.entries.size());
        appendNumber(all.entries, std::uint8_t(entry.text.size()));
        all.entries += entry.text;
        appendNumber(all.entries, entry.counts.spam);
        appendNumber(all.entries, entry.counts.good);
        appendNumber(all.entries, entry.day);
        appendNumber(all.entries, entry.reserved);
    }
    return all;
}

std::string BayesianDatabase::Snapshot::makeFile() {
    constexpr std::size_t bytesBesideText = 13;
    std::ranges::sort(places);
    std::string file = std::move(header);
    file.reserve(file.size() + entries.size() + messages.size());
    for (const auto& [hash, start] : places)
        file.append(entries, start, bytesBesideText + static_cast<unsigned char>(entries[start]));
    file += messages;
    return file;
}

}  // namespace ovx
