#include "core/logs/log_file.h"

#include <gmock/gmock.h>

#include <thread>

#include "core/catalogue/message_store.h"
#include "core/logs/log_shares.h"
#include "core/logs/logging.h"
#include "platform/clock.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {
using testing::ElementsAre;

// The lines of a log without their times, which all look the same.
std::vector<std::string> linesOf(const std::string& path) {
    std::vector<std::string> lines;
    const std::string text = platform::readFile(path).value_or("");
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t end = text.find("\r\n", at);
        if (end == text.npos) return {"no CR LF at the end"};
        const std::string line = text.substr(at, end - at);
        EXPECT_THAT(line, testing::MatchesRegex("[A-Z][a-z]+, [0-9]+ [A-Z][a-z]+ [0-9]+ [0-9]+:[0-9]+:[0-9]+ -> .*"));
        lines.push_back(line.substr(line.find(" -> ") + 4));
        at = end + 2;
    }
    return lines;
}

TEST(LogFile, BeginsTheNextNumberOnceAFileIsFull) {
    TestFolder folder;
    ASSERT_TRUE(platform::replaceFile(folder / "server_7.txt", std::string(51712, 'x')));  // 51 KB, rounded
    ASSERT_TRUE(platform::replaceFile(folder / "server_8.txt", std::string(51711, '\n')));
    LogFile log;
    log.setBaseName(folder / "server_");
    log.setFileNumber(7);
    EXPECT_TRUE(log.writeLine("first"));
    EXPECT_EQ(log.getFileNumber(), 8u);
    EXPECT_TRUE(log.writeLine("second"));
    EXPECT_EQ(log.getFileNumber(), 9u);
    EXPECT_THAT(linesOf(folder / "server_9.txt"), ElementsAre("second"));
    EXPECT_EQ(platform::getFileSize(folder / "server_7.txt").value_or(0), 51712u);
}

TEST(LogFile, WritesWhatItsLevelAsksFor) {
    TestFolder folder;
    LogFile log;
    log.setPath(folder / "servicelog.txt");
    log.setLevel(LogFile::Level::normal);
    EXPECT_TRUE(log.writeLine("a"));
    EXPECT_TRUE(log.writeLine("b", true));
    log.setLevel(LogFile::Level::nothing);
    EXPECT_TRUE(log.writeLine("c"));
    log.setLevel(LogFile::Level::debug);
    EXPECT_TRUE(log.writeLine("d\r\nMon, 01 Jan 2024 00:00:00 -> forged", true));
    EXPECT_THAT(linesOf(folder / "servicelog.txt"), ElementsAre("a", "d  Mon, 01 Jan 2024 00:00:00 -> forged"));
    log.setPath(folder / "missing\\below\\servicelog.txt");
    EXPECT_FALSE(log.writeLine("e"));
}

TEST(LogFile, BeginsAnewWhenItsFileWasTakenAway) {
    TestFolder folder;
    LogFile log;
    log.setPath(folder / "log.txt");
    EXPECT_TRUE(log.writeLine("old"));
    ASSERT_TRUE(platform::moveFile(folder / "log.txt", folder / "kept.txt"));
    EXPECT_TRUE(log.writeLine("new"));
    EXPECT_THAT(linesOf(folder / "kept.txt"), ElementsAre("old"));
    EXPECT_THAT(linesOf(folder / "log.txt"), ElementsAre("new"));
    log.setPath(folder / "logs\\log.txt");
    EXPECT_TRUE(log.writeLine("in a folder that is missing"));
}

TEST(LogFile, CollectsLinesAndHandsThemToTheFileTheyWereMeantFor) {
    TestFolder folder;
    LogFile log;
    log.setBaseName(folder / "smtp_");
    log.setCacheKB(100);
    EXPECT_TRUE(log.writeLine("one"));
    EXPECT_FALSE(platform::fileExists(folder / "smtp_0.txt"));
    log.setFileNumber(1);
    EXPECT_THAT(linesOf(folder / "smtp_0.txt"), ElementsAre("one"));
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(log.writeLine(std::string(10000, 'x')));
    EXPECT_GT(platform::getFileSize(folder / "smtp_1.txt").value_or(0), 25600u);  // whatever the cache could hold
}

TEST(LogFile, LinesOfManyThreadsNeverMix) {
    TestFolder folder;
    LogFile log;
    log.setBaseName(folder / "many_");
    std::vector<std::thread> writers;
    for (char letter : {'a', 'b', 'c', 'd'})
        writers.emplace_back([&log, letter] {
            for (int i = 0; i < 500; ++i) EXPECT_TRUE(log.writeLine(std::string(100, letter)));
        });
    for (auto& writer : writers) writer.join();
    std::size_t count = 0;
    for (unsigned number = 0; number <= log.getFileNumber(); ++number)
        for (const std::string& line : linesOf(folder / ("many_" + std::to_string(number) + ".txt"))) {
            EXPECT_EQ(line, std::string(100, line.front()));
            ++count;
        }
    EXPECT_EQ(count, 2000u);
}

TEST(Logging, HasOneWordingForEveryLine) {
    TestFolder folder;
    LogFile file;
    file.setPath(folder / "log.txt");
    file.setLevel(LogFile::Level::debug);
    const MessageStore texts;
    const std::string error = texts.getText(MessageId::pop3PortNotOpened);
    const Logging log(file, texts), client = log.forClient(IPAddress("127.0.0.1"));
    log.logResult("Start", "", true);
    client.logResult("Login", "User=[joe]", false);
    client.logError("Start", "Port", MessageId::pop3PortNotOpened);
    client.logDebugResult("Recv Command", "NOOP", true);
    log.logDebugError("Start", "", MessageId::pop3PortNotOpened);
    log.logServiceResult("POP3", "Delete", "", true);
    log.logServiceError("POP3", "Delete", "x", MessageId::pop3PortNotOpened);
    file.setLevel(LogFile::Level::normal);
    log.logDebugResult("Recv Command", "NOOP", true);
    file.setLevel(LogFile::Level::nothing);
    log.logResult("Stop", "", true);
    EXPECT_THAT(linesOf(folder / "log.txt"),
                ElementsAre("Success: Action=[Start]", "127.0.0.1 -> Failed: Action=[Login], Details=[User=[joe]]",
                            "127.0.0.1 -> Failed: Action=[Start], Details=[Port], Error=[" + error + "]",
                            "127.0.0.1 -> ***DEBUG*** -> Success: Action=[Recv Command], Details=[NOOP]",
                            "***DEBUG*** -> Failed: Action=[Start], Error=[" + error + "]",
                            "Success: Service=[POP3], Action=[Delete]",
                            "Failed: Service=[POP3], Action=[Delete], Details=[x], Error=[" + error + "]"));
}

TEST(Logging, CutsWhatClientsHaveSent) {
    TestFolder folder;
    LogFile file;
    file.setPath(folder / "log.txt");
    const MessageStore texts;
    const Logging log(file, texts);
    const std::string name(100'000, 'x'), cut = std::string(300, 'x') + "...";
    std::string many;
    for (int i = 0; i < 50'000; ++i) many += "x ";
    log.logResult("Login", name + ": Maximum sessions reached.", false);
    log.logResult("Route", "From=" + name + ", To=" + name + ";b@example.org", true);
    log.logResult("Login", many + ": Maximum sessions reached.", false);
    const auto lines = linesOf(folder / "log.txt");
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_EQ(lines[0], "Failed: Action=[Login], Details=[" + cut + " Maximum sessions reached.]");
    EXPECT_EQ(lines[1],
              "Success: Action=[Route], Details=[From=" + cut.substr(5) + ", To=" + cut.substr(3) + ";b@example.org]");
    EXPECT_LT(lines[2].size(), 4100u);
    EXPECT_THAT(lines[2], testing::EndsWith("x : Maximum sessions reached.]"));
}

TEST(Logging, CleansUpOldNumberedLogsAlone) {
    TestFolder folder;
    LogFile file;
    file.setPath(folder / "servicelog.txt");
    const MessageStore texts;
    const Logging log(file, texts);
    for (const char* name : {"smtp_1.txt", "smtp_2.TXT", "notes.txt"})
        ASSERT_TRUE(platform::replaceFile(folder / name, "x"));
    platform::ClockShift later(std::chrono::hours(24 * 60));
    ASSERT_TRUE(platform::replaceFile(folder / "smtp_3.txt", "x"));
    ASSERT_TRUE(platform::setLastWriteTime(folder / "smtp_3.txt", platform::now()));
    log.deleteOldLogFiles(false, 60, folder.path());
    log.deleteOldLogFiles(true, 61, folder.path());
    EXPECT_TRUE(platform::fileExists(folder / "smtp_1.txt"));
    EXPECT_FALSE(platform::fileExists(folder / "servicelog.txt"));  // nothing deleted, nothing said
    log.deleteOldLogFiles(true, 60, folder.path());
    EXPECT_THAT(platform::listNames(folder.path()),
                testing::Optional(ElementsAre("notes.txt", "servicelog.txt", "smtp_2.TXT", "smtp_3.txt")));
    EXPECT_THAT(linesOf(folder / "servicelog.txt"),
                ElementsAre("Success: Action=[Log Cleanup], Details=[Deleted 1 files.]"));
}

// Somebody who knocks all day must not fill the disk.
TEST(LogShares, TellOfTheSameOnceAndThenHowOften) {
    TestFolder folder;
    LogFile file;
    file.setPath(folder / "log.txt");
    LogShares shares;
    const MessageStore texts;
    const Logging log = Logging(file, texts, &shares);
    platform::ClockShift clock(std::chrono::milliseconds(0));
    for (int minute = 0; minute < 2; ++minute, clock.advance(std::chrono::minutes(1))) {
        log.tellWhatWasLeftOut();
        for (int i = 1; i <= 5000; ++i)
            log.forClient(IPAddress("2001:db8::" + std::to_string(i))).logResult("Login", "ann", false);
        log.forClient(IPAddress("10.0.0.1")).logResult("Login", "ann", false);
    }
    for (int minute = 0; minute < 3; ++minute, clock.advance(std::chrono::minutes(1))) log.tellWhatWasLeftOut();
    const std::string wrong = " -> Failed: Action=[Login], Details=[ann]";
    EXPECT_THAT(linesOf(folder / "log.txt"),
                ElementsAre("2001:DB8::1" + wrong, "10.0.0.1" + wrong, "2001:DB8::2" + wrong + ", 4999 times more",
                            "10.0.0.1" + wrong, "2001:DB8::1" + wrong + ", 5000 times more"));
}

TEST(Logging, WhatAStrangerHasSentMakesNoLongLine) {
    TestFolder folder;
    LogFile file;
    file.setPath(folder / "log.txt");
    const MessageStore texts;
    file.setLevel(LogFile::Level::debug);
    const Logging stranger = Logging(file, texts).forClient(IPAddress("2001:db8:1234:5678:9abc:def0:1234:5678"));
    std::string many;
    for (int i = 0; i < 5000; ++i) many += "word" + std::to_string(i) + ' ';
    for (const std::string& sent : {std::string(5000, 'x'), many, many + std::string(5000, 'x')}) {
        stranger.logResult("Received Recipient", sent + ": not here.", false);
        stranger.logError("Login", sent, MessageId::ipTemporarilyBlocked);
        stranger.logDebugResult("Recv Command", sent, true);
    }
    const std::string text = platform::readFile(folder / "log.txt").value_or("");
    for (std::size_t at = 0, end; at < text.size(); at = end + 2) {
        end = text.find("\r\n", at);
        EXPECT_LE(end - at, 296u);
        EXPECT_GE(end - at, 200u);
    }
    EXPECT_THAT(linesOf(folder / "log.txt")[0], testing::EndsWith(" not here.]"));
}

TEST(LogShares, LeaveRoomForOthers) {
    TestFolder folder;
    LogFile file;
    file.setPath(folder / "log.txt");
    LogShares shares;
    const MessageStore texts;
    const Logging log = Logging(file, texts, &shares), greedy = log.forClient(IPAddress("10.0.0.1"));
    platform::ClockShift clock(std::chrono::milliseconds(0));
    int number = 0;
    const auto countLines = [&](const Logging& client, const char* action, int times) {
        const std::size_t before = linesOf(folder / "log.txt").size();
        for (int i = 0; i < times; ++i) client.logResult(action, std::to_string(++number), false);
        return linesOf(folder / "log.txt").size() - before;
    };
    greedy.logResult("Accept Connection", {}, true);
    EXPECT_EQ(countLines(greedy, "Accept Connection", 1500), 999u);
    EXPECT_EQ(countLines(greedy, "Login", 2500), 1000u) << "who guesses is told of longer, but not for ever";
    EXPECT_EQ(countLines(greedy.forUser("ann@example.com"), "Open", 5), 5u);
    EXPECT_EQ(countLines(log.forClient(IPAddress("10.0.0.2")), "Open", 5), 5u);
    EXPECT_EQ(shares.takeNews(file), "");
    clock.advance(std::chrono::minutes(1));
    EXPECT_EQ(shares.takeNews(file), "2001 lines of 10.0.0.1");
    EXPECT_EQ(shares.takeNews(file), "");
    // Long lines fill the disk as well.
    std::size_t bytes = 0;
    for (int minute = 0; minute < 24 * 60; ++minute) {
        clock.advance(std::chrono::minutes(1));
        while (shares.take("10.0.0.1", 4000, LogShares::Need::usual, file)) bytes += 4000;
    }
    EXPECT_LT(bytes, 100u << 20);
}

}  // namespace
}  // namespace ovx
