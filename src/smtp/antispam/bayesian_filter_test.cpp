#include "smtp/antispam/bayesian_filter.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>
#include <thread>

#include "platform/clock.h"
#include "smtp/antispam/bayesian_maths.h"
#include "testing/message/test_emails.h"

using namespace ovx;
using namespace std::chrono_literals;
using ::testing::UnorderedElementsAre;
using ::testing::UnorderedElementsAreArray;

namespace {

std::vector<std::string> wordsOf(std::string_view message, std::size_t most = 10000) {
    const auto mail = TestEmails::make(message);
    BayesianTokenizer tokenizer(most);
    EXPECT_TRUE(tokenizer.tokenizeMail(mail->getReader()));
    std::vector<std::string> words;
    std::uint32_t last = 0;
    for (const auto& [token, count] : tokenizer.tokens()) {
        EXPECT_GE(token.hash, last);
        last = token.hash;
        words.push_back(token.text + (count > 1 ? "=" + std::to_string(count) : ""));
    }
    return words;
}

class Bayesian : public ::testing::Test {
protected:
    bool learn(bool isSpam, std::string_view text, int times = 1) {
        const auto mail = TestEmails::make("Subject: x\n\n" + std::string(text));
        bool all = true;
        for (int i = 0; i < times; ++i) all &= bool(filter.learnMail(isSpam, mail->getReader()));
        return all;
    }
    BayesianFilter::Score score(std::string_view text) {
        return filter.score(TestEmails::make("Subject: x\n\n" + std::string(text))->getReader());
    }
    TestEmails emails;
    const std::string path = emails.folder() / "bayesian.tdb";
    BayesianFilter filter{path};
};

TEST_F(Bayesian, TakesWordsFromWhereTheyCount) {
    const std::pair<std::string_view, std::vector<std::string>> cases[] = {
        {"Subject: Win $1,000.00 FREE!!!\nX-Mailer: Tool 5\n  extra words\nTo: ann\n bob\n\n",
         {"Subject*Win", "Subject*$1,000.00", "Subject*FREE!!!", "Tool", "extra", "words", "To*ann", "To*bob"}},
        {"Cc:x\n\ncall 555 1234 now, 5. now", {"Cc", "x", "call", "now=2"}},
        {"X: 1\n\nsee http://a.example/x?b=1 today",
         {"see", "http", "URL*a", "URL*example", "URL*x", "URL*b", "today"}},
        {"X: 1\n\nftp server at FTP://host\nhttps://host", {"ftp", "server", "at", "FTP", "URL*host", "https", "host"}},
        {"X: 1\n\nna\xC3\xAFve", {"na", "ve"}},
    };
    for (const auto& [message, words] : cases) EXPECT_THAT(wordsOf(message), UnorderedElementsAreArray(words));
    EXPECT_THAT(wordsOf("X: 1\n\na b c d e a d", 3), UnorderedElementsAre("a=2", "b", "c"));
    const std::string longWord(40, 'a');
    EXPECT_THAT(wordsOf("X: 1\n\n" + longWord + "bc " + longWord + "de"), UnorderedElementsAre(longWord + "=2"));
    EXPECT_THAT(
        wordsOf("Content-Type: multipart/mixed; boundary=q\n\npreamble\n--q\nContent-Type: text/plain\n\nhello\n"
                "--q\nContent-Type: application/pdf\n\nsecret\n--q--\n"),
        ::testing::AllOf(::testing::Contains("hello"), ::testing::Contains("Sub*application"),
                         ::testing::Not(::testing::Contains("secret"))));
}

TEST_F(Bayesian, SortsMailThatItHasNotSeen) {
    ASSERT_TRUE(filter.load());
    for (int i = 0; i < 25; ++i) {
        EXPECT_EQ(score("pills").outcome, BayesianFilter::Score::notEnoughLearned);
        const std::string n(1, char('a' + i));
        ASSERT_TRUE(learn(true, "Buy cheap pills online, " + n + " discount!!! Best offer for winners"));
        ASSERT_TRUE(learn(false, "The meeting about the budget is on Monday, see the agenda " + n));
    }
    EXPECT_GT(score("cheap pills, best discount").value, 90);
    EXPECT_LT(score("agenda of the budget meeting").value, 10);
    EXPECT_GT(score("CHEAP Pills").value, 90);  // related spellings

    // Words that come again and again only make it surer.
    std::string loud;
    for (int i = 0; i < 5000; ++i) loud += "pills\n";
    EXPECT_GT(score(loud).value, 99.9);
}

// Mail of two kinds, with the line ends of other programs, that share most of their words and now and then use one of
// the other's.
class MailMaker {
public:
    std::string make(bool isSpam) {
        std::string text = "From: " + word(names) + "@example.org\nSubject: " + sentence(isSpam, 4) + "\n\n";
        for (int line = 0; line < 12; ++line) text += sentence(isSpam, 8) + "\n";
        return text;
    }

private:
    using Words = std::vector<std::string>;
    const std::string& word(const Words& from) { return from[random_() % from.size()]; }
    std::string sentence(bool isSpam, int size) {
        std::string out;
        for (; size > 0; --size) {
            const auto dice = random_() % 100;
            out += word(dice < 75 ? common : (dice < 97) == isSpam ? spam : good) + " ";
        }
        return out;
    }
    const Words names = {"ann", "bob", "eve", "joe", "kim", "lee"};
    const Words common = {"the", "and", "you", "we", "this", "for", "is",   "on",    "your", "with", "new",
                          "one", "get", "now", "it", "time", "to",  "call", "today", "free", "help", "day"};
    const Words spam = {"pills", "winner", "$500", "discount", "casino", "credit", "offer", "FREE!!!", "loan", "click"};
    const Words good = {"meeting", "agenda", "report", "server", "lunch", "contract", "invoice", "thanks", "project"};
    std::mt19937 random_{1};
};

TEST_F(Bayesian, IsTaughtFromFolders) {
    MailMaker mails;
    std::uint64_t id = 0;
    for (const bool isSpam : {true, false}) {
        const std::string folder = emails.folder() / (isSpam ? "spam" : "good");
        ASSERT_TRUE(platform::makeFolder(folder));
        for (int i = 0; i < 60; ++i)
            ASSERT_TRUE(platform::replaceFile(folder + "/" + std::to_string(i) + ".txt", mails.make(isSpam)));
        const auto files = platform::listFolder(folder);
        for (const auto& file : *files) ASSERT_TRUE(filter.learnFile(isSpam, folder + "/" + file.name, {++id, {}}));
    }
    int right = 0;
    for (int i = 0; i < 200; ++i) {
        const bool isSpam = i % 2 == 0;
        right += (filter.score(TestEmails::make(mails.make(isSpam))->getReader()).value > 50) == isSpam;
    }
    EXPECT_GE(right, 190);  // some hold more of the other kind's words
}

TEST_F(Bayesian, CombinesUnknownWordsOnce) {
    ASSERT_TRUE(learn(true, "one", 25) && learn(false, "two", 25));
    // Subject*x was in every mail and tells nothing; the twenty others take one place.
    std::string text;
    for (char c = 'a'; c < 'a' + 20; ++c) text += std::string(3, c) + " ";
    const double spam = std::pow(0.4, 1 / 21.0), good = std::pow(0.6, 1 / 21.0);
    EXPECT_NEAR(score(text).value, 100 * spam / (spam + good), 1e-6);
    EXPECT_EQ(filter.score(TestEmails::make("X: 1\n\n12 34\n")->getReader()).value, 0.99);  // no words at all
}

// Two words of which one speaks for spam as much as the other against it: the first by hash counts.
TEST_F(Bayesian, CombinesEquallyTellingWordsOnce) {
    const auto teach = [&](bool isSpam, std::string_view text, int times) {
        const auto mail = TestEmails::make("X: 1\n\n" + std::string(text));
        for (int i = 0; i < times; ++i) ASSERT_TRUE(filter.learnMail(isSpam, mail->getReader()));
    };
    teach(true, "often", 80);
    teach(true, "seldom", 20);
    teach(false, "often", 20);
    teach(false, "seldom", 80);
    const double likelihood = BayesToken::hashOf("often") < BayesToken::hashOf("seldom") ? 0.8 : 0.2;
    const double spam = std::sqrt(likelihood), good = std::sqrt(1 - likelihood);
    const auto both = filter.score(TestEmails::make("X: 1\n\noften seldom")->getReader());
    EXPECT_NEAR(both.value, 100 * spam / (spam + good), 1e-6);
}

TEST_F(Bayesian, KeepsWhatItLearned) {
    ASSERT_TRUE(filter.load());
    ASSERT_TRUE(learn(true, "pills", 26) && learn(false, "agenda", 30));
    EXPECT_EQ(filter.save(), Saved::written);
    EXPECT_EQ(filter.save(), Saved::unchanged);
    const std::string file = platform::readFile(path).value();
    EXPECT_EQ(file.substr(0, 16), std::string("\1\0\0\0\x1A\0\0\0\x1E\0\0\0\3\0\0\0", 16));
    EXPECT_EQ(file.size(), 1040 + 3 * 13 + std::string("pillsagendaSubject*x").size() + sizeof(LearnedMark::chapter));

    BayesianFilter again(path);
    ASSERT_TRUE(again.load());
    const auto status = again.getStatus();
    EXPECT_EQ(status.tokens, 3u);
    EXPECT_EQ(status.spamMessages + status.goodMessages, 56u);
    EXPECT_EQ(again.save(), Saved::unchanged);

    const auto loadFrom = [&](const std::string& content) {
        EXPECT_TRUE(platform::replaceFile(path, content));
        return again.load();
    };
    EXPECT_TRUE(loadFrom(file.substr(0, file.size() - 5)));
    EXPECT_EQ(again.getTokenCount(), 2u);
    EXPECT_FALSE(loadFrom("\2" + file.substr(1)));
    EXPECT_FALSE(loadFrom(""));
    EXPECT_FALSE(again.isLoaded());
    EXPECT_TRUE(again.reset());
    EXPECT_FALSE(platform::fileExists(path));
}

// Killed at any moment it knows exactly the messages whose words it has.
TEST_F(Bayesian, KnowsWhatItHasLearnedFrom) {
    ASSERT_TRUE(filter.load());
    const auto teach = [&](bool isSpam, const MailTrace& mail) {
        ASSERT_TRUE(platform::replaceFile(emails.folder() / "mail", "Subject: x\r\n\r\npills"));
        ASSERT_TRUE(filter.learnFile(isSpam, emails.folder() / "mail", mail));
    };
    teach(true, {1, {}});
    ASSERT_TRUE(filter.save());
    const LearnedMark saved = filter.getMark(true);
    const LearnedMark lost = filter.learnMail(true, TestEmails::make("Subject: x\n\nwatches")->getReader());
    teach(false, {2, {}});
    EXPECT_TRUE(filter.getLearned({3, lost}).asSpam && filter.getLearned({2, {}}).asNonSpam);
    ASSERT_TRUE(filter.load());
    EXPECT_FALSE(filter.getLearned({3, lost}) || filter.getLearned({2, {}}));
    EXPECT_TRUE(filter.getLearned({1, {}}).asSpam);  // its mark was not written yet
    EXPECT_EQ(filter.getLearned({9, saved}), saved);

    teach(false, {9, saved});  // the other way
    const auto status = filter.getStatus();
    EXPECT_EQ(std::to_string(status.spamMessages) + "/" + std::to_string(status.goodMessages), "0/1");
    ASSERT_TRUE(filter.reset() && filter.load());
    EXPECT_FALSE(filter.getLearned({1, {}}) || filter.getLearned({9, saved}));
}

// Marks of before name no chapter. They hold for a database of that time until it is reset; one that had been reset
// then, and not taught since, has forgotten them.
TEST_F(Bayesian, KnowsWhatAnOlderServerHasLearned) {
    const LearnedMark older{.asSpam = true, .asNonSpam = true};
    const std::string words("\5pills\1\0\0\0\1\0\0\0\0\0\0\0", 18);
    for (const char learned : {'\1', '\0'}) {
        const std::string header{1, 0, 0, 0, learned, 0, 0, 0, learned, 0, 0, 0, 1, 0, 0, 0};
        ASSERT_TRUE(platform::replaceFile(path, header + std::string(1024, '\0') + words));
        ASSERT_TRUE(filter.load());
        EXPECT_EQ(bool(filter.getLearned({1, older})), learned != 0);
    }
}

TEST_F(Bayesian, ServesManyThreadsWhileItIsSaved) {
    ASSERT_TRUE(filter.load());
    ASSERT_TRUE(learn(true, "pills", 25) && learn(false, "agenda", 25));
    std::vector<std::thread> sessions;
    for (int t = 0; t < 4; ++t)
        sessions.emplace_back([&, isSpam = t % 2 == 0] {
            for (int i = 0; i < 50; ++i) {
                EXPECT_TRUE(learn(isSpam, "word" + std::to_string(i)));
                EXPECT_TRUE(score("agenda word" + std::to_string(i)));
            }
        });
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(filter.save());
    for (auto& session : sessions) session.join();
    EXPECT_TRUE(filter.save());
    BayesianFilter saved(path);
    ASSERT_TRUE(saved.load());
    EXPECT_EQ(saved.getStatus().spamMessages, 125u);
    EXPECT_EQ(saved.getStatus().goodMessages, 125u);
    EXPECT_EQ(saved.getTokenCount(), 53u);
}

TEST_F(Bayesian, ForgetsWordsThatNobodyUses) {
    platform::ClockShift clock(0ms);
    filter.setParameters({.expireDays = 30});
    ASSERT_TRUE(learn(true, "pills offer", 25) && learn(false, "agenda", 25));
    clock.advance(20 * 24h);
    EXPECT_TRUE(score("pills"));  // which is a use
    clock.advance(10 * 24h);
    EXPECT_EQ(filter.expireTokens(), 0u);
    clock.advance(24h);
    EXPECT_EQ(filter.expireTokens(), 2u);
    EXPECT_EQ(filter.getTokenCount(), 2u);
}

TEST(BayesianMaths, IsNeverCertain) {
    EXPECT_EQ(BayesianMaths::clampedRatio(0, 5), 1e-6);
    EXPECT_EQ(BayesianMaths::clampedRatio(5, 0), 0.999999);
    EXPECT_EQ(BayesianMaths::tokenSpamLikelihood(0, 0, 100, 100, 1.0), 0.5);
}

}  // namespace
