#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "smtp/antispam/bayesian_tokenizer.h"
namespace ovx {

// What the Bayesian filter has learned: how often each token was seen in either kind of mail. It has no lock.
class BayesianDatabase {
public:
    using Tokens = std::vector<BayesianTokenizer::Count>;

    void learn(bool isSpam, const Tokens& tokens);  // one message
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
        std::string header, entries;
        std::vector<std::pair<std::uint32_t, std::size_t>> places;  // hash and start of each entry
        std::string makeFile();
    };
    Snapshot takeSnapshot() const;

private:
    struct Entry {
        std::string text;
        Counts counts;
        std::uint16_t day = 0;       // since the year 2000, of its last use
        std::uint16_t reserved = 0;  // kept as the file has it
    };
    Entry* findDegenerate(std::string_view text, double goodWeight);
    void countMessage(bool isSpam);

    std::uint32_t spamMessages_ = 0, goodMessages_ = 0;
    std::unordered_map<std::uint32_t, Entry> entries_;  // by the token's hash
    std::uint64_t changes_ = 0;
};

}  // namespace ovx
