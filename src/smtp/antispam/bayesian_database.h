#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "message/learned_mark.h"
#include "smtp/antispam/bayesian_tokenizer.h"
namespace ovx {

// By what a message is known when it comes back to be learned, as the same kind or the other: its mark, and an id where
// the mark cannot say it, or not yet.
struct MailTrace {
    std::uint64_t id = 0;
    LearnedMark mark;
};

// What the Bayesian filter has learned: how often each token was seen in either kind of mail, and from which messages.
// It grows in chapters, of which each save ends one, and a message's mark names the chapter in which it was learned.
// Until it has that mark, a note that is saved with the words says the same. It has no lock.
class BayesianDatabase {
public:
    using Tokens = std::vector<BayesianTokenizer::Count>;

    LearnedMark learn(bool isSpam, const Tokens& tokens);  // one message that is new; answers its mark
    // One that may be known. What it counted as before is taken back, and it gets a note.
    void learnAgain(bool isSpam, const Tokens& tokens, const MailTrace& mail);
    LearnedMark getLearned(const MailTrace& mail) const;                            // as what it counts here
    LearnedMark getMark(bool isSpam) const { return {isSpam, !isSpam, chapter_}; }  // to replace a note
    void dropNote(std::uint64_t id) { changes_ += notes_.erase(id); }

    struct Counts {
        std::uint32_t spam = 0, good = 0;
    };
    // For each of the tokens, in their order. One that is unknown counts as a related spelling, if there is one.
    std::vector<Counts> lookupCounts(const Tokens& tokens, double goodWeight);
    std::size_t expire(unsigned days);  // forgets what was neither learned nor looked up for longer

    std::uint32_t getSpamMessages() const { return spamMessages_; }
    std::uint32_t getGoodMessages() const { return goodMessages_; }
    std::size_t getTokenCount() const { return entries_.size(); }
    std::uint64_t getChanges() const { return changes_; }  // another number: something has changed

    // What a file of it holds. The content is made in two steps, since only the first needs the database.
    [[nodiscard]] bool read(std::string_view file);
    struct Snapshot {
        std::string header, entries, messages;
        std::vector<std::pair<std::uint32_t, std::size_t>> places;  // hash and start of each entry
        std::string makeFile();
    };
    Snapshot takeSnapshot();  // ends the chapter

private:
    struct Entry {
        std::string text;
        Counts counts;
        std::uint16_t day = 0;       // since the year 2000, of its last use
        std::uint16_t reserved = 0;  // kept as the file has it
    };
    Entry* findDegenerate(std::string_view text, double goodWeight);
    void countMessage(bool isSpam);
    void unlearn(bool isSpam, const Tokens& tokens);
    bool readEntry(std::string_view& file);
    void readMessages(std::string_view file, std::uint32_t chapters, std::uint32_t notes);

    std::uint32_t spamMessages_ = 0, goodMessages_ = 0;
    std::unordered_map<std::uint32_t, Entry> entries_;  // by the token's hash
    std::uint64_t changes_ = 0;

    std::unordered_set<std::uint32_t> chapters_;
    std::uint32_t chapter_ = 0;
    bool isChapterOpen_ = false;
    std::unordered_map<std::uint64_t, bool> notes_;  // by the message's id: whether it counts as spam
};

}  // namespace ovx
