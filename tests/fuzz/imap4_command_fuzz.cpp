// An IMAP4 command with its literals, and what SEARCH and FETCH make of its arguments and of a message.
#include <cstdint>
#include <cstdlib>

#include "access/imap4/imap4_folder_pattern.h"
#include "access/imap4/imap4_mail_search.h"
#include "testing/test_folder.h"

namespace ovx {
namespace {

using Outcome = IMAP4CommandReader::Outcome;

// Aborting ends the process in every build, whereas an assert would vanish where NDEBUG is set,
// and the fuzzer would notice nothing.
void check(bool holds) {
    if (!holds) std::abort();
}

// A stored message that has a bit of everything.
class StoredMail {
public:
    StoredMail() {
        // The subject is folded over two lines, and the date falls on another day in UTC: 23:59:59
        // -0800 on 5 January is 07:59:59 on 6 January. The parts are a text and a nested message
        // with a header of its own.
        const std::string path = folder_ / MessageFileName{1, {MailFlags::seen}, "x"}.text();
        check(bool(
            platform::replaceFile(path,
                                  "Subject: one\r\n two\r\nDate: Fri, 05 Jan 2024 23:59:59 -0800\r\nTo: ann\r\n"
                                  "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\ntext\r\n"
                                  "--b\r\nContent-Type: message/rfc822\r\n\r\nSubject: in\r\n\r\nhi\r\n--b--\r\n")));
        mail_ = *MailState::fromFile(path);
    }

    void search(const std::vector<IMAP4Argument>& args) {
        const auto key = checkSearchKeys(args);
        if (!key) return;
        // A "none" key over a single key is its negation, so exactly one of the two searches must
        // match. An empty result from either counts as a failure, not as a miss.
        const IMAP4SearchKey inverse{.kind = IMAP4SearchKey::none, .keys = {*key}};
        const auto found = search_.matchesCriteria({mail_, 1, true}, *key);
        const auto missed = search_.matchesCriteria({mail_, 1, true}, inverse);
        check(found && missed && *found != *missed);
    }

    void fetch(const std::vector<IMAP4Argument>& args) {
        const IMAP4FetchItems asked = IMAP4FetchItems::parse(args);
        if (!asked.refusal.empty()) return;
        for (const IMAP4FetchItem& item : asked.items) {
            // A line break in an item's name would cut in two any response line that repeats it.
            check(item.name.find_first_of("\r\n") == item.name.npos);
            if (item.kind != IMAP4FetchItem::bodySection) continue;
            const auto literal = search_.renderBodySection(mail_, item);
            // The outer result must succeed, while the inner one may be empty and then has nothing
            // to write.
            check(bool(literal));
            if (!*literal) continue;
            std::uint64_t size = 0;
            check(search_.writeLiteral(**literal, [&](std::string_view bytes) {
                size += bytes.size();
                return true;
            }));
            // In IMAP a literal's size goes out ahead of its octets, so a wrong count would put
            // the client out of step with the stream.
            check(size == (*literal)->size);
        }
    }

private:
    // Members are built in this order and destroyed in reverse: the folder outlives the mail read
    // from it, and known_ exists before search_ is given it.
    TestFolder folder_;
    MailState mail_;
    IMAP4KnownMessages known_;
    IMAP4MailSearch search_{known_,
                            [](const MailState& mail, MessageLines& file) { return file.open(mail.getPath()); }};
};

// Reads as the session does: lines, and between them the octets that they announce.
bool readCommand(std::string_view bytes, IMAP4CommandReader& reader) {
    while (true) {
        // Without a line feed the rest of the bytes is the line. For "a LOGIN {3}\r\nann x\r\n"
        // the reader gets the line "a LOGIN {3}\r", the octets "ann" and the line " x\r".
        const std::size_t end = std::min(bytes.find('\n'), bytes.size());
        const Outcome outcome = reader.addLine(bytes.substr(0, end));
        bytes.remove_prefix(std::min(end + 1, bytes.size()));
        if (outcome.kind == Outcome::refused) return false;
        if (outcome.kind != Outcome::literal) return true;
        // Input that ends inside a literal is no complete command.
        if (outcome.announced.size > bytes.size()) return false;
        reader.addOctets(bytes.substr(0, outcome.announced.size));
        bytes.remove_prefix(outcome.announced.size);
    }
}

}  // namespace
}  // namespace ovx

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace ovx;
    // Built at the first input and kept for the later ones, so the message is written and parsed
    // once.
    static StoredMail mail;
    IMAP4CommandReader reader;
    if (!readCommand({reinterpret_cast<const char*>(data), size}, reader)) return 0;
    const IMAP4Command& command = reader.command();
    check(!command.tag.empty() && command.args.size() <= IMAP4CommandReader::mostArguments);
    mail.search(command.args);
    mail.fetch(command.args);
    for (const IMAP4Argument& arg : command.args) {
        (void)matchFolderPattern(arg.joined(), command.word);
        if (const auto set = NamedNumbers::parse(arg.text)) (void)set->contains(1, true);
        // A copy, because the loop runs over command.args itself; the pointer difference below is
        // the index of arg in that vector.
        auto rest = command.args;
        (void)parseFlagList(rest, std::size_t(&arg - command.args.data()), true);
    }
    return 0;
}
