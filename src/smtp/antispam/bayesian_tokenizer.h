#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>
namespace ovx {
class MailReader;

// A word as the filter knows it. Its hash is its identity; the text is kept for the database's file and for related
// spellings.
struct BayesToken {
    static constexpr std::size_t mostBytes = 40;

    std::uint32_t hash = 0;
    std::string text;

    BayesToken() = default;
    explicit BayesToken(std::string_view text);  // cut to `mostBytes`
    static std::uint32_t hashOf(std::string_view text);
};

// The distinct words of one message and how often each occurs. Words of some headers, of the headers of parts and of
// links carry a prefix like "Subject*", so that they count apart.
class BayesianTokenizer {
public:
    explicit BayesianTokenizer(std::size_t maxTokens) : maxTokens_(maxTokens) {}

    // False when the message cannot be read.
    [[nodiscard]] bool tokenizeMail(MailReader& mail);
    [[nodiscard]] bool tokenizeFile(std::string_view path);

    struct Count {
        BayesToken token;
        std::uint32_t count = 0;
    };
    const std::vector<Count>& tokens() const { return tokens_; }  // in the order of their hashes

private:
    void readHeader(MailReader& mail);
    void readParts(MailReader& mail);
    void readLines(MailReader& mail, std::uint64_t count, std::string_view prefix);
    void addLine(std::string_view line, std::string_view prefix, bool findLinks);
    void addWord(std::string_view prefix, std::string_view word);

    const std::size_t maxTokens_;
    std::vector<Count> tokens_;
    std::unordered_map<std::uint32_t, std::size_t> places_;  // in `tokens_` while it is filled
    std::string line_, text_;
};

}  // namespace ovx
