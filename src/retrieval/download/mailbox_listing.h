#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>
namespace ovx {

// What a remote server says that it holds, put together from the lines of its answers to LIST and UIDL. RFC 1939 7
// leaves UIDL to the server; here it must have it, or kept mail would come again each time.
class MailboxListing {
public:
    static constexpr std::size_t most = 500000;            // as many as a history holds
    static constexpr std::size_t mostLines = 2000000;      // an answer with more has no end
    static constexpr std::size_t mostIdBytes = 70 * most;  // an id has 70 characters at the most

    struct Message {
        std::uint32_t number = 0;
        std::uint64_t size = 0;
        std::string id;  // no two are the same
        // The server gave a later message the same id. They are told apart by their order, so this one must not leave
        // the server before that one.
        bool hasLaterTwin = false;
    };

    // Each takes the next line of its answer, the closing dot too, and answers what is wrong with it, in the words of
    // the log. Empty when nothing is.
    std::string_view addSizeLine(std::string_view line);
    std::string_view addIdLine(std::string_view line);

    const std::vector<Message>& messages() const { return messages_; }

    // The id in the answer to "UIDL NUMBER"; nothing when it is no such answer.
    static std::optional<std::string> findId(std::string_view reply, std::uint32_t number);

private:
    void tellTwinsApart();

    std::vector<Message> messages_;
    std::unordered_set<std::uint32_t> numbers_;
    std::size_t sizeLines_ = 0, idLines_ = 0, idBytes_ = 0;
};

}  // namespace ovx
