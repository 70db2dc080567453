// Several mail programs change one folder at the same time. Each keeps a model of what it was told and of nothing else,
// and that must always lead it to the messages that it means.
#include <gmock/gmock.h>

#include <map>
#include <random>
#include <thread>

#include "access/imap4/imap4_selected_folder.h"
#include "testing/access/test_imap4.h"

using namespace ovx;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

namespace {

struct Message {
    std::uint32_t uid = 0;  // 0 until it was asked for
    std::string flags = {};
    bool operator==(const Message&) const = default;
};
void PrintTo(const Message& m, std::ostream* out) { *out << m.uid << "(" << m.flags << ")"; }

class Program {
public:
    explicit Program(IMAP4Dialogue client) : client_(std::move(client)) {
        run("SELECT Inbox");
        learnNew();
    }

    // Sends a command, takes in what it is told and answers the last line.
    std::string run(const std::string& command) {
        lines = client_.ask(command);
        for (std::size_t i = 0; i + 1 < lines.size(); ++i) hear(lines[i]);
        return lines.back();
    }
    void learn() {
        if (run("NOOP") != "OK NOOP completed.") ADD_FAILURE() << lines.back();
        learnNew();
    }
    void learnNew() {
        while (!told.empty() && told.back().uid == 0) run("FETCH 1:* (UID FLAGS)");
    }

    std::vector<Message> told;
    std::vector<std::string> lines;

private:
    static std::string between(const std::string& text, const std::string& before, char end) {
        const auto at = text.find(before);
        if (at == text.npos) return {};
        return text.substr(at + before.size(), text.find(end, at + before.size()) - at - before.size());
    }
    void hear(const std::string& line) {
        const auto words = splitString(line, ' ');
        if (words.size() < 3 || !isAllDigits(words[1])) return;
        const std::size_t number = textToULong(words[1]);
        if (words[2] == "EXISTS") {
            EXPECT_GE(number, told.size());
            told.resize(number);
        } else if (words[2] == "EXPUNGE") {
            ASSERT_LE(number, told.size()) << line;
            told.erase(told.begin() + std::ptrdiff_t(number - 1));
        } else if (words[2] == "FETCH") {
            ASSERT_LE(number, told.size()) << line;
            Message& message = told[number - 1];
            if (line.find("FLAGS (") != line.npos) message.flags = between(line, "FLAGS (", ')');
            const std::uint32_t uid = textToULong(between(line, "UID ", ' '));
            if (uid != 0) {
                EXPECT_TRUE(message.uid == 0 || message.uid == uid) << line;
                message.uid = uid;
            }
        }
    }
    IMAP4Dialogue client_;
};

class TwoSessions : public ::testing::Test, protected TestIMAP4 {
protected:
    TwoSessions() {
        (void)open("ann")->createDirectory("TEST", "Other");
        for (int i = 0; i < 5; ++i) arrive();
    }
    std::uint32_t random(std::size_t below) { return std::uint32_t(random_() % below); }

    void arrive() {
        const std::uint32_t marks = random(2) ? std::uint32_t(MailFlags::forwarded) : 0;
        const std::string text = "text " + std::to_string(++arrived_);
        texts_[deliver("ann", "Inbox", text, MailFlags{MailFlags::recent | marks})] = text;
    }
    std::map<std::uint32_t, MailFlags> disk(std::string_view folder = "Inbox") {
        std::map<std::uint32_t, MailFlags> found;
        const auto listing = open("ann")->viewDirectory("TEST", folder);
        listing->mails().each([&](const MailState& mail) { found[mail.uid] = mail.flags; });
        return found;
    }
    void expectInStep(Program& program) {
        program.learn();
        std::vector<Message> there;
        for (const auto& [uid, flags] : disk()) there.push_back({uid, IMAP4Flags(flags)});
        EXPECT_EQ(program.told, there);
    }
    static std::string IMAP4Flags(MailFlags flags) { return IMAP4SelectedFolder::flagsText(flags); }

    // The messages from one number to another, as the program knows them.
    struct Choice {
        std::string set;
        std::vector<std::uint32_t> uids;
    };
    Choice choose(const Program& program) {
        const std::size_t first = random(program.told.size());
        const std::size_t last = std::min(first + random(3), program.told.size() - 1);
        Choice choice{std::to_string(first + 1) + ":" + std::to_string(last + 1), {}};
        for (std::size_t i = first; i <= last; ++i) choice.uids.push_back(program.told[i].uid);
        return choice;
    }

    void store(Program& program) {
        static constexpr std::pair<std::string_view, std::uint32_t> flags[] = {
            {"(\\Deleted)", 0x20}, {"(\\Seen \\Flagged)", 0x41}, {"(\\Answered)", 0x04}};
        const auto& [names, bits] = flags[random(3)];
        const std::uint32_t kind = random(3);
        const FlagChange change = kind == 0   ? FlagChange{bits, 0xF7}
                                  : kind == 1 ? FlagChange{bits, 0}
                                              : FlagChange{0, bits};
        const Choice chosen = choose(program);
        auto expected = disk();
        for (const std::uint32_t uid : chosen.uids)
            if (const auto found = expected.find(uid); found != expected.end())
                found->second = change.applyTo(found->second);
        const std::string_view item[] = {"FLAGS ", "+FLAGS ", "-FLAGS "};
        EXPECT_EQ(program.run("STORE " + chosen.set + " " + std::string(item[kind]) + std::string(names)),
                  "OK STORE completed.");
        EXPECT_EQ(disk(), expected) << chosen.set;
    }

    void copy(Program& program) {
        const Choice chosen = choose(program);
        const std::string target = random(3) ? "Other" : "Inbox";
        const auto before = disk(target), source = disk();
        const bool isWhole = std::ranges::all_of(chosen.uids, [&](std::uint32_t uid) { return source.contains(uid); });
        const std::string answer = program.run("COPY " + chosen.set + " " + target);
        if (!isWhole) {
            EXPECT_EQ(answer, "NO Copy Failure: The UID does not exist.");
            EXPECT_EQ(disk(target), before);
            return;
        }
        EXPECT_THAT(answer, StartsWith("OK [COPYUID "));
        auto after = disk(target);
        for (const auto& [uid, flags] : before) after.erase(uid);
        ASSERT_EQ(after.size(), chosen.uids.size());
        auto copied = chosen.uids.begin();
        for (const auto& [uid, flags] : after) {
            EXPECT_EQ(flags, source.at(*copied));
            const MailState mail = *open("ann")->viewDirectory("TEST", target)->findByUid(uid);
            EXPECT_EQ(texts_[uid] = platform::readFile(mail.getPath()).value_or(""), texts_[*copied++]);
        }
    }

    void read(Program& program) {
        const std::uint32_t number = random(program.told.size()) + 1, uid = program.told[number - 1].uid;
        program.run("FETCH " + std::to_string(number) + " BODY.PEEK[]");
        if (disk().contains(uid)) {
            EXPECT_THAT(program.lines, Contains(HasSubstr(texts_[uid]))) << uid;
        }
    }

    void search(Program& program) {
        EXPECT_EQ(program.run("SEARCH DELETED"), "OK SEARCH completed.");
        std::string expected = "* SEARCH";
        for (std::size_t i = 0; i < program.told.size(); ++i)
            if (containsText(program.told[i].flags, "\\Deleted")) expected += " " + std::to_string(i + 1);
        EXPECT_THAT(program.lines, Contains(expected));
    }

    void expunge(Program& program) {
        auto expected = disk();
        std::erase_if(expected, [](const auto& mail) { return mail.second.has(MailFlags::deleted); });
        EXPECT_EQ(program.run("EXPUNGE"), "OK EXPUNGE completed.");
        EXPECT_EQ(disk(), expected);
    }

    std::mt19937 random_{20};
    int arrived_ = 0;
    std::map<std::uint32_t, std::string> texts_;
};

TEST_F(TwoSessions, NeverDisagreeWithTheDisk) {
    Program programs[] = {Program(connect("ann")), Program(connect("ann"))};
    for (int step = 0; step < 600 && !HasFailure(); ++step) {
        SCOPED_TRACE("step " + std::to_string(step));
        Program& program = programs[random(2)];
        program.learnNew();
        if (program.told.size() < 4 || random(6) == 0) {
            arrive();
            if (program.told.empty()) program.learn();
            continue;
        }
        switch (random(8)) {
            case 0: expectInStep(program); break;
            case 1: expunge(program); break;
            case 2: copy(program); break;
            case 3: read(program); break;
            case 4: search(program); break;
            default: store(program); break;
        }
    }
    for (Program& program : programs) expectInStep(program);
}

// The same without taking turns; what each sees meanwhile is its own affair, but in the end all agree.
TEST_F(TwoSessions, AgreeInTheEnd) {
    std::vector<std::unique_ptr<Program>> programs;
    for (int i = 0; i < 3; ++i) programs.push_back(std::make_unique<Program>(connect("ann")));
    std::vector<std::thread> threads;
    for (const auto& program : programs)
        threads.emplace_back([&program = *program, seed = threads.size()] {
            std::mt19937 random{std::uint32_t(seed)};
            static constexpr std::string_view commands[] = {
                "STORE 1 +FLAGS (\\Deleted)",     "STORE * FLAGS (\\Seen)", "COPY 1:* Inbox",        "EXPUNGE",
                "UID STORE 1:* +FLAGS (\\Draft)", "UID EXPUNGE 1:*",        "FETCH 1:* (UID FLAGS)", "NOOP",
            };
            for (int step = 0; step < 100; ++step) {
                std::string command(commands[random() % std::size(commands)]);
                if (program.told.size() > 30) command = "STORE 5:* +FLAGS (\\Deleted)";
                program.run(command);
            }
        });
    for (std::thread& thread : threads) thread.join();
    for (const auto& program : programs) expectInStep(*program);
}

}  // namespace
